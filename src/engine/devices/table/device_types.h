#pragma once

// The vocabulary of device and interface types, and the one table of what is known about each type. Any thread.

#include "common/flags.h"

#include <QString>

#include <cstdint>
#include <limits>
#include <optional>

/// The codes are stored in project files and sent to remote clients.
enum class DeviceType : std::int32_t {
    None = 0,
    HR2300 = 1,
    HR2500 = 2,
    LR4100 = 3,
    LR8100 = 4,
    YO3081 = 5,
    DM7552 = 6,
    ADC = 7,
    MATH = 8,
    YO3088 = 9,
    OPTILOG = 10,
    TESTDRV = 11,
    DT7563 = 12,
    C1732 = 13,
    HPSCAN = 14,
    UR1000 = 15,
    DPM2533 = 16,
    MCR3781 = 17,
    DPM2531 = 18,
    PCL816 = 19,
    PCL812P = 20,
    ISM110 = 21,
    SHUTTLE = 22,
    TS1000 = 23,
    MS1200 = 24,
    ALLDRV = 25,
    LR12000 = 26,
    HR1300 = 27,
    DM7551 = 28,
    DM7561 = 29,
    DM7562 = 30,
    HR2400 = 31,
    UR1800 = 32,
    YO4081 = 33,
    YO4088 = 34,
    DA2500 = 35,
    ADM = 36,
    DA100 = 37,
    DR231 = 38,
    DR232 = 39,
    DR241 = 40,
    DR242 = 41,
    WT110 = 42,
    WT130 = 43,
    DIGIN = 44,
    DIGOUT = 45,
    IMPORT = 46,
    PCL818G = 47,
    CH4180 = 48,
    CH4250 = 49,
    A4011 = 50,
    A4017 = 51,
    VR100 = 52,
    WT1010 = 53,
    WT1030 = 54,
    WT1030M = 55,
    DR130 = 56,
    DC100 = 57,
    OR1400 = 58,
    ORM = 59,
    DL = 60,
    OR100 = 61,
    OR300 = 62,
    GSCTRL = 63,
    VR200 = 64,
    WT2010 = 65,
    WT2030 = 66,
    MODBUS = 67,
    ORP = 68,
    Model34970A = 69,
    DX100 = 70,
    DX200 = 71,
    MV100 = 72,
    OPC = 73,
    DL708 = 74,
    DL716 = 75,
    MV200 = 76,
    MBM = 77,
    A5000 = 78,
    WT200 = 79,
    Model5100V = 80,
    Model5180V = 81,
    Model5100E = 82,
    MCDRV = 83,
    CX1000 = 84,
    CX2000 = 85,
    PDAQ = 86,
    STorq = 87,
    DX100P = 88,
    DX200P = 89,
    A6015 = 90,
    A6017 = 91,
    A6018 = 92,
    A6050 = 93,
    A6051 = 94,
    WT210 = 95,
    WT230 = 96,
    A4018 = 97,
    EBloxx = 98,
    MX100 = 99,
    KE2700 = 100,
    KE2701 = 101,
    KE2750 = 102,
    ICPDRV = 103,
    IDL100 = 104,
    A6060 = 105,
    KEYDRV = 106,
    FX100 = 107,
    TESTO645 = 108,
    PYROLINE = 109,
    ACDRV = 110,
    WT1600 = 111,
    PYROVIEW = 112,
    CT = 113,
    Model5000B = 114,
    UR10000 = 115,
    Metis = 116,
    DV2D = 117,
    MW100 = 118,
    DX1000 = 119,
    DX2000 = 120,
    UR20000 = 121,
    A20 = 122,
    A40 = 123,
    XL100 = 124,
    IRDEMO = 125,
    WITS = 126,
    WEBCAM = 127,
    TH3 = 128,
    HLNT = 129,
    VARIOCAM = 130,
    VARIOSCAN = 131,
    VARIOTHERM = 132,
    KE3706 = 133,
    HYGROFLEX = 134,
    WT3000 = 135,
    W750 = 136,
    A320 = 137,
    A325 = 138,
    SC640 = 139,
    TEKSCAN = 140,
    MV1000 = 141,
    MV2000 = 142,
    Model34980A = 143,
    SAVERIS = 144,
    A6066 = 145,
    TOPASS = 146,
    A4716 = 147,
    A4718 = 148,
    WT500 = 149,
    MC5 = 150,
    FILEDRV = 151,
    OPUS300 = 152,
    WT1800 = 153,
    OPUS20 = 154,
    S7 = 155,
    WATCH32 = 156,
    T6351 = 157,
    T6651 = 158,
    T6681 = 159,
    WT310 = 160,
    WT330 = 161,
    GX10 = 162,
    GX20 = 163,
    GP10 = 164,
    GP20 = 165,
    FX1000 = 166,
    PI = 167,
    M300 = 168,
    GM10 = 169,
    NetDaq = 170,
    OPCUA = 171,
    ADQ = 172,
    A6052 = 173,
    GL240 = 174,
    GL840 = 175,
    UMB = 176,
    Easybus = 177,
    GL100 = 178,
    CANBUS = 179,
    DKAS = 180,
    DCXP = 181,
    PMS = 182,
    WT5000 = 183,
    GLT400 = 184,
    RMSLOGL = 185,
    DAQ970A = 186,
    RMSLOGR = 187,
    MathSave = 188,
    TR7 = 189,
    PyroSpot = 190,
    PWX700 = 191,
    MQTT = 192,
    SMSDRV = 193,
};

