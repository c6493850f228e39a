#pragma once

// How an MX100 or MW100 is equipped, and how fast it measures. Any thread.

#include "drivers/mx_mw/setup/mx_modules.h"

#include <array>
#include <vector>

class LocalLinesReader;
class LocalLinesWriter;

/// The intervals that can be set; settings store the position.
inline constexpr std::array MXSampleMilliseconds{60000, 30000, 20000, 10000, 5000, 2000, 1000, 500, 200, 100, 50, 10};
/// "500ms", "2s".
QString MXSampleRateName(int rate);

/// What the settings of both units have in common.
struct MXEquipment {
    struct Module {
        MXModuleKind kind = MXModuleKind::None;
        bool usesSecondRate = false;

        bool operator==(const Module&) const = default;
    };

    std::array<Module, MXSlotCount> modules;
    int firstRate = 0; ///< These are positions in `MXSampleMilliseconds`.
    int secondRate = 0;
    int thirdRate = 0; ///< Not used, but stored.
    /// The channels of the outputs that the program drives.
    std::vector<unsigned> digitalOutputs;
    std::vector<unsigned> analogOutputs;

    int InputChannelCount() const;
    /// The numbers of the input channels, slot by slot: the order of the scan record.
    std::vector<int> InputChannels() const;
    bool HasModule(MXModuleKind kind) const;
    bool HasSameModules(const MXEquipment& other) const;
    bool HasSameOutputs(const MXEquipment& other) const;

    // The lines that both units have in the settings file, behind a line with the counts.
    struct LineCounts {
        int modules = MXSlotCount;
        int rates = 3;
        int digitalOutputs = 0;
        int analogOutputs = 0;
    };
    void Write(LocalLinesWriter& writer) const;
    /// `leastSecondRate` is the position of the slowest second rate that the unit has.
    void Read(LocalLinesReader& reader, const LineCounts& counts, int leastSecondRate);
};
