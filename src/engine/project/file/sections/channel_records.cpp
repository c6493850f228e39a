#include "engine/project/file/sections/sections.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/sections/stored_decimals.h"

#include <algorithm>
#include <bit>
#include <tuple>

namespace {

constexpr int OldLevelCount = 7;
constexpr int DivisorDecimals = 5;
constexpr bool Present = true;
/// The alarm delay, and the delay after an acknowledgement.
constexpr int DelayLineCount = 2;

void WriteLevel(SectionWriter& out, const AlarmLevelSettings& level)
{
    constexpr Fixed NoNumericLimit{0, 1};
    // The duration doubles as the mark that the output's lines follow, so it must not be 0.
    out.Fields(bool{level.enabled}, level.type, NoNumericLimit, level.colour, level.flags.Load(), Reserved{1},
               Fixed{level.hysteresis}, ActionsPerLevel, Present, Present, std::max(level.ackOutputDuration, 1),
               DelayLineCount, level.priority, Present, level.alarmGroups, Reserved{3});
    out.TextLine(level.ackOutputName);
    out.EmptyLines(2);
    out.TextLine(level.infolinkPath);
    const AlarmDelayInfo& delay = level.extendedDelay;
    out.Fields(delay.useEventControl, delay.delaySeconds, delay.eventKind, delay.eventChannelIndex,
               delay.retriggerOnEvent, delay.delayAction, delay.invertInput, Reserved{3});
    for (const int action : level.actions)
        out.Fields(action);
    out.TextLine(level.valueText);
    out.TextLine(level.delayText);
    out.TextLine(level.ackDelayText);
}

/// What the first line of a level says of the lines that follow, and the numbers that older files have instead.
struct LevelLines {
    float numericLimit = 0;
    int numericDelay = 0;
    int actionCount = 0;
    bool hasEventDelay = false;
    bool hasLimitText = false;
    int ackOutputDuration = 0;
    int delayLineCount = 0;
    bool hasInfolink = false;
};

void ReadLevel(SectionReader& in, AlarmLevelSettings& level)
{
    LevelLines lines;
    Flags<AlarmLevelFlag> flags;
    bool isOn = false;
    int priority = 0;
    in.Fields(isOn, level.type, lines.numericLimit, level.colour, flags, lines.numericDelay, level.hysteresis,
              lines.actionCount, lines.hasEventDelay, lines.hasLimitText, lines.ackOutputDuration, lines.delayLineCount,
              priority, lines.hasInfolink, level.alarmGroups);
    level.enabled = isOn;
    level.flags.Store(flags);
    if (priority != 0)
        level.priority = priority;

    if (lines.ackOutputDuration != 0) {
        level.ackOutputDuration = lines.ackOutputDuration;
        in.TextLine(level.ackOutputName);
        in.SkipLines(2);
    }
    if (lines.hasInfolink)
        in.TextLine(level.infolinkPath);
    if (lines.hasEventDelay) {
        AlarmDelayInfo& delay = level.extendedDelay;
        in.Fields(delay.useEventControl, delay.delaySeconds, delay.eventKind, delay.eventChannelIndex,
                  delay.retriggerOnEvent, delay.delayAction, delay.invertInput);
    }
    in.FillTable(lines.actionCount, level.actions, [&](int& action) { in.Fields(action); });
    if (lines.hasLimitText)
        in.TextLine(level.valueText);
    else
        level.valueText = FloatToString(lines.numericLimit);
    if (lines.delayLineCount > 0)
        in.TextLine(level.delayText);
    else
        level.delayText = Format("%g", lines.numericDelay);
    if (lines.delayLineCount >= DelayLineCount)
        in.TextLine(level.ackDelayText);
}

void WriteOutputs(SectionWriter& out, const ChannelSettings& channel)
{
    out.Fields(channel.outputs.size(), channel.alarmAnalogOutputs.size(), Present, Reserved{2});
    for (const ChannelOutput& output : channel.outputs) {
        out.Fields(Reserved{2}, output.useDeadBand, output.scaling, Shortest{output.inputLow},
                   Shortest{output.inputHigh}, Shortest{output.outputLow}, Shortest{output.outputHigh},
                   Shortest{output.deadBand});
        out.TextLine(output.outputName);
    }
    for (const AlarmAnalogOutput& output : channel.alarmAnalogOutputs) {
        out.Fields(output.enabled, Reserved{2});
        out.TextLine(output.outputName);
    }
}

void ReadOutputs(SectionReader& in, ChannelSettings& channel)
{
    int outputCount = 0;
    int alarmOutputCount = 0;
    bool hasValues = false;
    in.Fields(outputCount, alarmOutputCount, hasValues);
    in.FillTable(outputCount, channel.outputs, [&](ChannelOutput& output) {
        int ignored = 0;
        if (hasValues) {
            in.Fields(ignored, ignored, output.useDeadBand, output.scaling, output.inputLow, output.inputHigh,
                      output.outputLow, output.outputHigh, output.deadBand);
        } else {
            in.SkipLines(1);
        }
        in.TextLine(output.outputName);
    });
    in.FillTable(alarmOutputCount, channel.alarmAnalogOutputs, [&](AlarmAnalogOutput& output) {
        in.Fields(output.enabled);
        in.TextLine(output.outputName);
    });
}

/// Returns the number of levels that follow.
int ReadMainLine(SectionReader& in, ChannelSettings& channel, double fileVersion)
{
    int decimals = GetStoredDecimals(channel);
    double divisor = 0;
    int levelCount = 0;
    in.Fields(channel.deviceType, channel.specifier, channel.color, channel.displayHigh, channel.displayLow, decimals,
              channel.options, channel.marker, channel.display, channel.zeroCorrection, channel.dataMode, divisor,
              channel.savingType, channel.savingValue, channel.uniqueId, levelCount, channel.type,
              channel.integratorMaximum, channel.lineWidth, channel.numberFormat);
    SetStoredDecimals(channel, decimals);
    if (divisor != 0)
        channel.divisor = divisor;
    if (fileVersion < FileVersion::FirstWithSavingTypes) {
        channel.savingType = SavingType::EveryNthScan;
        channel.savingValue = 1;
        return OldLevelCount;
    }
    if (channel.savingType == SavingType::EveryNthScan && channel.savingValue < 1)
        channel.savingValue = 1;
    return levelCount == 0 ? OldLevelCount : levelCount;
}

/// Negative zero has a text of its own.
std::uint32_t Bits(float value)
{
    return std::bit_cast<std::uint32_t>(value);
}

// By all their fields, so that these no longer compile once there is another.

auto Parts(const AlarmLevelSettings& level)
{
    const auto& [enabled, type, valueText, delayText, hysteresis, priority, colour, actions, flags, ackOutputName,
                 ackOutputDuration, infolinkPath, ackDelayText, alarmGroups, extendedDelay] = level;
    return std::tuple_cat(std::tuple(bool{enabled}, Bits(hysteresis), flags.Raw()),
                          std::tie(type, valueText, delayText, priority, colour, actions, ackOutputName,
                                   ackOutputDuration, infolinkPath, ackDelayText, alarmGroups, extendedDelay));
}

auto Parts(const ChannelOutput& output)
{
    const auto& [outputName, scaling, inputLow, inputHigh, outputLow, outputHigh, useDeadBand, deadBand] = output;
    return std::tuple_cat(
        std::tuple(Bits(inputLow), Bits(inputHigh), Bits(outputLow), Bits(outputHigh), Bits(deadBand)),
        std::tie(outputName, scaling, useDeadBand));
}

bool HaveSameOutputs(const ChannelSettings& a, const ChannelSettings& b)
{
    return a.alarmAnalogOutputs == b.alarmAnalogOutputs &&
           std::ranges::equal(a.outputs, b.outputs, [](const ChannelOutput& one, const ChannelOutput& other) {
               return Parts(one) == Parts(other);
           });
}

void WriteUserColumns(SectionWriter& out, const ChannelSettings& channel)
{
    out.Fields(UserColumnCount, Reserved{3});
    for (const UserColumnValue& column : channel.userColumns) {
        out.Fields(column.number, Reserved{3});
        out.TextLine(column.text);
    }
}

void ReadUserColumns(SectionReader& in, ChannelSettings& channel)
{
    in.FillTable(in.Number(), channel.userColumns, [&](UserColumnValue& column) {
        in.Fields(column.number);
        in.TextLine(column.text);
    });
}

} // namespace

