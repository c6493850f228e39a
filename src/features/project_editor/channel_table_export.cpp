#include "features/project_editor/channel_table_export.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/exported_text.h"
#include "common/texts.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/project_editor/grid_cells.h"
#include "features/project_editor/texts.h"

namespace {

using Column = ConfigColumn;

/// The standard columns, then the user columns that have a name.
std::vector<Column> ExportedColumns(const CProject& project)
{
    std::vector<Column> columns;
    for (int number = 0; number < ConfigColumnCount; ++number) {
        if (!UserColumnIndex(static_cast<Column>(number)))
            columns.push_back(static_cast<Column>(number));
    }
    for (int user = 0; user < UserColumnCount; ++user) {
        if (!project.settings.userColumns[user].name.isEmpty())
            columns.push_back(ColumnOfUserColumn(user));
    }
    return columns;
}

QByteArray MakeLine(QStringList fields)
{
    for (QString& field : fields)
        field.replace(u';', u'_').replace(u'\r', u'_').replace(u'\n', u'_');
    return ToStoredText(fields.join(u';')) + '\n';
}

QStringList Headings(const CProject& project, Column column)
{
    if (column != Column::Alarm)
        return {GetColumnHeading(project, column)};
    QStringList headings;
    for (int level = 1; level <= StandardLevelCount; ++level)
        headings << Format("%s%d", text::GridAlarm, level) << Format("%s%d", text::Action, level);
    return headings;
}

QStringList AlarmFields(const CProject& project, const Channel& channel)
{
    QStringList fields;
    for (int index = 0; index < StandardLevelCount; ++index) {
        const AlarmLevelSettings& level = channel.settings.levels[index];
        fields << Format("%s/%s%d/%s/%06X/%s/%s/%s/%d/%s/%g/%s", OnOffText(level.enabled),
                         AlarmTypeShortName(level.type), index + 1, level.valueText, level.colour,
                         OnOffText(level.flags.Has(ALARM_FLAG_DR)), OnOffText(level.flags.Has(ALARM_FLAG_AF)),
                         OnOffText(level.flags.Has(ALARM_FLAG_GRAPH)), level.priority, level.delayText,
                         level.hysteresis, OnOffText(channel.settings.automaticDecimals));
        QStringList actions;
        for (const int action : level.actions) {
            if (action != 0)
                actions << FormatAlarmActionText(project.settings.alarms.actions, action, ActionTextMode::Plain);
        }
        fields << actions.join(u'/');
    }
    return fields;
}

QString OutputField(const Channel& channel)
{
    QStringList names;
    for (const ChannelOutput& output : channel.settings.outputs)
        names << output.outputName;
    names.removeAll(QString());
    return names.join(u'/');
}

QString Field(const ConfigSession& session, const Channel& channel, Column column)
{
    const ChannelSettings& settings = channel.settings;
    if (const std::optional<int> user = UserColumnIndex(column))
        return GetChannelColumnText(*session.editProject, channel, *user);
    switch (column) {
    case Column::Number:
        return QString::number(channel.number);
    case Column::Color:
        return Format("%06X", settings.color);
    case Column::Decimals:
        return QString::number(settings.decimals);
    case Column::Marker:
        return QString::number(settings.marker);
    case Column::LineWidth:
        return QString::number(settings.lineWidth);
    case Column::Output:
        return OutputField(channel);
    case Column::Options:
        return Format("%d/%g/%d/%s", settings.type, settings.integratorMaximum, settings.numberFormat,
                      settings.sqlColumnName);
    default:
        return GetCellKind(session, column) == CellKind::Check ? OnOffText(IsCellChecked(session, channel, column))
                                                               : GetCellText(session, channel, column);
    }
}

} // namespace

QByteArray FormatChannelTable(const ConfigSession& session, const WorkReport& report)
{
    const CProject& project = *session.editProject;
    const std::vector<Column> columns = ExportedColumns(project);
    QStringList headings;
    for (const Column column : columns)
        headings << Headings(project, column);
    QByteArray table = MakeLine(headings);
    const std::vector<Channel*> channels = session.MarkedOrAllChannels();
    for (std::size_t row = 0; row < channels.size(); ++row) {
        report(static_cast<double>(row) / static_cast<double>(channels.size()));
        const Channel* channel = channels[row];
        QStringList fields;
        for (const Column column : columns) {
            if (column == Column::Alarm)
                fields << AlarmFields(project, *channel);
            else
                fields << Field(session, *channel, column);
        }
        table += MakeLine(fields);
    }
    return ToExportedText(table);
}

bool ExportChannelTable(const ConfigSession& session, const QString& path)
{
    bool written = false;
    try {
        DoLongWork("Exporting channels...", {}, [&](const WorkReport& report) {
            written = WriteWholeFile(path, FormatChannelTable(session, report));
        });
    } catch (const WorkCancelled&) {
        return false;
    }
    if (!written)
        ShowMessage(Format("%s\n%s", text::OperationFailed, path));
    return written;
}
