#include "engine/project/events/event_log.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/numbers/crc16.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/recording/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/users.h"
#include "engine/texts.h"
#include "platform/file.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr char EntryMark = '\x01';
constexpr char UncheckedEntryMark = '#';
/// An entry further from the present than this was imported, and does not belong to the next exported scan.
constexpr double ExportWindowSeconds = 10;

QString ServerName(const CProject& project)
{
    const int connection = project.remote.serverConnection;
    const bool configured = connection >= 0 && connection < RemoteServerCount;
    return configured ? Settings()->remote.connections[connection].computer : QString();
}

bool SendToServer(const CProject& project, const QString& text)
{
    if (!Connected<RemoteClient>().ZClientLogEvent(project.remote.serverConnection, project.settings.serverGuid, text))
        return false;
    if (project.remote.serverConnection == LocalServiceConnection) // whose trail this is
        TheAuditTrail().LogProjectAction(AuditAction::UserEvent, &project, {text});
    else
        TheAuditTrail().LogAction(AuditAction::UserEvent,
                                  Format("%s (%s)", GetFileBaseName(project.files.path), ServerName(project)), {text});
    return true;
}

void OfferToExport(CProject& project, const EventLogInfo& entry)
{
    const AutomationSettings& automation = project.settings.automation;
    if (!automation.flags.Has(AUTOMATION_EXPORT_EACH_SCAN) || !automation.autoExport.exportEvents ||
        std::abs(entry.time - GetLocalTimeSeconds()) > ExportWindowSeconds)
        return;
    std::scoped_lock lock(project.events.exportTextLock);
    project.events.pendingExportText = entry.text;
}

bool StoreEntry(const CProject& project, const EventLogInfo& entry)
{
    const QString path = GetEventLogFileName(project);
    if (project.settings.origin != ProjectOrigin::BatchFile)
        return ExtendCrcFile(path, FormatEventLogLine(entry));

    QByteArray text;
    for (const EventLogInfo& earlier : project.events.log)
        text += FormatEventLogLine(earlier);
    return WriteFileWithCrc(path, text + FormatEventLogLine(entry), true);
}

/// With its line end, which the CRC covers.
QByteArrayView TakeWholeLine(QByteArrayView& text)
{
    const qsizetype end = text.indexOf('\n');
    const QByteArrayView line = end < 0 ? text : text.first(end + 1);
    text = text.sliced(line.size());
    return line;
}

EventLogInfo ParseEntry(QByteArrayView line)
{
    EventLogInfo entry;
    NumberScanner scanner(line.sliced(1));
    if (!scanner.Read(entry.time) || !scanner.Skip(':'))
        return entry;
    const QStringList fields = FromStoredText(scanner.Rest()).remove(u'\r').remove(u'\n').split(u'\t');
    entry.text = fields.value(0);
    entry.userName = fields.value(1);
    entry.userId = fields.value(2);
    return entry;
}

/// False when an entry was left out because it was altered.
bool ParseEntries(QByteArrayView text, TimeValue from, TimeValue to, std::vector<EventLogInfo>& entries)
{
    bool intact = true;
    while (!text.isEmpty() && !IsCrcMarker(text)) {
        const QByteArrayView line = TakeWholeLine(text);
        if (!line.startsWith(EntryMark) && !line.startsWith(UncheckedEntryMark))
            continue;
        std::uint16_t crc = 0;
        // An entry that a power cut has torn has no check line, and must not take the next entry for it.
        const QByteArrayView check = text.startsWith(EntryMark) ? QByteArrayView() : TakeWholeLine(text);
        const bool matches = NumberScanner(check).ReadHex(crc) && crc == ComputeCrc16(line);
        if (line.startsWith(EntryMark) && !matches) {
            intact = false;
            continue;
        }
        EventLogInfo entry = ParseEntry(line);
        if ((from == 0 || entry.time >= from) && (to == 0 || entry.time <= to))
            entries.push_back(std::move(entry));
    }
    std::stable_sort(entries.begin(), entries.end(),
                     [](const EventLogInfo& one, const EventLogInfo& other) { return one.time < other.time; });
    return intact;
}

struct LogContent {
    std::vector<EventLogInfo> entries;
    bool modified = false;
};

LogContent ReadLogFile(CProject& project, TimeValue from, TimeValue to)
{
    LogContent content;
    std::unique_lock lock(project.events.lock);
    const QByteArray text = ReadFileToBuffer(GetEventLogFileName(project));
    lock.unlock();
    if (text.isEmpty())
        return content;
    const bool sealed = VerifyBufferCrc(text, CrcCheck::Full) || IsMasterControlOn();
    const bool intact = ParseEntries(text, from, to, content.entries);
    content.modified = !sealed || !intact;
    return content;
}

