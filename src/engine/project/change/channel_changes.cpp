#include "engine/project/change/channel_changes.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "engine/devices/texts.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/texts.h"

#include <algorithm>

namespace {

QString ZeroCorrectionText(ZeroCorrection correction)
{
    if (correction == ZeroCorrection::Off)
        return OnOffText(false);
    return LoadResourceText(correction == ZeroCorrection::RawData ? text::RawData : text::MathData);
}

QString DataModeText(DataMode mode)
{
    return mode == DataMode::Hold ? LoadResourceText(text::Hold) : OnOffText(mode == DataMode::On);
}

QString OutputText(const ChannelOutput& output)
{
    return output.outputName.isEmpty() ? OnOffText(false) : output.outputName;
}

QString EdgeText(AlarmEventKind kind)
{
    return kind == AlarmEventKind::BothEdges ? "0->1 + 1->0" : AlarmEventShortName(kind);
}

QString AlarmStartText(const AlarmLevelSettings& level)
{
    return level.flags.Has(ALARM_FLAG_START_AFTER_DELAY) ? "Since valid alarm" : "Since limit exceeding";
}

bool IsSameEventDelay(const AlarmDelayInfo& a, AlarmDelayInfo b)
{
    b.delayAction = a.delayAction;
    return a == b;
}

/// Compares the channels at one position.
class ChannelComparison {
public:
    ChannelComparison(const CProject& project, const CProject& configuration, int position, QStringList& lines)
        : m_project(project), m_configuration(configuration), m_number(project.channels[position].number),
          m_new(configuration.channels[position].settings), m_old(project.channels[position].settings), m_lines(lines)
    {
    }

    void Run()
    {
        CompareSource();
        CompareDisplay();
        CompareFormula();
        for (int level = 0; level < AlarmLevelCount; ++level) {
            CompareCondition(level + 1, m_new.levels[level], m_old.levels[level]);
            CompareReaction(level + 1, m_new.levels[level], m_old.levels[level]);
        }
        CompareOutputsAndData();
        for (int column = 0; column < UserColumnCount; ++column)
            CompareUserColumn(column);
    }

private:
    /// Every format begins with the channel number.
    void Add(const auto& format, const auto&... values) { m_lines.append(Format(format, m_number, values...)); }

    void NoteIf(bool changed, const char* what)
    {
        if (changed)
            m_lines.append(Format("%s %d, %s", text::Channel, m_number, what));
    }

    void CompareSource()
    {
        if (m_new.inputName != m_old.inputName || m_new.deviceType != m_old.deviceType) {
            Add("Channel %d, Device: %s-%d (%s-%d), Name: %s (%s)", GetDeviceTypeName(m_new.deviceType),
                m_new.specifier, GetDeviceTypeName(m_old.deviceType), m_old.specifier, m_new.inputName,
                m_old.inputName);
        }
        if (m_new.unit != m_old.unit)
            Add("Channel %d, Unit: %s (%s)", m_new.unit, m_old.unit);
        if (m_new.tag != m_old.tag)
            Add("Channel %d, Tag: %s (%s)", m_new.tag, m_old.tag);
        if (m_new.comment != m_old.comment)
            Add("Channel %d, Comment: %s (%s)", m_new.comment, m_old.comment);
    }

    void CompareDisplay()
    {
        NoteIf(m_new.color != m_old.color, "Color changed");
        if (!IsNearlyEqual(m_new.displayLow, m_old.displayLow))
            Add("Channel %d, YMin: %g (%g)", m_new.displayLow, m_old.displayLow);
        if (!IsNearlyEqual(m_new.displayHigh, m_old.displayHigh))
            Add("Channel %d, YMax: %g (%g)", m_new.displayHigh, m_old.displayHigh);
        // Not whether they are automatic: a configuration window fixes that for channels with data, by itself.
        NoteIf(m_new.decimals != m_old.decimals, "Format changed");
        NoteIf(m_new.display != m_old.display, "Output settings changed");
        NoteIf(m_new.marker != m_old.marker, "Marker changed");
    }

    void CompareFormula()
    {
        const bool newInUse = m_new.options.Has(ChannelOption::MathOn);
        const bool oldInUse = m_old.options.Has(ChannelOption::MathOn);
        const bool bothHaveOne = !m_new.formula.isEmpty() && !m_old.formula.isEmpty();
        if (newInUse != oldInUse || (bothHaveOne && m_new.formula != m_old.formula)) {
            Add("Channel %d, Math: %s-%s (%s-%s)", m_new.formula, OnOffText(newInUse), m_old.formula,
                OnOffText(oldInUse));
        }
    }

