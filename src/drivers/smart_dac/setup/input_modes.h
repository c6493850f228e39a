#pragma once

// What the channels of each module can measure or put out, as the recorder's setup lines name it. Any thread.

#include "drivers/smart_dac/smart_dac_modules.h"

#include <span>

enum class SmartDacDirection : int {
    Input = 0,
    DigitalOutput = 1,
    AnalogOutput = 2,
};

enum class SmartDacCalculation : int {
    Off,
    Delta,
    Scale,
    Sqrt,
    LogT1,
    LogT2,
    LogT3
};

/// All but "Off" and "Delta" have a scale.
constexpr bool HasSmartDacScale(SmartDacCalculation calculation)
{
    return calculation >= SmartDacCalculation::Scale;
}
constexpr bool IsSmartDacLog(SmartDacCalculation calculation)
{
    return calculation >= SmartDacCalculation::LogT1;
}
const char* SmartDacCalculationName(SmartDacCalculation calculation);
std::optional<SmartDacCalculation> FindSmartDacCalculation(QByteArrayView name,
                                                           Qt::CaseSensitivity sensitivity = Qt::CaseSensitive);

struct SmartDacRange {
    const char* name;
    double lower;
    double upper;
    int decimals;
    const char* label = nullptr; ///< In the editor, when it is another.

    const char* Label() const { return label ? label : name; }
};

struct SmartDacMode {
    const char* name;
    std::span<const SmartDacRange> ranges = {};
    std::span<const SmartDacCalculation> calculations = {};
    SmartDacCalculation calculation = SmartDacCalculation::Off; ///< To begin with.
    bool hasRangeField = true;                                  ///< Else all of its ranges are alike.
};

/// An input's first mode is "Skip".
std::span<const SmartDacMode> SmartDacModes(SmartDacModuleKind kind,
                                            SmartDacDirection direction = SmartDacDirection::Input);

/// The position of the mode or range with that name, in any letter case, or -1.
template <class Entry>
int FindSmartDacEntry(std::span<const Entry> entries, QByteArrayView name)
{
    const auto found = std::ranges::find_if(
        entries, [name](const Entry& entry) { return name.trimmed().compare(entry.name, Qt::CaseInsensitive) == 0; });
    return found == entries.end() ? -1 : static_cast<int>(found - entries.begin());
}
