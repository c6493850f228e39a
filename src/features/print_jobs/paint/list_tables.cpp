#include "features/print_jobs/paint/list_tables.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/prompts.h"
#include "common/time/time_text.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/audit/audit_reader.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/krs_client.h"
#include "engine/hooks/report_print_settings.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/logged_channels.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/event_state.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/users.h"
#include "features/printing/texts.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <map>

namespace {

constexpr std::chrono::milliseconds WindowSlice{20};
/// Upright paper has no room for a longer one beside the other columns, so it gets a row of its own.
constexpr int LongestCommentBeside = 40;

/// A column whose width follows from its texts.
struct ListColumn {
    QString header;
    int leastWidth = 0; ///< 0: that of the header
    int padding = 0;
    bool shown = true;
    int mostWidth = INT_MAX;
};

ListColumn Fixed(const QString& header, int width)
{
    return {header, width, 0, true, width};
}

GridInfo MakeTable(const QString& title, const std::vector<ListColumn>& columns, const QList<QStringList>& rows,
                   const WorkPause& pause = {})
{
    GridInfo table{title};
    for (qsizetype index = 0; index < std::ssize(columns); ++index) {
        const ListColumn& column = columns[index];
        if (!column.shown)
            continue;
        GridColumnInfo filled{column.header};
        qsizetype width = column.leastWidth > 0 ? column.leastWidth : column.header.size();
        for (const QStringList& row : rows) {
            if (pause && !pause())
                break;
            filled.cells.append(row.value(index));
            width = std::max(width, filled.cells.back().size());
        }
        filled.width = static_cast<int>(std::min<qsizetype>(width, column.mostWidth)) + column.padding;
        table.columns.push_back(std::move(filled));
    }
    return table;
}

QString RangeTitle(const PromptText& name, TimeRange range)
{
    return Format("%s (%s - %s)", QString(name), FormatDateTime(range.first), FormatDateTime(range.last));
}

struct ChannelTexts {
    QString inputName;
    QString tag;
    QString comment;
};

/// By number. They stay when a pause lets a new configuration in, whose numbers may mean other channels.
using ChannelTextMap = std::map<int, ChannelTexts>;

ChannelTextMap CopyChannelTexts(const CProject& project)
{
    ChannelTextMap texts;
    for (const Channel& channel : project.channels)
        texts[channel.number] = {channel.settings.inputName, channel.settings.tag, channel.settings.comment};
    return texts;
}

/// Number and name, tag, comment.
QStringList ChannelCells(int number, const QString& name, const ChannelTexts& texts)
{
    return {Format("%03d:%s", number, name), texts.tag, texts.comment};
}

std::vector<ListColumn> ChannelColumns(const AlarmPrintOptions& options)
{
    return {{"Channel", 11},
            {"Tag", 0, 1, options.items.Has(AlarmPrintItem::Tag)},
            {"Comment", 0, 1, options.items.Has(AlarmPrintItem::Comment)}};
}

bool IsListed(const AlarmPrintOptions& options, int channel)
{
    return !options.selectedChannels || std::ranges::find(options.channels, channel) != options.channels.end();
}

/// With a pause on another thread, so that this one is free for the windows.
AlarmFileCondition ReadAlarms(const QString& file, AlarmHistory& alarms, TimeRange range, const WorkPause& pause)
{
    const auto read = [&] { return ReadAlarmFile(file, alarms, range.first, range.last, true); };
    if (!pause)
        return read();
    std::future<AlarmFileCondition> reading = std::async(std::launch::async, read);
    while (reading.wait_for(WindowSlice) != std::future_status::ready && pause()) {
    }
    return reading.get();
}

GridInfo AlarmCounts(const ChannelTextMap& channels, LoggedChannels& logged, const AlarmHistory& alarms,
                     const AlarmPrintOptions& options)
{
    std::map<int, int> counts;
    for (const AlarmHistoryListInfo& alarm : alarms)
        ++counts[logged.NumberNow(alarm)];
    QList<QStringList> rows;
    for (const auto& [number, texts] : channels) {
        if (IsListed(options, number))
            rows.append(ChannelCells(number, texts.inputName, texts) << QString::number(counts[number]));
    }
    std::vector<ListColumn> columns = ChannelColumns(options);
    columns.push_back(Fixed("Alarms", 6));
    return MakeTable({}, columns, rows);
}

GridInfo AlarmDetails(const ChannelTextMap& channels, LoggedChannels& logged, const AlarmHistory& alarms,
                      TimeValue start, const AlarmPrintOptions& options, const WorkPause& pause)
{
    const double skipSeconds = Startup()->printSkipSeconds;
    QList<QStringList> rows;
    for (const AlarmHistoryListInfo& alarm : alarms) {
        if (pause && !pause())
            break;
        const bool longActive = skipSeconds != 0 && alarm.endTime == 0 && start - alarm.startTime > skipSeconds;
        const int number = logged.NumberNow(alarm);
        if (longActive || !IsListed(options, number))
            continue;
        const auto channel = channels.find(number);
        const ChannelTexts texts = channel != channels.end() ? channel->second : ChannelTexts();
        const bool isBeside = alarm.comment.size() <= LongestCommentBeside;
        const QString end = alarm.endTime != 0 ? " - " + FormatDateTime(alarm.endTime) : QString();
        rows.append(QStringList(FormatDateTime(alarm.startTime) + end)
                    << ChannelCells(alarm.channel, alarm.channelName, texts) << alarm.alarmName << alarm.message
                    << (alarm.ackTime != 0 ? FormatDateTime(alarm.ackTime) : QString()) << alarm.ackUser
                    << alarm.ackUserId << (isBeside ? alarm.comment : QString()));
        if (!isBeside)
            rows.append({GridUnclippedMark + QString(8, u' ') + alarm.comment});
    }
    const bool withUsers = Users()->IsActive();
    std::vector<ListColumn> columns = ChannelColumns(options);
    columns.insert(columns.begin(), Fixed("Time", 35));
    columns.insert(columns.end(), {Fixed("Type", 4),
                                   {"Message", 0, 1},
                                   Fixed("Acknowledge", 18),
                                   {"User", 8, 0, withUsers},
                                   {"ID", 5, 0, withUsers},
                                   Fixed("Text", 80)});
    return MakeTable({}, columns, rows, pause);
}

/// Batches and imported files bring their own records.
GridInfo OwnAuditLines(const CProject& project)
{
    const QStringList& lines = project.settings.description.additionalInfo;
    auto line = std::ranges::find_if(lines, [](const QString& text) { return text.contains("Audit trail:"); });
    QList<QStringList> rows;
    while (line != lines.end() && ++line != lines.end() && !line->isEmpty())
        rows.append(line->split(u'\t'));
    return MakeTable({}, {{"Time", 18}, {"User"}, {"Action"}, {"Comment"}}, rows);
}

GridInfo ReadEvents(CProject& project, TimeRange range, ListEnd end)
{
    std::vector<EventLogInfo> events;
    ReadEventLog(project, true, range.first, end == ListEnd::Newest ? 0 : range.last, &events);
    QList<QStringList> rows;
    bool withUser = false;
    bool withId = false;
    for (const EventLogInfo& event : events) {
        rows.append({FormatDateTime(event.time), event.text, event.userName, event.userId});
        range.last = std::max(range.last, event.time);
        withUser |= !event.userName.isEmpty();
        withId |= !event.userId.isEmpty();
    }
    return MakeTable(RangeTitle(text::EventsFrame, range),
                     {Fixed("Time", 20), {"Event", 20}, {"User", 10, 0, withUser}, {"User-ID", 10, 0, withId}}, rows);
}

QStringList BreakText(QString text)
{
    constexpr int LongestLine = 90;
    QStringList lines;
    while (text.size() > LongestLine) {
        const qsizetype blank = text.lastIndexOf(u' ', LongestLine);
        const qsizetype end = text.first(std::max<qsizetype>(blank, 0)).trimmed().isEmpty() ? LongestLine : blank;
        lines.append(text.first(end));
        text = text.sliced(end).trimmed();
    }
    return lines << text;
}

/// What was done, and the user's comment. They run on over the empty cells beside them, and share a line if both fit.
void AddAuditDetails(GridInfo& table, const QString& details, const QString& comment)
{
    const QString mark(GridUnclippedMark);
    const bool shareLine = details.size() < table.columns[1].width;
    if (shareLine)
        return table.AddRow({{}, details, mark + comment});
    const QString indent = details.first(details.size() - QStringView(details).trimmed().size());
    for (const QString& line : BreakText(details.trimmed()))
        table.AddRow({{}, mark + indent + line});
    if (!comment.isEmpty())
        table.AddRow({{}, {}, mark + comment});
}

/// Nothing when the files cannot be read.
std::optional<GridInfo> ReadAuditRecords(const AuditQuery& query, bool withComputer)
{
    const auto records = ReadAuditTrail(query);
    if (!records)
        return std::nullopt;
    AuditTable audit = MakeAuditTable(*records, withComputer);
    // The blank line below a record without details must not take a page of its own.
    if (!audit.rows.empty() && audit.rows.back().join(QString()).trimmed().isEmpty())
        audit.rows.pop_back();
    GridInfo table{RangeTitle(text::AuditTrailFrame, {query.from, query.to})};
    for (const int width : audit.columnWidths)
        table.columns.push_back({{}, width});
    for (const QStringList& row : audit.rows) {
        if (row.front().isEmpty())
            AddAuditDetails(table, row.at(1), row.at(2));
        else
            table.AddRow(row);
    }
    return table;
}

/// The lines that follow the first one with the tag.
QStringList LinesAfter(const QStringList& lines, const QString& tag)
{
    const auto found =
        std::ranges::find_if(lines, [&](const QString& line) { return line.contains(tag, Qt::CaseInsensitive); });
    return found == lines.end() ? QStringList() : QStringList(found + 1, lines.end());
}

} // namespace

