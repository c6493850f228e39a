#include "drivers/mx_mw/setup/mx_modes.h"

#include <algorithm>
#include <array>

namespace {

using enum MXMode;

constexpr std::array ModeNames{"Skip", "DI",    "Volt", "TC",    "RRJC",     "RTD1",
                               "RTD2", "RTDEX", "Ohm",  "Pulse", "Transmit", "ZELK"};

constexpr MXMode UniversalModes[] = {Skip, DigitalInput, Volt, Thermocouple, RemoteJunction, Rtd1, Rtd2};
constexpr MXMode FourWireModes[] = {Skip, DigitalInput, Volt, Rtd1, RtdExtended, Ohm};
constexpr MXMode PulseModes[] = {Skip, Pulse};
constexpr MXMode OutputModes[] = {Skip, Transmit, Program};

constexpr MXRange Contacts[] = {{"LEVEL", 0, 1, 0}, {"CONTACT", 0, 1, 0}};
constexpr MXRange Volts[] = {
    {"20mV", -20, 20, 3}, {"60mV", -60, 60, 2},   {"200mV", -200, 200, 2}, {"2V", -2, 2, 4}, {"6V", -6, 6, 3},
    {"20V", -20, 20, 3},  {"100V", -100, 100, 2}, {"60mVH", -60, 60, 3},   {"1V", -1, 1, 4}, {"6VH", -6, 6, 4},
};
constexpr MXRange Thermocouples[] = {
    {"R", 0, 1760, 1},        {"S", 0, 1760, 1},       {"B", 0, 1820, 1},      {"K", -200, 1370, 1},
    {"E", -200, 800, 1},      {"J", -200, 1100, 1},    {"T", -200, 400, 1},    {"N", 0, 1300, 1},
    {"W", 0, 2315, 1},        {"L", -200, 900, 1},     {"U", 0, 2315, 1},      {"KpvsAu7Fe", 0, 300, 1},
    {"PLATINEL", 0, 1400, 1}, {"PR40-20", 0, 1900, 1}, {"NiNiMo", 0, 1310, 1}, {"WRe3-25", 0, 2400, 1},
    {"WWRe26", 0, 2400, 1},   {"N14", 0, 1300, 1},     {"XK", -200, 600, 1},
};
constexpr int FourWireRtdCount = 13;
constexpr MXRange Rtds1[] = {
    {"Pt100-1", -200, 600, 1},   {"JPt100-1", -200, 550, 1},    {"Pt100-1H", -140, 150, 2},
    {"JPt100-1H", -140, 150, 2}, {"Ni100Sama", -200, 250, 1},   {"Ni100DIN", -60, 180, 1},
    {"Ni120", -70, 200, 1},      {"Pt50", -200, 550, 1},        {"Cu10GE", -200, 300, 1},
    {"Cu10LN", -200, 300, 1},    {"Cu10WEED", -200, 300, 1},    {"Cu10BAILEY", -200, 300, 1},
    {"J263B", 0, 300, 1},        {"Cu10a392", -200, 300, 1},    {"Cu10a393", -200, 300, 1},
    {"Cu25", -200, 300, 1},      {"Cu53", -50, 150, 1},         {"Cu100", -50, 150, 1},
    {"Pt25", -200, 550, 1},      {"Cu10GEH", -200, 300, 1},     {"Cu10LNH", -200, 300, 1},
    {"Cu10WEEDH", -200, 300, 1}, {"Cu10BAILEYH", -200, 300, 1}, {"Pt100N", -200, 600, 1},
    {"JPt100N", -200, 550, 1},
};
constexpr MXRange Rtds2[] = {
    {"Pt100-2", -200, 600, 1},   {"JPt100-2", -200, 550, 1},    {"Pt100-2H", -140, 150, 2},
    {"JPt100-2H", -140, 150, 2}, {"Pt50", -200, 550, 1},        {"Cu10GE", -200, 300, 1},
    {"Cu10LN", -200, 300, 1},    {"Cu10WEED", -200, 300, 1},    {"Cu10BAILEY", -200, 300, 1},
    {"J263B", 0, 300, 1},        {"Cu10a392", -200, 300, 1},    {"Cu10a393", -200, 300, 1},
    {"Cu25a425", -200, 300, 1},  {"Cu53a426035", -50, 150, 1},  {"Cu100a425", -50, 150, 1},
    {"Pt25", -200, 550, 1},      {"Cu10GEH", -200, 300, 1},     {"Cu10LNH", -200, 300, 1},
    {"Cu10WEEDH", -200, 300, 1}, {"Cu10BAILEYH", -200, 300, 1}, {"Pt100N", -200, 600, 1},
    {"JPt100N", -200, 550, 1},
};
constexpr MXRange ExtendedRtds[] = {{"Pt500", -200, 600, 1}, {"Pt1000", -200, 600, 1}};
constexpr MXRange Ohms[] = {{"20ohm", 0, 20, 3}, {"200ohm", 0, 200, 2}, {"2000ohm", 0, 2000, 1}};
constexpr MXRange Pulses[] = {{"LEVEL", 0, 30000, 0}, {"CONTACT", 0, 30000, 0}};
constexpr MXRange Outputs[] = {{"10 Volt", -10, 10, 3}, {"20 mA", 0, 20, 3}};

struct Family {
    MXMode mode;
    int number;
};
/// `RemoteJunction` and `Program` share the family of the mode before them.
constexpr Family Families[] = {{Volt, 0},        {DigitalInput, 1}, {Thermocouple, 2}, {Rtd1, 3},     {Rtd2, 4},
                               {RtdExtended, 5}, {Ohm, 6},          {Pulse, 9},        {Transmit, 16}};
constexpr int FamilySize = 0x100;

// A contact's range is named otherwise on some modules.
constexpr int Level = 256;
constexpr int Contact = 257;
constexpr int ContactOf10Channels = 258;
constexpr int Level5V = 259;
constexpr int Contact5V = 260;
constexpr int Level24V = 261;

int DigitalInputCode(MXModuleKind module, bool isContact)
{
    switch (module) {
    case MXModuleKind::DigitalInputs5V:
        return isContact ? Contact5V : Level5V;
    case MXModuleKind::DigitalInputs24V:
        return isContact ? Contact : Level24V;
    case MXModuleKind::Universal10:
    case MXModuleKind::Vtd:
        return isContact ? ContactOf10Channels : Level;
    default:
        return isContact ? Contact : Level;
    }
}

} // namespace

