#include "drivers/smart_dac/setup/input_modes.h"

#include <array>

namespace {

using enum SmartDacCalculation;
using Kind = SmartDacModuleKind;

constexpr std::array CalculationNames{"Off", "Delta", "Scale", "Sqrt", "LogT1", "LogT2", "LogT3"};

constexpr SmartDacCalculation AllCalculations[] = {Off, Delta, Scale, Sqrt, LogT1, LogT2, LogT3};
constexpr SmartDacCalculation UsualCalculations[] = {Off, Delta, Scale};
constexpr SmartDacCalculation CurrentCalculations[] = {Off, Delta, Scale, Sqrt};
constexpr SmartDacCalculation SignalCalculations[] = {Scale, Sqrt};
constexpr SmartDacCalculation ContactCalculations[] = {Off, Scale};

constexpr SmartDacRange Volts[] = {
    {"20mV", -20, 20, 3}, {"60mV", -60, 60, 2}, {"200mV", -200, 200, 2}, {"1V", -1, 1, 4},
    {"2V", -2, 2, 4},     {"6V", -6, 6, 3},     {"20V", -20, 20, 3},     {"50V", -50, 50, 2},
};
constexpr SmartDacRange VoltSignals[] = {{"0.4-2V", 0.4, 2, 3}, {"1-5V", 1, 5, 3}};
constexpr SmartDacRange Thermocouples[] = {
    {"R", 0, 1760, 1},       {"S", 0, 1760, 1},        {"B", 0, 1820, 1},       {"K", -270, 1370, 1},
    {"K-H", -200, 500, 1},   {"E", -270, 800, 1},      {"J", -200, 1100, 1},    {"T", -270, 400, 1},
    {"N", -270, 1300, 1},    {"W", 0, 2315, 1},        {"L", -200, 900, 1},     {"U", -200, 400, 1},
    {"WRe3-25", 0, 2320, 1}, {"PLATINEL", 0, 1395, 1}, {"PR20-40", 0, 1900, 1}, {"KpvsAu7Fe", 0, 300, 1},
    {"NiNiMo", 0, 1310, 1},  {"WWRe26", 0, 2320, 1},   {"N14", 0, 1300, 1},     {"XK", -200, 600, 1},
};
constexpr SmartDacRange Contacts[] = {{"Level", 0, 1, 0}, {"Contact", 0, 1, 0}};
constexpr SmartDacRange Resistors[] = {
    {"Pt100", -200, 650, 1},    {"Pt100-H", -150, 150, 2},  {"JPt100", -200, 550, 1},    {"JPt100-H", -150, 150, 2},
    {"Cu10GE", -200, 300, 1},   {"Cu10LN", -200, 300, 1},   {"cu10WEED", -200, 300, 1},  {"Cu10BAILEY", -200, 300, 1},
    {"Ci10a392", -200, 300, 1}, {"Cu10a393", -200, 300, 1}, {"Cu25", -200, 300, 1},      {"Cu53", -50, 150, 1},
    {"Cu100", -50, 150, 1},     {"J263B", 0, 300, 1},       {"Ni100Sama", -200, 250, 1}, {"Ni100DIN", -60, 180, 1},
    {"Ni120", -70, 200, 1},     {"PT25", -200, 550, 1},     {"PT50", -200, 550, 1},      {"PT200WEED", -100, 250, 1},
    {"Cu10G", -200, 200, 1},    {"Cu50G", -200, 200, 1},    {"Cu100G", -200, 200, 1},    {"Pt46G", -200, 550, 1},
    {"Pt100G", -200, 600, 1},
};
constexpr SmartDacRange Ohms[] = {{"20ohm", 0, 20, 3}, {"200ohm", 0, 200, 2}, {"2000ohm", 0, 2000, 1}};
constexpr SmartDacRange Currents[] = {{"0-20mA", 0, 20, 3}};
constexpr SmartDacRange CurrentSignals[] = {{"4-20mA", 4, 20, 3}};
constexpr SmartDacRange Pulses[] = {{"LevelRange", 0, 200000, 0, "Level"}, {"ContactRange", 0, 200000, 0, "Contact"}};
constexpr SmartDacRange InputContacts[] = {{"-", 0, 1, 0}};
constexpr SmartDacRange InputPulses[] = {{"-", 0, 999999, 0}};
constexpr SmartDacRange OutputCurrents[] = {{"AO_4-20mA", 4, 20, 3, "4-20mA"}, {"AO_0-20mA", 0, 20, 3, "0-20mA"}};

/// Bit 0 de-energizes and bit 1 holds; those from `FirstReflash` on have a time.
constexpr SmartDacRange AlarmRelays[] = {
    {"Energ/Non-Hold", 0, 1, 0},   {"De-Energ/Non-Hold", 0, 1, 0},   {"Energize/Hold", 0, 1, 0},
    {"De-Energ/Hold", 0, 1, 0},    {"Eng-Reflash 500ms", 0, 1, 0},   {"Eng-Reflash 1s", 0, 1, 0},
    {"Eng-Reflash 2s", 0, 1, 0},   {"Deeng-Reflash 500ms", 0, 1, 0}, {"Deeng-Reflash 1s", 0, 1, 0},
    {"Deeng-Reflash 2s", 0, 1, 0},
};
constexpr SmartDacRange ManualRelays[] = {{"Energize", 0, 1, 0}, {"De_Energize", 0, 1, 0, "De-Energize"}};

constexpr SmartDacMode UniversalModes[] = {
    {"Skip"},
    {"Volt", Volts, AllCalculations},
    {"GS", VoltSignals, SignalCalculations, Scale},
    {"TC", Thermocouples, UsualCalculations},
    {"DI", Contacts, ContactCalculations},
    {"RTD", Resistors, UsualCalculations},
};
constexpr SmartDacMode DigitalModes[] = {
    {"Skip"},
    {"DI", InputContacts, UsualCalculations, Off, false},
    {"Pulse", InputPulses, {}, Scale, false},
};
constexpr SmartDacMode CurrentModes[] = {
    {"Skip"},
    {"Current", Currents, CurrentCalculations},
    {"GS", CurrentSignals, SignalCalculations, Scale},
};
constexpr SmartDacMode PulseModes[] = {{"Skip"}, {"PulseInput", Pulses, UsualCalculations}};
constexpr SmartDacMode ResistanceModes[] = {
    {"Skip"}, {"RTD", Resistors, UsualCalculations}, {"OHM", Ohms, UsualCalculations}};
constexpr SmartDacMode RelayModes[] = {{"Alarm", AlarmRelays}, {"Manual", ManualRelays}, {"Fail"}};
constexpr SmartDacMode OutputModes[] = {{"Skip"}, {"Trans", OutputCurrents}, {"ManualAO", OutputCurrents}};

} // namespace

