#pragma once

#include "engine/project/math/formula_channel.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/recording/format/stored_values.h"

#include <vector>

/// Turns the blocks that one reader meets into channel values. It has its own math state and its own copy of the
/// channels, so that readers do not disturb each other or the measurement. One thread at a time.
class ScanDecoder {
public:
    /// `positions` are the wanted channels, all when empty. Without `evaluate`, values stay as they are stored.
    ScanDecoder(CProject& project, std::span<const int> positions, bool evaluate);

    /// Whether some wanted channel has a formula, a zero correction or the plug-in's hook.
    bool Evaluates() const { return m_evaluates; }

    /// By channel position.
    std::span<const ComputedValue> Stored() const { return m_stored; }
    std::span<const ComputedValue> Values() const { return m_evaluates ? m_values : m_stored; }

    /// A channel that a changed-value block lacks keeps its value.
    void Decode(const BlockFormat& format, BlockBytes block);
    /// Every channel is without a value, as before the first block of a file.
    void ForgetValues();
    /// For walking back through changed-value blocks after `ForgetValues`: takes the channels that have no value yet.
    /// True once all have one.
    bool DecodeMissing(const BlockFormat& format, BlockBytes block);

    /// Computes the channels of the scan that was decoded last. Once for each scan, in their order.
    void Evaluate(TimeValue time, TimeValue sectionStart, int scanCount, double step);
    void RestartMath(TimeValue time, bool withTotalizers);

    MathStateSet& Math() { return m_math; }
    RecordedChannels& Channels() { return m_channels; }

private:
    struct Source {
        int position = 0;
        StoredChannel stored;
    };

    void DecodeChangedValues(const BlockFormat& format, BlockBytes block);

    CProject& m_project;
    bool m_evaluates = false;
    bool m_allFloats = true;
    std::size_t m_neededLength = 0;    ///< of a fixed block that holds every source
    std::vector<Source> m_sources;     ///< the channels that are decoded
    std::vector<int> m_positionOfSlot; ///< by scan position; -1 for a channel that is not decoded
    std::vector<Source> m_missing;
    std::vector<ComputedValue> m_stored;
    std::vector<ComputedValue> m_values;
    // The rest only when it evaluates.
    MathStateSet m_math;
    RecordedChannels m_channels;
};
