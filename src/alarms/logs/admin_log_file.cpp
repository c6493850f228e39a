#include "alarms/logs/admin_log_file.h"

#include "alarms/automatic_actions.h"
#include "alarms/texts.h"
#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/strings/characters.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "config/program/settings.h"
#include "config/users/user_file.h"
#include "config/users/users.h"
#include "net/remote/krs_client.h"
#include "platform/process.h"

#include <utility>

namespace {

QString WithComputerName(const QString& message)
{
    return Format("< %s > %s", platform::ComputerName(), message);
}

/// A line feed in the text would hide all later lines from the reader.
QByteArray MakeLine(const QString& message)
{
    const QString seconds = QString::number(static_cast<qint64>(GetLocalTimeSeconds()), 16);
    return FormatBytes("\x02%s,0,0\x03%s\n", seconds, BlankControlChars(message));
}

void WriteAdminLogLine(const QString& message)
{
    QByteArray lines = MakeLine(message);
    if (Settings()->userFile.useKrs) {
        Connected<KRSClient>().SendAdminLogLine(lines);
        return;
    }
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
