#include "engine/project/math/formula_needs.h"

#include "engine/project/math/prepared_formulas.h"

#include <algorithm>
#include <ranges>

namespace {

using enum OperandKind;

/// Of the scan that is computed, and without a trace in the next.
bool IsOfScanAlone(OperandKind kind)
{
    switch (kind) {
    case Unknown:
    case QuotedText:
    case Argument:
    case ScanInterval:
    case TriggeredStart:
    case Source:
    case StoredValue:
    case Value:
    case ZeroValue:
    case MathZeroValue:
    case RangeMaximum:
    case RangeMean:
    case RangeMinimum:
    case UserColumn:
    case FormulaFunction:
    case Polynomial:
        return true;
    default:
        return false;
    }
}

bool IsRange(OperandKind kind)
{
    return kind == RangeMaximum || kind == RangeMean || kind == RangeMinimum;
}

bool TakesComputedValue(OperandKind kind)
{
    return kind == Value || kind == PreviousValue || kind == Totalizer;
}

} // namespace

FormulaNeeds::FormulaNeeds(const RecordedChannels& channels, const PreparedFormulas* formulas)
    : m_channels(channels), m_formulas(formulas), m_needsOrder(channels.size())
{
    const auto looksBeyond = [](const std::optional<PreparedFunction>& function) {
        return function && !std::ranges::all_of(function->formula.operands, IsOfScanAlone, &FormulaOperand::kind);
    };
    m_functionsLookBeyondScan = formulas && std::ranges::any_of(formulas->functions, looksBeyond);
    for (int position = 0; position < std::ssize(channels); ++position) {
        ForEachOperand(position, [&](const FormulaOperand& operand) {
            if (LooksBeyondScan(position, operand))
                m_needsOrder[position] = true;
        });
    }
}

/// Of the formula that is computed when recorded scans are read: that of a MATHSAVE channel only fills registers.
template <typename Use>
void FormulaNeeds::ForEachOperand(int position, Use use) const
{
    if (!m_formulas || position >= std::ssize(m_formulas->channels))
        return;
    const PreparedFormula& formula = m_formulas->channels[position];
    if (m_channels[position].deviceType != MathSaveDeviceType || formula.storesRegister)
        std::ranges::for_each(formula.operands, use);
}

/// The channels before it have been looked at.
bool FormulaNeeds::LooksBeyondScan(int position, const FormulaOperand& operand) const
{
    if (!IsOfScanAlone(operand.kind) || (operand.kind == FormulaFunction && m_functionsLookBeyondScan))
        return true;
    if (IsRange(operand.kind) && !operand.ofStoredValues)
        return std::find(m_needsOrder.begin(), m_needsOrder.begin() + position, true) !=
               m_needsOrder.begin() + position;
    // Of a channel that is computed later there is only the last value.
    const int other = operand.number.value_or(position + 1) - 1;
    return operand.kind == Value && (other >= position || (other >= 0 && m_needsOrder[other]));
}

ChannelNeeds FormulaNeeds::Of(const std::vector<bool>& wanted) const
{
    const int count = static_cast<int>(m_channels.size());
    ChannelNeeds needs{std::vector<bool>(count), std::vector<bool>(count)};
    std::vector<int> open;
    const auto addStored = [&](int position) {
        if (position >= 0 && position < count)
            needs.stored[position] = true;
    };
    const auto addComputed = [&](int position) {
        if (position < 0 || position >= count || needs.computed[position])
            return;
        needs.stored[position] = needs.computed[position] = true;
        open.push_back(position);
    };
    const auto addAll = [&](const std::vector<bool>& positions) {
        for (int position = 0; position < count; ++position) {
            if (positions[position])
                addComputed(position);
        }
    };
    const auto add = [&](int position, const FormulaOperand& operand) {
        const int other = operand.number.value_or(position + 1) - 1;
        if (operand.kind == Totalizer && operand.record >= 0)
            needs.totalizers.push_back(operand.record);
        if (operand.kind == AlarmState || (IsRange(operand.kind) && operand.ofStoredValues))
            needs.stored.assign(count, true);
        else if (IsRange(operand.kind))
            std::ranges::for_each(std::views::iota(0, position), addComputed);
        else if (TakesComputedValue(operand.kind))
            addComputed(other);
        else if (operand.kind == StoredValue || operand.kind == PreviousStoredValue)
            addStored(other);
        else if (operand.kind == Register || operand.kind == LibraryFunction)
            addAll(m_needsOrder); // What one formula leaves to the others, nobody can tell from their names.
    };
    const auto follow = [&] {
        while (!open.empty()) {
            const int position = open.back();
            open.pop_back();
            ForEachOperand(position, [&](const FormulaOperand& operand) { add(position, operand); });
        }
    };
    addAll(wanted);
    follow();
    const auto isOrdered = [&](int position) { return wanted[position] && m_needsOrder[position]; };
    if (std::ranges::any_of(std::views::iota(0, count), isOrdered)) {
        // Whoever goes on where this reader stopped finds all that has a past.
        const std::vector<int> totalizers = needs.totalizers;
        addAll(m_needsOrder);
        follow();
        needs.totalizers = totalizers;
    }
    return needs;
}
