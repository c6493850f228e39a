#include "features/project_editor/paint/print_tables.h"

#include "common/format.h"
#include "common/numbers/value_format.h"
#include "engine/devices/texts.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/printing/texts.h"
#include "features/project_editor/grid_cells.h"
#include "features/project_editor/paint/texts.h"
#include "features/project_editor/texts.h"
#include "workbench/texts.h"

namespace {

using Column = ConfigColumn;
using Level = AlarmLevelSettings;

constexpr int PixelsPerCharacter = 6;
constexpr int NumberWidth = 5;
constexpr int LinkWidth = 50;
constexpr qsizetype LeastSqlNameWidth = 12;

PrintCell Cross(bool set)
{
    return {set ? "X" : ""};
}

int WidthOf(const CProject& project, Column column)
{
    return std::max(project.settings.columns[static_cast<int>(column)].width / PixelsPerCharacter, 1);
}

PrintColumn NumberColumn(int width, Qt::Alignment alignment = Qt::AlignHCenter)
{
    const auto cell = [](const Channel& channel, const PrintRow&) { return PrintCell{Format("%03d", channel.number)}; };
    return {text::Number, width, cell, alignment};
}

std::vector<PrintRow> ChannelRows(const ConfigSession& session)
{
    std::vector<PrintRow> rows;
    for (const Channel* channel : session.MarkedOrAllChannels())
        rows.push_back({channel->number});
    return rows;
}

PrintCell ScaleCell(double limit)
{
    return {FormatMeasurementValueString(limit, 10, 4, ValueFormat::LeftAligned | ValueFormat::Compact)};
}

PrintCell ChannelCell(const ConfigSession& session, const Channel& channel, Column column)
{
    if (const std::optional<int> user = UserColumnIndex(column))
        return {GetChannelColumnText(*session.editProject, channel, *user)};
    switch (column) {
    case Column::Color:
        return {.color = channel.settings.color};
    case Column::Marker:
        return {.marker = channel.settings.marker};
    case Column::YMin:
        return ScaleCell(channel.settings.displayLow);
    case Column::YMax:
        return ScaleCell(channel.settings.displayHigh);
    case Column::SavingType:
        if (!IsCellShown(channel, column))
            return {};
        return {GetCellText(session, channel, column) + ' ' + GetCellText(session, channel, Column::SavingValue)};
    default:
        if (GetCellKind(session, column) == CellKind::Check)
            return Cross(IsCellChecked(session, channel, column));
        const bool shown = column == Column::DataMode || IsCellShown(channel, column);
        return {shown ? GetCellText(session, channel, column) : QString()};
    }
}

PrintColumn LevelNameColumn()
{
    return {text::Level, 6, [](const Channel&, const PrintRow& row) {
                if (row.slot < StandardLevelCount)
                    return PrintCell{QString::number(row.slot + 1)};
                return PrintCell{row.slot == DeviceAlarmLevel ? "EXT" : "DAF"};
            }};
}

PrintColumn LevelColumn(const PromptText& heading, int width, QString (*text)(const Level&),
                        int levels = AlarmLevelCount)
{
    return {heading, width, [=](const Channel& channel, const PrintRow& row) {
                return PrintCell{row.slot < levels ? text(channel.settings.levels[row.slot]) : QString()};
            }};
}

PrintColumn FlagColumn(const PromptText& heading, int width, AlarmLevelFlag flag, const PromptText& set = "X",
                       const PromptText& clear = {})
{
    return {heading, width, [=](const Channel& channel, const PrintRow& row) {
                return PrintCell{channel.settings.levels[row.slot].flags.Has(flag) ? set : clear};
            }};
}

QString EventDelayText(const Level& level)
{
    const AlarmDelayInfo& delay = level.extendedDelay;
    if (!delay.useEventControl)
        return LoadResourceText(text::Off);
    if (delay.delayAction == AlarmDelayAction::Suspend)
        return LoadResourceText(text::GridSuspendAlarm);
    return Format(text::GridEventDelayFormat, delay.delaySeconds, AlarmEventShortName(delay.eventKind),
                  OnOffText(delay.retriggerOnEvent), delay.eventChannelIndex + 1, delay.invertInput);
}

QString RetriggerText(const Level& level)
{
    const QString retrigger = OnOffText(level.flags.Has(ALARM_FLAG_RETRIGGER_AFTER_ACK));
    return level.flags.Has(ALARM_FLAG_DELAY_AFTER_ACK) ? Format("%s %ss", retrigger, level.ackDelayText) : retrigger;
}

QString GroupLetters(const Level& level)
{
    QString letters;
    for (int group = 0; group < AlarmGroupCount; ++group) {
        if ((level.alarmGroups >> group & 1) != 0)
            letters += QChar(u'A' + group);
    }
    return letters;
}

std::vector<PrintColumn> AlarmColumns()
{
    const auto type = [](const Level& level) { return AlarmTypeShortName(level.type); };
    const auto value = [](const Level& level) { return AlarmTypeTakesValue(level.type) ? level.valueText : QString(); };
    const auto color = [](const Channel& channel, const PrintRow& row) {
        return PrintCell{.color = channel.settings.levels[row.slot].colour};
    };
    return {NumberColumn(NumberWidth),
            LevelNameColumn(),
            LevelColumn(text::GridType, 6, type, StandardLevelCount),
            LevelColumn(text::Value, 9, value, StandardLevelCount),
            {text::GridColor, 6, color},
            FlagColumn(text::GridReductionFlag, 4, ALARM_FLAG_DR),
            FlagColumn(text::GridAutoFileFlag, 4, ALARM_FLAG_AF),
            LevelColumn(text::GridDelay, 9, [](const Level& level) { return level.delayText; }),
            FlagColumn(text::GridLogarithmic, 4, ALARM_FLAG_LOG),
            LevelColumn(text::GridEventDelay, 45, EventDelayText)};
}

std::vector<PrintColumn> AlarmOptionColumns()
{
    return {
        NumberColumn(NumberWidth),
        LevelNameColumn(),
        FlagColumn(text::StartTime, 15, ALARM_FLAG_START_AFTER_DELAY, text::GridStartAtAlarm, text::GridStartAtLimit),
        FlagColumn(text::GridSync, 8, ALARM_FLAG_SYNC_VALUE_ONLY, text::Value, text::All),
        LevelColumn(text::GridRetrigger, 10, RetriggerText),
        FlagColumn(text::Hold, 8, ALARM_FLAG_HOLD_ON_INVALID, text::On, text::Off),
        LevelColumn(text::GridLink, LinkWidth, [](const Level& level) { return level.infolinkPath.left(LinkWidth); }),
        LevelColumn(text::GridAlarmGroup, 20, GroupLetters)};
}

std::vector<PrintColumn> ActionColumns(const CProject& project)
{
    const auto part = [&project](int index) {
        return [&project, index](const Channel&, const PrintRow& row) {
            const QString line =
                FormatAlarmActionText(project.settings.alarms.actions, row.action, ActionTextMode::Tabbed);
            return PrintCell{line.section(u'\t', index, index)};
        };
    };
    return {NumberColumn(NumberWidth),
            LevelNameColumn(),
            {text::GridType, 10, part(0), Qt::AlignLeft},
            {text::Action, 80, part(1), Qt::AlignLeft}};
}

void AddAlarmTables(std::vector<PrintTable>& tables, const ConfigSession& session)
{
    std::vector<PrintRow> levels;
    std::vector<PrintRow> actions;
    for (const Channel* channel : session.MarkedOrAllChannels()) {
        for (int index = 0; index < AlarmLevelCount; ++index) {
            const Level& level = channel->settings.levels[index];
            if (!level.enabled)
                continue;
            levels.push_back({channel->number, index});
            for (const int action : level.actions) {
                if (action != 0)
                    actions.push_back({channel->number, index, action});
            }
        }
    }
    tables.push_back({text::GridAlarms, AlarmColumns(), levels});
    tables.push_back({text::GridAlarmOptions, AlarmOptionColumns(), levels});
    tables.push_back({text::GridAlarmActions, ActionColumns(*session.editProject), actions});
}

PrintColumn OutputColumn(const PromptText& heading, int width, QString (*text)(const ChannelOutput&))
{
    return {heading, width, [text](const Channel& channel, const PrintRow& row) {
                return PrintCell{text(channel.settings.outputs[row.slot])};
            }};
}

PrintTable MakeOutputTable(const ConfigSession& session)
{
    const auto name = [](const ChannelOutput& output) { return output.outputName; };
    const auto scaling = [](const ChannelOutput& output) {
        return output.scaling ? Format("X1: %g, Y1: %g, X2: %g, Y2: %g", output.inputLow, output.outputLow,
                                       output.inputHigh, output.outputHigh)
                              : OnOffText(false);
    };
    const auto deadBand = [](const ChannelOutput& output) {
        return output.useDeadBand ? Format("%g", output.deadBand) : OnOffText(false);
    };
    PrintTable table{text::GridOutputs,
                     {NumberColumn(NumberWidth), OutputColumn(text::Output, 30, name),
                      OutputColumn(text::ScalingMode, 40, scaling),
                      OutputColumn(text::GridDeadBandHeading, 10, deadBand)},
                     {}};
    for (const Channel* channel : session.MarkedOrAllChannels()) {
        for (int slot = 0; slot < OutputsPerChannel; ++slot) {
            if (!channel->settings.outputs[slot].outputName.isEmpty())
                table.rows.push_back({channel->number, slot});
        }
    }
    return table;
}

PrintTable MakeOptionsTable(const ConfigSession& session)
{
    qsizetype sqlWidth = LeastSqlNameWidth;
    for (const Channel& channel : session.Channels())
        sqlWidth = std::max(sqlWidth, channel.settings.sqlColumnName.size());
    const auto integrator = [](const Channel& channel, const PrintRow&) {
        const QString maximum =
            FormatMeasurementValueString(channel.settings.integratorMaximum, 1, 0, ValueFormat::NoExponent);
        return PrintCell{
            Format("%s (%s)", OnOffText(channel.settings.type == ChannelType::Integrator), maximum.trimmed())};
    };
    const auto format = [](const Channel& channel, const PrintRow&) {
        return PrintCell{FormatNames().value(static_cast<int>(channel.settings.numberFormat))};
    };
    const auto sqlName = [](const Channel& channel, const PrintRow&) {
        return PrintCell{channel.settings.sqlColumnName};
    };
    return {text::Options,
            {NumberColumn(WidthOf(*session.editProject, Column::Number), Qt::AlignLeft),
             {text::GridIntegrator, 15, integrator},
             {text::GridFormat, 10, format},
             {Format("SQL %s", text::GridColumn), static_cast<int>(sqlWidth) + 1, sqlName}},
            ChannelRows(session)};
}

} // namespace