GridInfo MakeAlarmTable(const CProject& project, TimeRange range, const AlarmPrintOptions& options,
                        const WorkPause& pause, ListEnd end)
{
    const ChannelTextMap channels = CopyChannelTexts(project);
    LoggedChannels logged(project);
    AlarmHistory alarms;
    const QString file = GetAlarmFileName(project);
    const AlarmFileCondition condition =
        ReadAlarms(file, alarms, {range.first, end == ListEnd::Newest ? 0 : range.last}, pause);
    if (condition.failed || condition.modified)
        WriteLogLine(Format("Printing the alarm list: %s is damaged or was modified", file));
    GridInfo table = options.reportType == AlarmReportType::Statistics
                         ? AlarmCounts(channels, logged, alarms, options)
                         : AlarmDetails(channels, logged, alarms, range.first, options, pause);
    for (const AlarmHistoryListInfo& alarm : alarms)
        range.last = std::max(range.last, alarm.startTime);
    table.title = RangeTitle(text::GridAlarms, range);
    return table;
}

GridInfo MakeEventTable(CProject& project, TimeRange range, ListEnd end)
{
    GridInfo table;
    DoLongWork("Printing...", BusyFlag::NoCancel, [&](const WorkReport&) { table = ReadEvents(project, range, end); });
    return table;
}

