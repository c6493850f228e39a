#include "engine/devices/table/device_type_rules.h"

#include "engine/devices/table/device_types.h"

#include <vector>

using enum DeviceType;

namespace {

template <class Value>
struct TypeRule {
    Value value;
    std::vector<DeviceType> types;
};

template <class Value>
Value FindRule(const std::vector<TypeRule<Value>>& rules, DeviceType type, Value otherwise)
{
    const auto rule = std::ranges::find_if(
        rules, [type](const TypeRule<Value>& each) { return std::ranges::count(each.types, type) > 0; });
    return rule == rules.end() ? otherwise : rule->value;
}

bool IsRecorderWithOpenSetup(DeviceType type)
{
    return IsPaperlessRecorder(type) && type != DX100P && type != DX200P;
}

} // namespace

bool IsPaperlessRecorder(DeviceType type)
{
    return IsInFamilies(type, {DX100, DX200, CX1000, CX2000, DX1000, DX2000});
}

bool IsPowerAnalyser(DeviceType type)
{
    return IsAnyTypeOf(type, {WT1600, WT3000, WT500, WT1800, WT5000, WT310, WT330});
}

int GetDefaultChannelCount(DeviceType type)
{
    constexpr int UsualCount = 10;
    static const std::vector<TypeRule<int>> rules = {
        {0, {ALLDRV}},
        {1,
         {DM7552, UR1000, DM7551, DM7561, DM7562, UR1800, VR100, GSCTRL, VR200, MODBUS, DX100, MV100, DX100P, FX100}},
        {4, {LR4100, LR8100, LR12000, OR1400, ORM, ORP}},
        {8, {DL708, DL716}},
        {14, {DPM2531, WT110, WT130, WT200, WT210, WT230}},
        {20, {Model34970A, KE2700, KE2701, KE2750, KE3706, Model34980A, M300, NetDaq, DAQ970A}},
        {25, {WT1010, WT2010}},
        {72, {WT1030, WT2030}},
        {79, {WT1030M}},
        {255, {WT1600, WT3000, WT500, WT1800, WT310, WT330}},
    };
    return FindRule(rules, type, UsualCount);
}

bool IsMultiDropByDefault(DeviceType type)
{
    return IsPaperlessRecorder(type) || IsInFamilies(type, {UR1000, GSCTRL});
}

bool CanCopyDeviceType(DeviceType type)
{
    return IsAnyTypeOf(type,
                       {HR2300, HR2500,  TESTDRV, UR1000,    ALLDRV,  HR1300, HR2400, UR1800,  DA2500, VR100,   VR200,
                        MODBUS, DX100,   DX200,   MV100,     OPC,     MV200,  DX100P, DX200P,  MX100,  KE2700,  KE2701,
                        KE2750, KEYDRV,  FX100,   CT,        UR10000, Metis,  DV2D,   MW100,   DX1000, DX2000,  UR20000,
                        XL100,  HLNT,    KE3706,  HYGROFLEX, W750,    MV1000, MV2000, OPUS300, OPUS20, S7,      WATCH32,
                        GX10,   GX20,    GP10,    GP20,      GM10,    OPCUA,  GL240,  GL840,   UMB,    Easybus, GL100,
                        GLT400, RMSLOGL, TR7,     PyroSpot,  PWX700,  MQTT});
}

bool CanLockSetupOf(DeviceType type)
{
    return IsPaperlessRecorder(type) || IsInFamilies(type, {MX100, DA100, UR1000, MW100, W750}) ||
           (IsPowerAnalyser(type) && type != WT5000);
}

bool CanTransferSetupOf(DeviceType type)
{
    return HasOwnSetupEditor(type) || HasExternalSetupEditor(type) ||
           IsInFamilies(type, {HR2500, LR8100, DPM2531, WT1030, OR1400, UR10000, XL100, GL240});
}

bool HasOwnSetupEditor(DeviceType type)
{
    return IsPowerAnalyser(type) || IsInFamilies(type, {HR2300, UR1000, WT130, A5000, MX100, MW100, GX20});
}

bool HasExternalSetupEditor(DeviceType type)
{
    return GetDeviceFamily(type) == DA100 || IsRecorderWithOpenSetup(type);
}

bool TakesUserCommands(DeviceType type)
{
    return IsPaperlessRecorder(type) || IsInFamilies(type, {DA100, UR10000, XL100, MW100, GX20});
}

const char* GetDevicePictureName(DeviceType type)
{
    static const std::vector<TypeRule<const char*>> rules = {
        {"instrument-recorder",
         {HR2300, HR2500, TESTDRV, HR1300, HR2400,     DA2500, DC100,  GSCTRL,     GL240,      GL840,      GX10,
          GX20,   GP10,   GP20,    DX100,  DX200,      MV100,  MV200,  Model5100V, Model5180V, Model5100E, CX1000,
          CX2000, DX100P, DX200P,  FX100,  Model5000B, DX1000, DX2000, MV1000,     MV2000,     XL100}},
        {"instrument-sensor", {UMB, Metis, DV2D, PyroSpot, CT}},
        {"instrument-module", {ISM110, S7,    MCDRV, ICPDRV, ACDRV, A6052, A4011, A4017, A6015, A6017,  A6018, A6050,
                               A6051,  A4018, A6060, A6066,  ADQ,   A5000, MX100, MW100, GM10,  GLT400, W750,  TOPASS}},
        {"instrument-logger", {OPUS20, TR7, TESTO645, HLNT, HYGROFLEX, RMSLOGL, SAVERIS, GL100}},
        {"input-keyboard", {KEYDRV}},
        {"instrument-camera",
         {PYROLINE, PYROVIEW, IRDEMO, TH3, VARIOCAM, VARIOSCAN, VARIOTHERM, PI, A20, A40, A320, A325, SC640}},
        {"folder", {FILEDRV}},
        {"computer", {OPC, OPCUA}},
        {"network-rj45-female", {MODBUS}},
    };
    return FindRule<const char*>(rules, type, "instrument-meter");
}