const char* MXModeName(MXMode mode)
{
    return ModeNames.at(static_cast<std::size_t>(mode));
}

std::span<const MXMode> MXModes(MXModuleKind module)
{
    const std::span<const MXMode> universal = UniversalModes;
    constexpr int WithoutRtds = 5;
    constexpr int OnlyContacts = 2;
    switch (module) {
    case MXModuleKind::Universal4:
        return universal;
    case MXModuleKind::Universal10:
        return universal.first(universal.size() - 1);
    case MXModuleKind::Vtd:
        return universal.first(WithoutRtds);
    case MXModuleKind::DigitalInputs5V:
    case MXModuleKind::DigitalInputs24V:
        return universal.first(OnlyContacts);
    case MXModuleKind::FourWire:
        return FourWireModes;
    case MXModuleKind::Pulse:
        return PulseModes;
    case MXModuleKind::AnalogOutputs:
        return OutputModes;
    default:
        return {};
    }
}

int MXModeListPosition(MXModuleKind module, MXMode mode)
{
    const std::span modes = MXModes(module);
    const auto found = std::ranges::find(modes, mode);
    return found == modes.end() ? -1 : static_cast<int>(found - modes.begin());
}

std::span<const MXRange> MXRanges(MXMode mode)
{
    switch (mode) {
    case DigitalInput:
        return Contacts;
    case Thermocouple:
    case RemoteJunction:
        return Thermocouples;
    case Rtd1:
        return Rtds1;
    case Rtd2:
        return Rtds2;
    case RtdExtended:
        return ExtendedRtds;
    case Ohm:
        return Ohms;
    case Pulse:
        return Pulses;
    case Transmit:
    case Program:
        return Outputs;
    default:
        return Volts;
    }
}

std::span<const MXRange> MXRanges(MXMode mode, MXModuleKind module)
{
    const std::span ranges = MXRanges(mode);
    return mode == Rtd1 && module == MXModuleKind::FourWire ? ranges.first(FourWireRtdCount) : ranges;
}

const MXRange& MXRangeOf(MXMode mode, int range)
{
    const std::span ranges = MXRanges(mode);
    return ranges[range >= 0 && range < std::ssize(ranges) ? range : 0];
}

MXModeAndRange MXDecodeRange(int code, MXChannelKind kind)
{
    const auto* const family = std::ranges::find(Families, code / FamilySize, &Family::number);
    if (code < 0 || family == std::end(Families))
        return {};
    if (family->mode == DigitalInput)
        return {DigitalInput, code == Level || code == Level5V || code == Level24V ? 0 : 1};
    const int range = code % FamilySize;
    if (range >= std::ssize(MXRanges(family->mode)))
        return {};
    if (family->mode == Thermocouple && kind == MXChannelKind::RemoteJunction)
        return {RemoteJunction, range};
    if (family->mode == Transmit && kind == MXChannelKind::ProgramOutput)
        return {Program, range};
    return {family->mode, range};
}

int MXRangeCode(MXModuleKind module, MXMode mode, int range)
{
    if (mode == Skip)
        return 0;
    if (mode == DigitalInput)
        return DigitalInputCode(module, range != 0);
    if (mode == RemoteJunction)
        mode = Thermocouple;
    if (mode == Program)
        mode = Transmit;
    return std::ranges::find(Families, mode, &Family::mode)->number * FamilySize + range;
}
