#include "features/alarms/logs/admin_log_file.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/hooks/krs_client.h"
#include "engine/project/recording/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "engine/texts.h"
#include "features/alarms/texts.h"
#include "platform/process.h"

#include <utility>

namespace {

constexpr char LineMark = '\x02';
constexpr char TextMark = '\x03';

QString WithComputerName(const QString& message)
{
    return Format("< %s > %s", platform::ComputerName(), message);
}

/// A line feed in the text would hide all later lines from the reader.
QByteArray MakeLine(const QString& message)
{
    const QString seconds = QString::number(static_cast<qint64>(GetLocalTimeSeconds()), 16);
    return LineMark + FormatStored("%s,0,0", seconds) + TextMark + ToStoredText(BlankControlChars(message)) + '\n';
}

void WriteAdminLogLine(const QString& message)
{
    QByteArray lines = MakeLine(message);
    // While the server is away, they stay here.
    if (Settings()->userFile.useKrs && Connected<KRSClient>().SendAdminLogLine(lines))
        return;
    // The new trailer vouches for the whole file, so what was wrong with it has to be put on record now.
    const QString path = GetAdminLogFileName();
    if (!VerifyFileCrc(path, CrcCheck::Full))
        lines.prepend(MakeLine(WithComputerName(LoadResourceText(text::FileWasModified))));
    AppendToCrcFile(path, lines);
}

void SendAdminLogMail(const QString& message, const QString& address)
{
    Connected<AutomaticActions>().AddEmail({.recipients = {address},
                                            .subject = LoadResourceText(text::AdminMailSubject),
                                            .body = Format("%s: %s", FormatDateTime(GetLocalTimeSeconds()), message),
                                            .origin = LoadResourceText(text::AdminMailOrigin)});
}

void Deliver(const QString& message)
{
    const auto users = Users();
    if (users->settings.adminLogToFile)
        WriteAdminLogLine(message);
    if (users->settings.adminLogToEmail)
        SendAdminLogMail(message, users->settings.adminEmailAddress);
}

QByteArray FetchServerLog()
{
    const QString copy = MakeTempFileName();
    const bool fetched = !copy.isEmpty() && Connected<KRSClient>().FetchAdminLog(copy);
    const QByteArray content = ReadFileToBuffer(fetched ? copy : GetAdminLogFileName());
    RemoveFile(copy);
    if (!fetched)
        ServiceMessage(text::OperationFailed);
    return content;
}

/// `line` is without its first mark.
AdminLogInfo ParseLine(QByteArrayView line)
{
    std::uint32_t seconds = 0;
    NumberScanner(line).ReadHex(seconds);
    if (line.endsWith('\r'))
        line.chop(1);
    const qsizetype mark = line.indexOf(TextMark);
    return {static_cast<TimeValue>(seconds), mark == 0 ? QString() : FromStoredText(line.sliced(mark + 1))};
}

/// Nothing for an altered one.
std::optional<std::vector<AdminLogInfo>> ParseLog(const QByteArray& content)
{
    if (!VerifyBufferCrc(content, CrcCheck::Full) && !IsMasterControlOn())
        return std::nullopt;
    std::vector<AdminLogInfo> entries;
    for (const QByteArray& line : content.split('\n')) {
        if (!line.startsWith(LineMark))
            break;
        entries.push_back(ParseLine(QByteArrayView(line).sliced(1)));
    }
    return entries;
}

} // namespace

QString GetAdminLogFileName()
{
    const QString folder = UserFileFolder();
    return folder.isEmpty() ? QString() : JoinPath(folder, "#admin.log");
}

void AdminLogFile::AddAdminLogMessage(const QString& message)
{
    std::scoped_lock lock(m_mutex);
    if (m_ready)
        Deliver(WithComputerName(message));
    else
        m_pending.append(WithComputerName(message));
}

void AdminLogFile::FlushPendingAdminMessages()
{
    std::scoped_lock lock(m_mutex);
    m_ready = !GetAdminLogFileName().isEmpty();
    if (!m_ready)
        return;
    for (const QString& message : std::exchange(m_pending, {}))
        Deliver(message);
}

std::vector<AdminLogInfo> ReadAdminLog()
{
    const QByteArray content = Settings()->userFile.useKrs ? FetchServerLog() : ReadFileToBuffer(GetAdminLogFileName());
    std::optional<std::vector<AdminLogInfo>> entries;
    DoFileWork(content.size(), text::ScanningData, BusyFlag::NoCancel,
               [&](const WorkReport&) { entries = ParseLog(content); });
    if (!entries)
        ServiceMessage(text::FileWasModified);
    return entries.value_or(std::vector<AdminLogInfo>());
}

bool RemoveAdminLog()
{
    const bool atServer = Settings()->userFile.useKrs;
    const bool removed = atServer ? Connected<KRSClient>().RemoveAdminLog()
                                  : RemoveFile(GetAdminLogFileName(), ErrorMode::Show) == FILE_OK;
    if (removed)
        TheAuditTrail().LogAction(AuditAction::SettingsModified, {}, {"(Admin) Administrator logfile removed"});
    else if (atServer)
        ServiceMessage(text::OperationFailed);
    return removed;
}
