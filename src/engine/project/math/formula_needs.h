#pragma once

#include "engine/project/math/formula_channel.h"

#include <vector>

struct FormulaOperand;
struct PreparedFormulas;

/// What a recorded scan must provide for some channels, by position.
struct ChannelNeeds {
    std::vector<bool> stored;    ///< as it stands in the block
    std::vector<bool> computed;  ///< with zero correction and formula
    std::vector<int> totalizers; ///< whose sums they take, by their places in the math state
};

/// Which channels formulas take their values from, and which formulas take more than their own scan has: earlier scans,
/// how many there were, or what others have left in a register or a library.
class FormulaNeeds {
public:
    /// Both must outlive it. Null for no formulas.
    FormulaNeeds(const RecordedChannels& channels, const PreparedFormulas* formulas);

    /// Whether the channel comes out right only when the scans are computed in their order.
    bool NeedsOrder(int position) const { return m_needsOrder[position]; }
    ChannelNeeds Of(const std::vector<bool>& wanted) const;

private:
    template <typename Use>
    void ForEachOperand(int position, Use use) const;
    bool LooksBeyondScan(int position, const FormulaOperand& operand) const;

    const RecordedChannels& m_channels;
    const PreparedFormulas* m_formulas;
    bool m_functionsLookBeyondScan = false;
    std::vector<bool> m_needsOrder;
};