template <class Write>
void ChannelRecordWriter::WritePart(Place& place, bool isLikeFormer, Write write)
{
    if (isLikeFormer) {
        m_out.Repeat(place.start, place.size);
        return;
    }
    place.start = m_out.Size();
    write();
    place.size = m_out.Size() - place.start;
}

void ChannelRecordWriter::Write(const ChannelSettings& channel)
{
    SectionWriter& out = m_out;
    out.Fields(channel.deviceType, channel.specifier, channel.color, Fixed{channel.displayHigh},
               Fixed{channel.displayLow}, GetStoredDecimals(channel), channel.options, channel.marker, channel.display,
               channel.zeroCorrection, channel.dataMode, Fixed{channel.divisor, DivisorDecimals}, channel.savingType,
               Fixed{channel.savingValue}, channel.uniqueId, AlarmLevelCount, channel.type,
               Fixed{channel.integratorMaximum}, channel.lineWidth, channel.numberFormat, Reserved{7});
    for (const QString* text : {&channel.inputName, &channel.unit, &channel.tag, &channel.comment, &channel.formula})
        out.TextLine(*text);
    for (std::size_t level = 0; level < AlarmLevelCount; ++level) {
        WritePart(m_levels[level], m_former && Parts(channel.levels[level]) == Parts(m_former->levels[level]),
                  [&] { WriteLevel(out, channel.levels[level]); });
    }
    WritePart(m_outputs, m_former && HaveSameOutputs(channel, *m_former), [&] { WriteOutputs(out, channel); });
    WritePart(m_userColumns, m_former && channel.userColumns == m_former->userColumns,
              [&] { WriteUserColumns(out, channel); });
    out.TextLine(channel.sqlColumnName);
    out.TextLine(channel.deviceSerial);
    out.EmptyLines(1);
    m_former = &channel;
}

