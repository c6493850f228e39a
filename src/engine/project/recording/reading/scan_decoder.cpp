#include "engine/project/recording/reading/scan_decoder.h"

#include "common/connector.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"

#include <algorithm>
#include <bit>
#include <climits>

namespace {

constexpr ComputedValue NoValue{0, StatusByte(ValueStatus::NoData)};

bool DiffersFromStored(const Channel& channel)
{
    if (channel.IsMath())
        return !channel.IsStored() || channel.settings.zeroCorrection != ZeroCorrection::Off;
    return !channel.prepared.compiledFormula.isEmpty() || channel.settings.zeroCorrection != ZeroCorrection::Off;
}

ComputedValue DecodeSlot(const std::uint8_t* slot)
{
    return WithStoredStatus(slot[0], LoadLe<float>(slot + 1));
}

} // namespace

ScanDecoder::ScanDecoder(CProject& project, std::span<const int> positions, bool evaluate)
    : m_project(project), m_positionOfSlot(std::max(project.layout.storedChannelCount, 0), -1),
      m_stored(project.channels.Count(), NoValue)
{
    std::vector<bool> wanted(m_stored.size(), positions.empty());
    for (const int position : positions) {
        if (position >= 0 && position < std::ssize(wanted))
            wanted[position] = true;
    }
    const auto needsEvaluation = [&](const Channel& c) { return wanted[c.number - 1] && DiffersFromStored(c); };
    m_evaluates =
        evaluate && (Connected<PluginHooks>().HasValueHook() || std::ranges::any_of(project.channels, needsEvaluation));

    // A formula may refer to any channel.
    m_sources.reserve(m_evaluates || positions.empty() ? wanted.size() : positions.size());
    for (const Channel& channel : project.channels) {
        const int position = channel.number - 1;
        if (!channel.IsStored() || !(m_evaluates || wanted[position]))
            continue;
        const StoredChannel stored = DescribeStoredChannel(project, channel);
        m_sources.push_back({position, stored});
        m_allFloats &= stored.coding == DeviceValueFormat::Float && stored.scanOffset > 0;
        m_neededLength = std::max(m_neededLength, stored.scanOffset + sizeof(float));
        if (stored.scanPosition >= 0 && stored.scanPosition < std::ssize(m_positionOfSlot))
            m_positionOfSlot[stored.scanPosition] = position;
    }
    if (!m_evaluates)
        return;
    m_values = m_stored;
    const std::scoped_lock lock(DataFileLock());
    m_math = project.math.prepared;
    m_channels = CopyForReading(project);
}

void ScanDecoder::Decode(const BlockFormat& format, BlockBytes block)
{
    if (format.changedValues)
        return DecodeChangedValues(format, block);
    ComputedValue* const stored = m_stored.data();
    if (m_allFloats && block.size() >= m_neededLength) {
        for (const Source& source : m_sources)
            stored[source.position] = DecodeSlot(block.data() + source.stored.scanOffset - 1);
        return;
    }
    for (const Source& source : m_sources)
        stored[source.position] = ReadStoredValue(format, block, source.stored).value_or(NoValue);
}

void ScanDecoder::DecodeChangedValues(const BlockFormat& format, BlockBytes block)
{
    const auto header = ParseBlockHeader(format, block);
    if (!header)
        return;
    const std::uint8_t* const bits = block.data() + format.HeaderSize();
    const std::uint8_t* slot = bits + header->presenceBitsSize;
    if (slot - block.data() + header->presentCount * ValueSlotSize > std::ssize(block))
        return;
    const int slotCount = std::min(header->channelCount, static_cast<int>(m_positionOfSlot.size()));
    const int* const positions = m_positionOfSlot.data();
    ComputedValue* const stored = m_stored.data();
    for (int byte = 0; byte < header->presenceBitsSize; ++byte) {
        for (unsigned rest = bits[byte]; rest != 0; rest &= rest - 1, slot += ValueSlotSize) {
            const int scanPosition = byte * CHAR_BIT + std::countr_zero(rest);
            if (scanPosition >= slotCount)
                return;
            if (positions[scanPosition] >= 0)
                stored[positions[scanPosition]] = DecodeSlot(slot);
        }
    }
}

void ScanDecoder::ForgetValues()
{
    std::ranges::fill(m_stored, NoValue);
    m_missing = m_sources;
}

bool ScanDecoder::DecodeMissing(const BlockFormat& format, BlockBytes block)
{
    std::erase_if(m_missing, [&](const Source& source) {
        const auto value = ReadStoredValue(format, block, source.stored);
        if (value)
            m_stored[source.position] = *value;
        return value.has_value();
    });
    return m_missing.empty();
}

void ScanDecoder::Evaluate(TimeValue time, TimeValue sectionStart, int scanCount, double step)
{
    if (!m_evaluates)
        return;
    for (RecordedChannel& channel : m_channels) {
        RecordedChannelState& recorded = channel.recorded;
        recorded.previous = {recorded.status, static_cast<float>(recorded.value)};
        recorded.previousDecoded = recorded.decoded;
        recorded.decoded = m_stored[channel.number - 1].AsSlot();
    }
    FormulaEvaluator evaluator(m_project, {.recorded = &m_channels,
                                           .scanCount = scanCount,
                                           .time = time,
                                           .startTime = m_math.resetTime,
                                           .sectionStart = sectionStart,
                                           .recordedStep = step,
                                           .state = &m_math});
    for (RecordedChannel& channel : m_channels) {
        const ComputedValue value = evaluator.Compute(channel);
        channel.recorded.value = value.value;
        channel.recorded.status = value.status;
        m_values[channel.number - 1] = value;
    }
}

void ScanDecoder::RestartMath(TimeValue time, bool withTotalizers)
{
    if (m_evaluates)
        ResetMathState(m_math, m_channels, time, withTotalizers);
}