const char* SmartDacCalculationName(SmartDacCalculation calculation)
{
    return CalculationNames.at(static_cast<std::size_t>(calculation));
}

std::optional<SmartDacCalculation> FindSmartDacCalculation(QByteArrayView name, Qt::CaseSensitivity sensitivity)
{
    const auto* found =
        std::ranges::find_if(CalculationNames, [&](const char* each) { return name.compare(each, sensitivity) == 0; });
    return found == CalculationNames.end()
               ? std::nullopt
               : std::optional(static_cast<SmartDacCalculation>(found - CalculationNames.begin()));
}

std::span<const SmartDacMode> SmartDacModes(SmartDacModuleKind kind, SmartDacDirection direction)
{
    if (direction == SmartDacDirection::DigitalOutput)
        return RelayModes;
    if (direction == SmartDacDirection::AnalogOutput)
        return OutputModes;
    switch (kind) {
    case Kind::DigitalInput:
    case Kind::DigitalInputOutput:
        return DigitalModes;
    case Kind::Current:
        return CurrentModes;
    case Kind::Pulse:
        return PulseModes;
    case Kind::Resistance:
        return ResistanceModes;
    default:
        return IsSmartDacUniversalInput(kind) ? std::span<const SmartDacMode>(UniversalModes)
                                              : std::span<const SmartDacMode>();
    }
}