GridInfo MakeMessageTable(TimeRange range)
{
    QList<QStringList> rows;
    for (const DAMessage& message : TheMessageLog().Messages()) {
        if (message.time < range.first || message.time > range.last)
            continue;
        const MessageTexts texts = FormatMessage(message);
        rows.append({texts.time, texts.kind, texts.text});
    }
    return MakeTable(RangeTitle("Messages", range),
                     {Fixed("Time", 20), Fixed("Message", 20), Fixed("Additional information", 60)}, rows);
}

std::optional<GridInfo> MakeAuditTrailTable(TimeRange range, const CProject* project)
{
    const ProjectOrigin origin = project ? project->settings.origin : ProjectOrigin::Local;
    if (origin == ProjectOrigin::BatchFile || origin == ProjectOrigin::FileImport)
        return OwnAuditLines(*project);

    const UserFileSettings users = Settings()->userFile;
    AuditQuery query{TheAuditTrail().Folder(), range.first, range.last, project ? AuditedPath(*project) : QString()};
    if (users.useKrs)
        query.extension = "pnat";
    const bool atHand = !users.useKrs || Connected<KRSClient>().FetchAuditFiles(query.folder, range.first, range.last);
    std::optional<GridInfo> table;
    if (atHand)
        DoLongWork("Printing...", BusyFlag::NoCancel,
                   [&](const WorkReport&) { table = ReadAuditRecords(query, users.useSharedFolder || users.useKrs); });
    if (!table)
        WriteLogLine(Format("Printing the audit trail: %s cannot be read",
                            atHand ? query.folder : QString("the central server's audit trail")));
    return table;
}

GridInfo MakeReportTable(const ReportPrintSettings& report)
{
    GridInfo table{.title = report.title, .bars = report.barCells};
    for (const QString& header : report.headers) {
        const int width = report.columnWidths.value(std::ssize(table.columns), static_cast<int>(header.size()));
        table.columns.push_back({header, width});
    }
    for (const QString& row : report.rows)
        table.AddRow(row.split(u'\t'));
    return table;
}

TaggedTable ParseTaggedTable(const QString& text)
{
    QStringList lines = QString(text).remove(u'\r').split(u'\n');
    if (lines.back().isEmpty())
        lines.removeLast();
    const auto valueOf = [&](const char* tag) { return LinesAfter(lines, tag).value(0); };
    TaggedTable tagged{valueOf("@LAYOUT:"), {valueOf("@TITLE:")}};
    for (const QString& specification : valueOf("@LINE:").split(u'\t')) {
        if (Rect line; ScanNumbers(specification.toLatin1(), line.left, line.top, line.right, line.bottom) == 4)
            tagged.table.lines.push_back(line);
    }
    for (const QString& specification : valueOf("@HEADER:").split(u'\t', Qt::SkipEmptyParts)) {
        const QStringList parts = specification.split(u';');
        GridColumnInfo column{parts.front()};
        ScanNumbers(parts.value(1).toLatin1(), column.width);
        ScanNumbers(parts.value(2).toLatin1(), column.decimalPosition);
        tagged.table.columns.push_back(column);
    }
    for (const QString& row : LinesAfter(lines, "@DATA:"))
        tagged.table.AddRow(row.split(u'\t'));
    return tagged;
}
