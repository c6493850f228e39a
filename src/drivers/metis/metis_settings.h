#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <array>

enum class MetisSeries : int {
    OneColour = 0,  ///< MY
    TwoColours = 1, ///< MF
};

enum class MetisValueKind {
    Temperature, ///< in tenths of a degree, or a number that stands for a fault
    Number,
    Density, ///< in thousandths
};

/// Something that a pyrometer measures.
struct MetisValue {
    const char* name;
    const char* command;
    MetisValueKind kind;
};

/// In the order of the channels.
inline constexpr std::array MetisValues{
    MetisValue{"Target", "ms", MetisValueKind::Temperature}, MetisValue{"Device", "gt", MetisValueKind::Number},
    MetisValue{"K1", "kt1", MetisValueKind::Temperature},    MetisValue{"K2", "kt2", MetisValueKind::Temperature},
    MetisValue{"OD", "od", MetisValueKind::Density},
};

struct MetisSettings : DriverData {
    static constexpr std::array ExpositionTimes{"Auto", "0.01s", "0.05s", "0.25s", "1.00s", "3.00s", "9.99s"};
    static constexpr int FullEmissivity = 100;

    MetisSeries seriesKind = MetisSeries::OneColour;
    std::array<bool, MetisValues.size()> channelEnabled = {true};
    int emissivityPercent = FullEmissivity;
    int expositionIndex = 4; ///< in `ExpositionTimes`

    /// Those that are channels.
    std::vector<MetisValue> EnabledValues() const;

    /// Values out of range leave the defaults.
    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
