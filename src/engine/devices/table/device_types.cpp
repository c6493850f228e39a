#include "engine/devices/table/device_types.h"

#include <QRegularExpression>

#include <array>

namespace {

using enum DeviceType;
using enum DeviceTrait;

/// Indexed by type code. Columns: type, name, family, setup file extension, traits, TCP port.
const DeviceTypeInfo DeviceTypes[] = {
    {},
    {HR2300, "HR2300", HR2300, "H23", {CompactSelectText, AnswersStatusProbe}},
    {HR2500, "HR2500", HR2500, "H25", {AnswersStatusProbe, RestsAfterGpibReply}},
    {LR4100, "LR4100", LR8100, "L41", {AnswersStatusProbe}},
    {LR8100, "LR8100", LR8100, "L81", {AnswersStatusProbe}},
    {YO3081, "YO3081", YO3081, "Y81"},
    {DM7552, "DM7552", DM7552, "DM1"},
    {ADC, "ADC", ADC, "ADC"},
    {MATH, "MATH", MATH, "MAT"},
    {YO3088, "YO3088", YO3088, "Y88"},
    {OPTILOG, "OPTILOG", OPTILOG, "OPT"},
    {TESTDRV, "TESTDRV", TESTDRV, "TES"},
    {DT7563, "DT7563", DT7563, "DT1"},
    {C1732, "C1732", C1732, "MR1"},
    {HPSCAN, "HPSCAN", HPSCAN, "HPS"},
    {UR1000, "UR1000", UR1000, "uR", {SpacedSelectText, AnswersStatusProbe}},
    {DPM2533, "DPM2533", DPM2533, "P33"},
    {MCR3781, "MCR3781", MCR3781, "MCR"},
    {DPM2531, "DPM2531", DPM2531, "P31", {PowerMeter}},
    {PCL816, "PCL816", PCL816, "816"},
    {PCL812P, "PCL812P", PCL812P, "812"},
    {ISM110, "ISM110", ISM110, "ISM"},
    {SHUTTLE, "SHUTTLE", SHUTTLE, "SHU"},
    {TS1000, "TS1000", TS1000, "TS1", {TakesGpibTextWhole}},
    {MS1200, "MS1200", MS1200, "MS1", {TakesGpibTextWhole}},
    {ALLDRV, "ALLDRV", ALLDRV, "ADV"},
    {LR12000, "LR12000", LR8100, "L12", {AnswersStatusProbe}},
    {HR1300, "HR1300", HR2300, "H13", {CompactSelectText, AnswersStatusProbe}},
    {DM7551, "DM7551", DM7552, "DM2"},
    {DM7561, "DM7561", DM7552, "DM3"},
    {DM7562, "DM7562", DM7552, "DM4"},
    {HR2400, "HR2400", HR2300, "H24", {CompactSelectText, AnswersStatusProbe}},
    {UR1800, "UR1800", UR1000, "U18", {SpacedSelectText, AnswersStatusProbe}},
    {YO4081, "YO4081", YO3081, "481"},
    {YO4088, "YO4088", YO3088, "488"},
    {DA2500, "DA2500", HR2500, "D25", {AnswersStatusProbe, RestsAfterGpibReply}},
    {ADM, "ADM", ADM, "ADM", {TakesGpibTextWhole}},
    {DA100, "DA100", DA100, "D10", {SpacedSelectText, EchoesSelectText}, {34150}},
    {DR231, "DR231", DA100, "D31", {SpacedSelectText, EchoesSelectText}, {34150}},
    {DR232, "DR232", DA100, "D32", {SpacedSelectText, EchoesSelectText}, {34150}},
    {DR241, "DR241", DA100, "D41", {SpacedSelectText, EchoesSelectText}, {34150}},
    {DR242, "DR242", DA100, "D42", {SpacedSelectText, EchoesSelectText}, {34150}},
    {WT110, "WT110", WT130, "WT1", {PowerMeter, AnswersStatusProbe}},
    {WT130, "WT130", WT130, "WT3", {PowerMeter, AnswersStatusProbe}},
    {DIGIN, "DIGIN", DIGIN, "DI"},
    {DIGOUT, "DIGOUT", DIGOUT, "DO"},
    {IMPORT, "IMPORT", IMPORT, ""},
    {PCL818G, "PCL818G", PCL818G, "818"},
    {CH4180, "CH4180", CH4250, "418"},
    {CH4250, "CH4250", CH4250, "425"},
    {A4011, "A4011", A4011, "A11"},
    {A4017, "A4017", A4011, "A17"},
    {VR100, "VR100", UR1000, "VR", {SpacedSelectText, AnswersStatusProbe}},
    {WT1010, "WT1010", WT1030, "T10", {PowerMeter, AnswersStatusProbe}},
    {WT1030, "WT1030", WT1030, "T30", {PowerMeter, AnswersStatusProbe}},
    {WT1030M, "WT1030M", WT1030, "T3M", {PowerMeter, AnswersStatusProbe}},
    {DR130, "DR130", DA100, "D13", {SpacedSelectText, EchoesSelectText}, {34150}},
    {DC100, "DC100", DA100, "DC1", {SpacedSelectText, EchoesSelectText}, {34150}},
    {OR1400, "OR1400", OR1400, "OR4", {AnswersErrorProbe}},
    {ORM, "ORM", OR1400, "ORM", {AnswersErrorProbe}},
    {DL, "DL", DL, "DL"},
    {OR100, "OR100", OR100, "OR1"},
    {OR300, "OR300", OR300, "OR3"},
    {GSCTRL, "GS-CTRL", GSCTRL, "GSC"},
    {VR200, "VR200", UR1000, "VR2", {SpacedSelectText, AnswersStatusProbe}},
    {WT2010, "WT2010", WT1030, "W21", {PowerMeter, AnswersStatusProbe}},
    {WT2030, "WT2030", WT1030, "W23", {PowerMeter, AnswersStatusProbe}},
    {MODBUS, "MODBUS", MODBUS, "MOD"},
    {ORP, "ORP", OR1400, "ORP", {AnswersErrorProbe}},
    {Model34970A, "34970A", Model34970A, "970", {}, {5025, 2}},
    {DX100, "DX100", DX100, "DX1", {SpacedSelectText, EchoesSelectText}, {34260}},
    {DX200, "DX200", DX200, "DX2", {SpacedSelectText, EchoesSelectText}, {34260}},
    {MV100, "MV100", DX100, "MV1", {SpacedSelectText, EchoesSelectText}, {34260}},
    {OPC, "OPC", OPC, "OPC"},
    {DL708, "DL708", DL708, "708"},
    {DL716, "DL716", DL708, "716"},
    {MV200, "MV200", DX200, "MV2", {SpacedSelectText, EchoesSelectText}, {34260}},
    {MBM, "MBM", MBM, "MBM"},
    {A5000, "A5000", A5000, "A50", {}, {502}},
    {WT200, "WT200", WT130, "WT2", {PowerMeter, AnswersStatusProbe}},
    {Model5100V, "5100V", Model5100V, "510", {}, {502}},
    {Model5180V, "5180V", Model5100V, "518", {}, {502}},
    {Model5100E, "5100E", Model5100V, "51e", {}, {502}},
    {MCDRV, "MCDRV", MCDRV, "MCD"},
    {CX1000, "CX1000", CX1000, "CX1", {SpacedSelectText, EchoesSelectText}, {34260}},
    {CX2000, "CX2000", CX2000, "CX2", {SpacedSelectText, EchoesSelectText}, {34260}},
    {PDAQ, "PDAQ", PDAQ, "PDQ"},
    {STorq, "S-Torq", STorq, "STP"},
    {DX100P, "DX100P", DX100, "D1P", {SpacedSelectText, EchoesSelectText}, {34260}},
    {DX200P, "DX200P", DX200, "D2P", {SpacedSelectText, EchoesSelectText}, {34260}},
    {A6015, "A6015", A6017, "615", {}, {502}},
    {A6017, "A6017", A6017, "617", {}, {502}},
    {A6018, "A6018", A6017, "618", {}, {502}},
    {A6050, "A6050", A6017, "650", {}, {502}},
    {A6051, "A6051", A6017, "651", {}, {502}},
    {WT210, "WT210", WT130, "210", {PowerMeter, AnswersStatusProbe}},
    {WT230, "WT230", WT130, "230", {PowerMeter, AnswersStatusProbe}},
    {A4018, "A4018", A4011, "A18"},
    {EBloxx, "e.bloxx", EBloxx, "ebx"},
    {MX100, "MX100", MX100, "mx1", {}, {34316}},
    {KE2700, "KE2700", KE2700, "700", {}, {1394, 1}},
    {KE2701, "KE2701", KE2700, "701", {}, {1394, 1}},
    {KE2750, "KE2750", KE2700, "750", {}, {1394, 1}},
    {ICPDRV, "ICPDRV", ICPDRV, "ICP"},
    {IDL100, "IDL100", ISM110, "IDL"},
    {A6060, "A6060", A6017, "660", {}, {502}},
    {KEYDRV, "KEYDRV", KEYDRV, "KEY"},
    {FX100, "FX100", DX100, "FX1", {SpacedSelectText, EchoesSelectText}, {34260}},
    {TESTO645, "TESTO645", TESTO645, "645"},
    {PYROLINE, "PYROLINE", PYROLINE, "PYL", {ThermalCamera}},
    {ACDRV, "ACDRV", ACDRV, "APC"},
    {WT1600, "WT1600", WT1600, "W16", {PowerMeter}, {10001, 2}},
    {PYROVIEW, "PYROVIEW", PYROVIEW, "PYV", {ThermalCamera}},
    {CT, "CT", CT, "ICT"},
    {Model5000B, "5000B", Model5100V, "50B", {}, {502}},
    {UR10000, "UR10000", UR10000, "UR1", {SpacedSelectText, EchoesSelectText}},
    {Metis, "Metis", Metis, "MET"},
    {DV2D, "DV2D", DV2D, "D2D", {ThermalCamera}},
    {MW100, "MW100", MW100, "MW1", {SpacedSelectText, EchoesSelectText, NeedsNoRemoteLock}, {34318}},
    {DX1000, "DX1000", DX1000, "DA1", {SpacedSelectText, EchoesSelectText}, {34260}},
    {DX2000, "DX2000", DX2000, "DA2", {SpacedSelectText, EchoesSelectText}, {34260}},
    {UR20000, "UR20000", UR10000, "UR2", {SpacedSelectText, EchoesSelectText}},
    {A20, "A20", A20, "A20", {ThermalCamera}},
    {A40, "A40", A20, "A40", {ThermalCamera}},
    {XL100, "XL100", XL100, "XL1", {SpacedSelectText}, {34339}},
    {IRDEMO, "IRDEMO", IRDEMO, "III", {ThermalCamera}},
    {WITS, "WITS", WITS, "WIT"},
    {WEBCAM, "WEBCAM", WEBCAM, "WCA"},
    {TH3, "TH3", TH3, "TH3", {ThermalCamera}},
    {HLNT, "HLNT", HLNT, "HLN", {}, {2101}},
    {VARIOCAM, "VARIOCAM", VARIOCAM, "VCA", {ThermalCamera}},
    {VARIOSCAN, "VARIOSCAN", VARIOCAM, "VSC", {ThermalCamera}},
    {VARIOTHERM, "VARIOTHERM", VARIOCAM, "VTH", {ThermalCamera}},
    {KE3706, "KE3706", KE3706, "KE3", {}, {5025}},
    {HYGROFLEX, "HYGROFLEX", HLNT, "HFX", {}, {2101}},
    {WT3000, "WT3000", WT3000, "W30", {PowerMeter}, {10001, 2}},
    {W750, "W750", W750, "W75", {NeedsNoRemoteLock}, {502}},
    {A320, "A320", A320, "A32", {ThermalCamera}},
    {A325, "A325", A320, "A35", {ThermalCamera}},
    {SC640, "SC640", SC640, "S64", {ThermalCamera}},
    {TEKSCAN, "TEKSCAN", TEKSCAN, "TKS", {ThermalCamera}},
    {MV1000, "MV1000", DX1000, "MA1", {SpacedSelectText, EchoesSelectText}, {34260}},
    {MV2000, "MV2000", DX2000, "MA2", {SpacedSelectText, EchoesSelectText}, {34260}},
    {Model34980A, "34980A", Model34970A, "980", {}, {5025}},
    {SAVERIS, "SAVERIS", SAVERIS, "SAV"},
    {A6066, "A6066", A6017, "A66", {}, {502}},
    {TOPASS, "TOPASS", TOPASS, "TPS"},
    {A4716, "A4716", A4716, "416"},
    {A4718, "A4718", A4716, "418"},
    {WT500, "WT500", WT500, "WT5", {PowerMeter}, {10001, 2}},
    {MC5, "MC5", MC5, "MC5"},
    {FILEDRV, "FILEDRV", FILEDRV, "FIL"},
    {OPUS300, "OPUS300", OPUS300, "O300"},
    {WT1800, "WT1800", WT1800, "W18", {PowerMeter}, {10001, 2}},
    {OPUS20, "OPUS20", OPUS20, "O20"},
    {S7, "S7", S7, "S7"},
    {WATCH32, "WATCH32", WATCH32, "W32", {}, {8880}},
    {T6351, "T6351", T6651, "6351", {}, {80}},
    {T6651, "T6651", T6651, "6651", {}, {80}},
    {T6681, "T6681", T6651, "6681", {}, {80}},
    {WT310, "WT310", WT330, "310", {PowerMeter}, {10001, 2}},
    {WT330, "WT330", WT330, "330", {PowerMeter}, {10001, 2}},
    {GX10, "GX10", GX20, "GX10", {NeedsNoRemoteLock}, {34434}},
    {GX20, "GX20", GX20, "GX20", {NeedsNoRemoteLock}, {34434}},
    {GP10, "GP10", GX20, "GP10", {NeedsNoRemoteLock}, {34434}},
    {GP20, "GP20", GX20, "GP20", {NeedsNoRemoteLock}, {34434}},
    {FX1000, "FX1000", FX1000, "FX1"},
    {PI, "PI", PI, "PI", {ThermalCamera}},
    {M300, "M300", M300, "M300"},
    {GM10, "GM10", GX20, "GM10", {NeedsNoRemoteLock}, {34434}},
    {NetDaq, "NetDaq", NetDaq, "NDAQ"},
    {OPCUA, "OPCUA", OPCUA, "OUA"},
    {ADQ, "ADQ", A6017, "ADQ", {}, {502}},
    {A6052, "A6052", A6052, "652"},
    {GL240, "GL240", GL240, "GL240"},
    {GL840, "GL840", GL240, "GL840"},
    {UMB, "UMB", UMB, "UMB"},
    {Easybus, "Easybus", Easybus, "ESB"},
    {GL100, "GL100", GL240, "GL100"},
    {CANBUS, "CANBUS", CANBUS, "CAN"},
    {DKAS, "DKAS", DKAS, "DXAS"},
    {DCXP, "DCXP", DKAS, "DCXP"},
    {PMS, "PMS", PMS, "PMS"},
    {WT5000, "WT5000", WT5000, "WT5000", {PowerMeter}, {10002}},
    {GLT400, "GLT400", GL240, "GLT400"},
    {RMSLOGL, "RMSLOGL", RMSLOGL, "RMSLOG"},
    {DAQ970A, "DAQ970A", Model34970A, "DAQ970A", {}, {5025}},
    {RMSLOGR, "RMSLOGR", RMSLOGR, "RMSLOGR"},
    {MathSave, "MathSave", MathSave, "MS"},
    {TR7, "TR7", TR7, "TR7", {}, {57172, 1}},
    {PyroSpot, "PyroSpot", PyroSpot, "PYS"},
    {PWX700, "PWX700", PWX700, "PWX700"},
    {MQTT, "MQTT", MQTT, "MQTT"},
    {SMSDRV, "SMSDRV", SMSDRV, "SMS"},
};

constexpr std::array InterfaceTypeNames = {"COMPORT", "GPIB",     "INTERN", "NOPORT", "RS422A",
                                           "RS232A",  "ETHERNET", "REMOTE", "USB"};

} // namespace