PrintTable MakeChannelTable(const ConfigSession& session, const PrintSelection& selection)
{
    const CProject& project = *session.editProject;
    PrintTable table{text::GridChannelSettings,
                     {NumberColumn(WidthOf(project, Column::Number), Qt::AlignLeft)},
                     ChannelRows(session)};
    for (const Column column : selection.printColumns) {
        if (column == Column::Number)
            continue;
        int width = WidthOf(project, column);
        if (column == Column::SavingType)
            width += WidthOf(project, Column::SavingValue); // which has no column of its own
        const bool hidden = (column == Column::Device && selection.hideDeviceNames) ||
                            (column == Column::Input && selection.hideChannelNames);
        const auto cell = [=, &session](const Channel& channel, const PrintRow&) {
            return hidden ? PrintCell{QString(width, u'_')} : ChannelCell(session, channel, column);
        };
        table.columns.push_back({GetColumnHeading(project, column), width, cell});
    }
    return table;
}

std::vector<PrintTable> MakeExtraTables(const ConfigSession& session, const PrintSelection& selection)
{
    std::vector<PrintTable> tables;
    if (selection.printAlarmPages)
        AddAlarmTables(tables, session);
    if (selection.printOutputPages)
        tables.push_back(MakeOutputTable(session));
    if (selection.printOptionsPages)
        tables.push_back(MakeOptionsTable(session));
    return tables;
}