/// Tables indexed by type code have this size.
inline constexpr int DeviceTypeLimit = 200;

enum class DeviceTrait : std::uint32_t {
    ThermalCamera = 0x1,
    PowerMeter = 0x2,
    CompactSelectText = 0x4, ///< Addressed on a multi-drop line by ESC "O05".
    SpacedSelectText = 0x8,  ///< Addressed by ESC "O 05".
    EchoesSelectText = 0x10,
    AnswersStatusProbe = 0x20,  ///< A serial test expects a reply that starts with "ER".
    AnswersErrorProbe = 0x40,   ///< A serial test expects "ERROR".
    NeedsNoRemoteLock = 0x80,   ///< Takes a second connection beside the service's.
    TakesGpibTextWhole = 0x100, ///< ESC T and ESC D belong to its own command set.
    RestsAfterGpibReply = 0x200,
};

/// The TCP port on which the devices of a type listen.
struct DeviceTcpPort {
    int number = 0;                                      ///< 0: whatever the user entered.
    int ownChoiceFrom = std::numeric_limits<int>::max(); ///< A configured port from this number on is kept.
};

struct DeviceTypeInfo {
    DeviceType type = DeviceType::None;
    const char* name = "";                ///< As in the device configuration file and in display names.
    DeviceType family = DeviceType::None; ///< The type that leads a group of like models.
    const char* setupExtension = "";
    Flags<DeviceTrait> traits = {};
    DeviceTcpPort tcpPort = {};
};

/// An unknown code gives the empty entry of `DeviceType::None`.
const DeviceTypeInfo& GetDeviceTypeInfo(DeviceType type);
QString GetDeviceTypeName(DeviceType type);
/// Without regard to case; `DeviceType::None` when no type has the name.
DeviceType FindDeviceTypeByName(const QString& name);
DeviceType GetDeviceFamily(DeviceType type);
bool HasDeviceTrait(DeviceType type, DeviceTrait trait);
bool IsThermalCameraType(DeviceType type);

/// The two pseudo devices of computed channels. They have no entry in the device table.
constexpr bool IsMathDeviceType(DeviceType type)
{
    return type == DeviceType::MATH || type == DeviceType::MathSave;
}

/// The display name: "MODBUS - 3", "MATH" or "MATHSAVE".
QString GetDeviceName(DeviceType type, int specifier);

/// What identifies a device across runs and projects.
struct DeviceId {
    DeviceType type = DeviceType::None;
    int specifier = 0;

    bool operator==(const DeviceId&) const = default;
};

/// The reverse of `GetDeviceName`; a missing number gives specifier 0.
DeviceId ParseDeviceName(const QString& name);

/// How a value is coded in a block of a data file.
enum class DeviceValueFormat : std::int32_t {
    Int16 = 1,
    ScaledInt24 = 2,
    Float = 3,
    Int32 = 4
};

/// The settings with which a device enters a project's table of scan devices.
struct ScanDeviceDefaults {
    int setting1 = 1;
    int setting2 = 1;
    DeviceValueFormat valueFormat = DeviceValueFormat::Float;
};

/// The same for every type so far.
constexpr ScanDeviceDefaults GetScanDeviceDefaults(DeviceType)
{
    return {};
}

enum class InterfaceType : std::int32_t {
    COMPORT = 0,
    GPIB = 1,
    INTERN = 2,
    NOPORT = 3,
    RS422A = 4, ///< A serial multi-drop line; `secAddress` is the station.
    RS232A = 5,
    ETHERNET = 6,
    REMOTE = 7,
    USB = 8, ///< The driver has a transport of its own and uses `usbId`.
};

QString GetInterfaceTypeName(InterfaceType type);
/// The type whose name the text begins with, without regard to case.
std::optional<InterfaceType> FindInterfaceTypeByName(const QString& text);

constexpr bool IsSerialInterface(InterfaceType type)
{
    return type == InterfaceType::COMPORT || type == InterfaceType::RS422A || type == InterfaceType::RS232A;
}
