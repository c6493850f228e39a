#include "features/remote/central/krs_inbox.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/project/queues/command_queue.h"
#include "features/remote/wire/peer_path.h"

namespace {

/// Of the mark that the server adds to the files of a backup, from its "##" on.
constexpr int BackupMarkLength = 21;
constexpr double LongestWaitSeconds = 30 * SecondsPerMinute;

QString WithoutBackupMark(QString name)
{
    const qsizetype mark = name.indexOf("##");
    return mark < 0 ? name : name.remove(mark, BackupMarkLength);
}

/// A backup's folder is named "project##time".
QString ProjectOfBackup(const QString& folder)
{
    const QString name = GetFileNameOfPath(WithoutTrailingSeparator(folder));
    const qsizetype mark = name.lastIndexOf(u'#');
    return JoinPath(folder, (mark > 0 ? name.first(mark - 1) : name) + ".pro");
}

} // namespace

void KRSInbox::Expect(KrsMessage::Kind kind, const QString& folder)
{
    const std::scoped_lock lock(m_lock);
    m_expected = kind;
    m_folder = folder;
    m_lastActivity = GetPerformanceSeconds();
}

void KRSInbox::ExpectNothing()
{
    const std::scoped_lock lock(m_lock);
    m_expected.reset();
}

void KRSInbox::Receive(const KrsMessage& message)
{
    const bool ofBackup = message.kind == KrsMessage::Kind::BackupFile;
    const std::optional<QString> folder = Admit(message);
    const std::optional<QString> path =
        folder ? PeerPathBelow(*folder, ofBackup ? WithoutBackupMark(message.name) : message.name) : std::nullopt;
    if (!path)
        WriteLogLine(Format("KRS: refused the file %s", message.name.simplified()));
    else if (!EnsureDirectoryExists(*folder) || !WriteWholeFile(*path, message.content))
        WriteLogLine(Format("KRS: cannot write %s", *path));
    else if (ofBackup && message.opensProject)
        PostCommand({.code = MF_CMD_OPEN_RECEIVED_PROJECT, .text1 = ProjectOfBackup(*folder)});
}

std::optional<QString> KRSInbox::Admit(const KrsMessage& message)
{
    const std::scoped_lock lock(m_lock);
    const double now = GetPerformanceSeconds();
    if (m_expected != message.kind || now - m_lastActivity > LongestWaitSeconds)
        return std::nullopt;
    m_lastActivity = now;
    if (message.kind == KrsMessage::Kind::ArchivedFile || message.opensProject)
        m_expected.reset();
    return m_folder;
}