void ReportModifiedLog(const CProject& project)
{
    ServiceMessageText(Format("%s: %s", text::FileWasModified, GetEventLogFileName(project)));
}

/// The file may hold years, so it is read again only when its entries are not known.
void TakeIntoList(CProject& project, const EventLogInfo& entry, bool fileWasEmpty)
{
    std::vector<EventLogInfo>& log = project.events.log;
    if (project.settings.origin == ProjectOrigin::BatchFile || log.empty() != fileWasEmpty) {
        ReadEventLog(project, true);
        return;
    }
    std::vector<EventLogInfo> stored;
    ParseEntries(FormatEventLogLine(entry), 0, 0, stored);
    for (EventLogInfo& each : stored)
        log.insert(std::ranges::upper_bound(log, each.time, {}, &EventLogInfo::time), std::move(each));
}

} // namespace

bool AddEventLogEntry(CProject& project, const QString& text, TimeValue time, const EventLogOptions& options)
{
    if (text.isEmpty())
        return false;
    if (project.IsRemoteView())
        return SendToServer(project, text.left(MaxEventTextLength));

    const EventLogInfo entry{.time = time != 0 ? time : GetLocalTimeSeconds(),
                             .text = text.left(MaxEventTextLength),
                             .userName = options.userName ? *options.userName : GetCurrentUserName(),
                             .userId = options.userId ? *options.userId : GetUserId()};
    OfferToExport(project, entry);
    Connected<PluginHooks>().AddEvent(project, entry.text, entry.time, entry.userName, entry.userId);

    std::unique_lock lock(project.events.lock);
    const bool fileWasEmpty = GetFileSize64(GetEventLogFileName(project)) == 0;
    bool stored = Guarded("CProject::AddEventLogEntry", [&] { return StoreEntry(project, entry); });
    if (stored)
        TakeIntoList(project, entry, fileWasEmpty);
    lock.unlock();
    if (stored && project.settings.origin == ProjectOrigin::BatchFile)
        stored = Connected<BatchFiles>().ReplaceEventLogMember(GetEventLogFileName(project), project);

    if (stored && options.notify) {
        project.run.jobs.Set(ProjectJob::EventLogChanged);
        Connected<RemoteServer>().ZServNotifyProjectClients(project, ZCLIENT_MSG_EVENT_LOG);
    }
    return stored;
}

bool AddUserEvent(CProject& project, QString text, TimeValue time)
{
    RemoveControlChars(text);
    if (!AddEventLogEntry(project, text, time))
        return false;
    if (!project.IsRemoteView()) // has been told
        TheAuditTrail().LogProjectAction(AuditAction::UserEvent, &project, {text});
    return true;
}

QByteArray FormatEventLogLine(const EventLogInfo& entry)
{
    if (entry.text.isEmpty())
        return {};
    const QByteArray line =
        EntryMark + FormatStored("%lf:%s\t%s\t%s\r\n", entry.time != 0 ? entry.time : GetLocalTimeSeconds(),
                                 BlankControlChars(entry.text), BlankControlChars(entry.userName),
                                 BlankControlChars(entry.userId));
    return line + FormatBytes("%04x,0,0,0\r\n", ComputeCrc16(line));
}

bool WriteEventLogLine(platform::File& file, const EventLogInfo& entry)
{
    return file.Write(FormatEventLogLine(entry));
}

int ReadEventLog(CProject& project, bool quiet, TimeValue from, TimeValue to, std::vector<EventLogInfo>* list)
{
    std::unique_lock lock(project.events.lock);
    LogContent content = ReadLogFile(project, from, to);
    std::vector<EventLogInfo>& entries = list ? *list : project.events.log;
    entries = std::move(content.entries);
    const int count = static_cast<int>(entries.size());
    lock.unlock();
    if (!quiet && content.modified)
        ReportModifiedLog(project);
    return count;
}

int AwaitEventLog(CProject& project, bool quiet, TimeValue from, TimeValue to, std::vector<EventLogInfo>* list)
{
    constexpr int EffortOfParsing = 10; // against that of copying as many bytes
    const std::int64_t size = GetFileSize64(GetEventLogFileName(project));
    LogContent content;
    DoFileWork(size * EffortOfParsing, text::ScanningData, BusyFlag::NoCancel,
               [&](const WorkReport&) { content = ReadLogFile(project, from, to); });
    const int count = static_cast<int>(content.entries.size());
    std::unique_lock lock(project.events.lock);
    // Another thread may have added an entry.
    const bool outdated = !list && GetFileSize64(GetEventLogFileName(project)) != size;
    if (!outdated)
        (list ? *list : project.events.log) = std::move(content.entries);
    lock.unlock();
    if (outdated)
        return ReadEventLog(project, quiet, from, to);
    if (!quiet && content.modified)
        ReportModifiedLog(project);
    return count;
}