const DeviceTypeInfo& GetDeviceTypeInfo(DeviceType type)
{
    const auto code = static_cast<std::size_t>(type);
    return DeviceTypes[code < std::size(DeviceTypes) ? code : 0];
}

QString GetDeviceTypeName(DeviceType type)
{
    return QString::fromLatin1(GetDeviceTypeInfo(type).name);
}

DeviceType FindDeviceTypeByName(const QString& name)
{
    for (const DeviceTypeInfo& info : DeviceTypes) {
        if (name.compare(QLatin1String(info.name), Qt::CaseInsensitive) == 0)
            return info.type;
    }
    return None;
}

DeviceType GetDeviceFamily(DeviceType type)
{
    const DeviceType family = GetDeviceTypeInfo(type).family;
    return family == None ? type : family;
}

bool HasDeviceTrait(DeviceType type, DeviceTrait trait)
{
    return GetDeviceTypeInfo(type).traits.Has(trait);
}

bool IsThermalCameraType(DeviceType type)
{
    return HasDeviceTrait(type, ThermalCamera);
}

QString GetDeviceName(DeviceType type, int specifier)
{
    if (IsMathDeviceType(type))
        return GetDeviceTypeName(type).toUpper();
    return GetDeviceTypeName(type) + " - " + QString::number(specifier);
}

DeviceId ParseDeviceName(const QString& name)
{
    // A hyphen before a letter belongs to the type name, as in "GS-CTRL - 2".
    static const QRegularExpression pattern(R"(^((?:[^- \n]|-(?=[A-Za-z]))+)(?:[^0-9\n]+(\d+))?)");
    const QRegularExpressionMatch match = pattern.match(name);
    return {FindDeviceTypeByName(match.captured(1)), match.captured(2).toInt()};
}

QString GetInterfaceTypeName(InterfaceType type)
{
    const auto code = static_cast<std::size_t>(type);
    return code < InterfaceTypeNames.size() ? InterfaceTypeNames[code] : "";
}

std::optional<InterfaceType> FindInterfaceTypeByName(const QString& text)
{
    for (std::size_t code = 0; code < InterfaceTypeNames.size(); ++code) {
        if (text.startsWith(QLatin1String(InterfaceTypeNames[code]), Qt::CaseInsensitive))
            return static_cast<InterfaceType>(code);
    }
    return std::nullopt;
}