template <class Copy, class Read>
void ChannelRecordReader::ReadPart(FormerPart& former, const ChannelSettings& channel, Copy copy, Read read)
{
    const QByteArrayView rest = m_in.Rest();
    if (former.channel && rest.startsWith(former.text)) {
        copy(*former.channel);
        m_in.Cursor().Advance(former.text.size());
        return;
    }
    read();
    former = {rest.first(rest.size() - m_in.Rest().size()), &channel};
}

void ChannelRecordReader::Read(ChannelSettings& channel)
{
    SectionReader& in = m_in;
    const int levelCount = ReadMainLine(in, channel, m_fileVersion);
    in.TextLine(channel.inputName, MaxInputNameLength);
    in.TextLine(channel.unit, MaxUnitLength);
    in.TextLine(channel.tag, MaxTagLength);
    in.TextLine(channel.comment, MaxCommentLength);
    in.TextLine(channel.formula);
    in.Repeat(levelCount, [&](std::size_t index) {
        if (index >= AlarmLevelCount) {
            AlarmLevelSettings surplus;
            ReadLevel(in, surplus);
            return;
        }
        AlarmLevelSettings& level = channel.levels[index];
        ReadPart(
            m_levels[index], channel, [&](const ChannelSettings& former) { level = former.levels[index]; },
            [&] { ReadLevel(in, level); });
    });
    ReadPart(
        m_outputs, channel,
        [&](const ChannelSettings& former) {
            channel.outputs = former.outputs;
            channel.alarmAnalogOutputs = former.alarmAnalogOutputs;
        },
        [&] { ReadOutputs(in, channel); });
    ReadPart(
        m_userColumns, channel, [&](const ChannelSettings& former) { channel.userColumns = former.userColumns; },
        [&] { ReadUserColumns(in, channel); });
    in.TextLine(channel.sqlColumnName);
    in.TextLine(channel.deviceSerial);
    in.SkipLines(1);
}