    void CompareCondition(int level, const AlarmLevelSettings& now, const AlarmLevelSettings& before)
    {
        const auto compareFlag = [&](AlarmLevelFlag flag, const char* format) {
            if (now.flags.Has(flag) != before.flags.Has(flag))
                Add(format, level, OnOffText(now.flags.Has(flag)), OnOffText(before.flags.Has(flag)));
        };
        if (now.enabled != before.enabled)
            Add(text::LevelSwitchChanged, level, OnOffText(now.enabled), OnOffText(before.enabled));
        if (now.type != before.type)
            Add(text::LevelTypeChanged, level, AlarmTypeShortName(now.type), AlarmTypeShortName(before.type));
        if (now.colour != before.colour)
            Add("Channel %d, level %d, alarm color changed", level);
        if (now.priority != before.priority)
            Add("Channel %d, level %d, priority: %d (%d)", level, now.priority, before.priority);
        if (now.valueText != before.valueText)
            Add(text::LevelValueChanged, level, now.valueText, before.valueText);
        compareFlag(ALARM_FLAG_DR, "Channel %d, level %d, alarm data reduction: %s (%s)");
        compareFlag(ALARM_FLAG_AF, "Channel %d, level %d, alarm auto file: %s (%s)");
        if (now.delayText != before.delayText)
            Add(text::LevelDelayChanged, level, now.delayText, before.delayText);
        compareFlag(ALARM_FLAG_LOG, "Channel %d, level %d, alarm logging: %s (%s)");
        compareFlag(ALARM_FLAG_SET_DEVICE, "Channel %d, level %d, update device alarm: %s (%s)");
    }

    void CompareReaction(int level, const AlarmLevelSettings& now, const AlarmLevelSettings& before)
    {
        const auto actionText = [](const CProject& project, int index) {
            return FormatAlarmActionText(project.settings.alarms.actions, index, ActionTextMode::Plain);
        };
        for (int place = 0; place < ActionsPerLevel; ++place) {
            if (now.actions[place] != before.actions[place]) {
                Add("Channel %d, level %d, alarm action %d: %s (%s)", level, place + 1,
                    actionText(m_configuration, now.actions[place]), actionText(m_project, before.actions[place]));
            }
        }
        if (!IsSameEventDelay(now.extendedDelay, before.extendedDelay))
            AddEventDelays(level, now.extendedDelay, before.extendedDelay);
        if (now.ackOutputName != before.ackOutputName || now.ackOutputDuration != before.ackOutputDuration) {
            Add("Channel %d, level %d: alarm ack output: %s (%s), duration %ds (%ds)", level, now.ackOutputName,
                before.ackOutputName, now.ackOutputDuration, before.ackOutputDuration);
        }
        if (now.flags.Has(ALARM_FLAG_START_AFTER_DELAY) != before.flags.Has(ALARM_FLAG_START_AFTER_DELAY))
            Add("Channel %d Level %d, Alarm starttime: %s (%s)", level, AlarmStartText(now), AlarmStartText(before));
    }

    void AddEventDelays(int level, const AlarmDelayInfo& now, const AlarmDelayInfo& before)
    {
        Add("Channel %d, level %d: alarm event delay settings: %s, delay %d s, %s, retrig. %s, chn: %d, invert: %s "
            "(%s, %ds, %s, %s, %d, %s)",
            level, OnOffText(now.useEventControl), now.delaySeconds, EdgeText(now.eventKind),
            OnOffText(now.retriggerOnEvent), now.eventChannelIndex + 1, OnOffText(now.invertInput),
            OnOffText(before.useEventControl), before.delaySeconds, EdgeText(before.eventKind),
            OnOffText(before.retriggerOnEvent), before.eventChannelIndex + 1, OnOffText(before.invertInput));
    }

    void CompareOutputsAndData()
    {
        for (int slot = 0; slot < OutputsPerChannel; ++slot) {
            if (m_new.outputs[slot].outputName != m_old.outputs[slot].outputName) {
                Add("Channel %d, output %d: %s (%s)", slot + 1, OutputText(m_new.outputs[slot]),
                    OutputText(m_old.outputs[slot]));
            }
        }
        if (m_new.zeroCorrection != m_old.zeroCorrection) {
            Add("Channel %d, Reference measurement: %s (%s)", ZeroCorrectionText(m_new.zeroCorrection),
                ZeroCorrectionText(m_old.zeroCorrection));
        }
        if (m_new.dataMode != m_old.dataMode)
            Add("Channel % d, data mode: %s (%s)", DataModeText(m_new.dataMode), DataModeText(m_old.dataMode));
    }

    void CompareUserColumn(int column)
    {
        if (!m_project.settings.columns[static_cast<std::size_t>(ColumnOfUserColumn(column))].visible)
            return;
        constexpr char Line[] = "Channel %d, column %s: %s (%s)";
        const QString& name = m_project.settings.userColumns[column].name;
        const UserColumnValue& now = m_new.userColumns[column];
        const UserColumnValue& before = m_old.userColumns[column];
        if (now.text != before.text)
            Add(Line, name, now.text, before.text);
        if (now.number != before.number)
            Add(Line, name, OnOffText(now.number != 0), OnOffText(before.number != 0));
    }

    const CProject& m_project;
    const CProject& m_configuration;
    int m_number;
    const ChannelSettings& m_new;
    const ChannelSettings& m_old;
    QStringList& m_lines;
};

} // namespace

QStringList DescribeChannelChanges(const CProject& project, const CProject& configuration)
{
    QStringList lines;
    for (int position = 0; position < std::min(project.channels.Count(), configuration.channels.Count()); ++position)
        ChannelComparison(project, configuration, position, lines).Run();
    return lines;
}
