#include "engine/audit/audit_trail.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/audit/audit_reader.h"
#include "engine/audit/texts.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/krs_client.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/users.h"

namespace {

constexpr std::size_t RecentRecordCount = 1000;
constexpr int LongestComment = 300;
/// From here on the windows would wait for them.
constexpr int ManyRecords = 1000;
/// Whoever waits for the save thread waits for one write.
constexpr qsizetype LongestWrite = 1 << 20;

/// Per thread, so that what one thread replays for a remote server hides nothing that another does meanwhile.
thread_local int fileLoggingDisabled = 0;

bool UsesCentralServer()
{
    return Settings()->userFile.useKrs;
}

bool IsCommentDemanded(const CProject& project)
{
    return !IsServiceMode() && !project.edit.commentSupplied &&
           Settings()->auditTrailFlags.Has(AuditTrailFlag::CommentAfterProjectChange);
}

/// The window cannot be cancelled, so the result is empty only where there is nobody to ask.
QString AskForComment()
{
    while (const auto answer = ShowInputWindow(
               {.caption = "Enter comment for audit trail", .maxLength = LongestComment, .flags = XSI_NOCANCEL})) {
        if (!answer->isEmpty())
            return *answer;
        ShowMessage("Input must not be empty!");
    }
    return {};
}

void FillInOriginator(AuditTexts& texts)
{
    if (texts.user.isEmpty()) {
        // What happens by itself while the login dialog is open is not the doing of whoever was there last, nor is what
        // a schedule or a client without a login does that of whoever is there now. A service names itself.
        const bool isOwn = !IsLoginRequired() && (IsServiceMode() || !WorkForOthers::IsOn());
        const LoginInfo login = isOwn ? GetLoginInfo() : LoginInfo();
        texts.user = login.name;
        if (texts.userId.isEmpty())
            texts.userId = login.userId;
    } else if (texts.userId.isEmpty()) {
        texts.userId = GetUserId(texts.user);
    }
    if (texts.computer.isEmpty())
        texts.computer = GetLocalHostName();
}

/// An archived file is never overwritten, also when two arrive within a second.
QString UnusedPath(const QString& stem, const QString& extension)
{
    QString path = stem + extension;
    for (int number = 2; FileExists(path); ++number)
        path = Format("%s_%d%s", stem, number, extension);
    return path;
}

} // namespace

void AuditTrailManager::SetFolder(const QString& folder)
{
    EnsureDirectoryExists(folder);
    const std::scoped_lock lock(m_mutex);
    m_folder = folder;
}

QString AuditTrailManager::Folder() const
{
    const std::scoped_lock lock(m_mutex);
    return m_folder;
}

QString AuditTrailManager::PendingTransferFile() const
{
    return JoinPath(Folder(), "#KRSBackup.inf");
}

bool AuditTrailManager::AcceptsProject(const CProject& project) const
{
    const ProjectOrigin origin = project.settings.origin;
    return m_active && origin != ProjectOrigin::BatchFile && origin != ProjectOrigin::ReceivedFile;
}

bool AuditTrailManager::CheckAppend() const
{
    // The save thread holds the file against other writers while it appends.
    constexpr int WaitMilliseconds = 50;
    constexpr int Retries = 10;
    if (OpenFileSharedRetry(JoinPath(Folder(), AuditFileName(GetLocalTimeSeconds())), OpenMode::Append, Share::DenyNone,
                            ErrorMode::Silent, WaitMilliseconds, Retries))
        return true;
    ShowMessage(text::CannotWriteAuditTrail);
    return false;
}

QString AuditedPath(const CProject& project)
{
    QString path = project.files.batchFilePath;
    if (path.isEmpty())
        path = project.remote.serverPath;
    return path.isEmpty() ? project.files.path.Get() : path;
}

void AuditTrailManager::LogAction(AuditAction action, const QString& projectText, const AuditTexts& texts)
{
    Add({.action = action, .project = projectText, .projectGuid = {}, .texts = texts}, {texts.text});
}

void AuditTrailManager::LogProjectAction(AuditAction action, const CProject* project, const AuditTexts& texts)
{
    if (project)
        LogProjectActions(action, *project, {texts.text}, texts);
    else
        LogAction(action, {}, texts);
}

void AuditTrailManager::LogProjectActions(AuditAction action, const CProject& project, const QStringList& lines,
                                          const AuditTexts& texts)
{
    Add({.action = action, .project = AuditedPath(project), .projectGuid = project.settings.guid, .texts = texts},
        lines);
}

void AuditTrailManager::LogProjectChange(AuditAction action, const CProject& project, const QStringList& lines,
                                         QString& comment)
{
    if (m_active && !lines.isEmpty() && comment.isEmpty() && IsCommentDemanded(project))
        comment = AskForComment();
    LogProjectActions(action, project, lines, {.comment = comment});
}

void AuditTrailManager::LogDeviceAction(int deviceIndex, const QString& description, const QString& detail)
{
    const QString text = Format("%s: %s", GetDevice(deviceIndex).name, description);
    LogAction(AuditAction::DeviceSettingChanged, {}, {detail.isEmpty() ? text : text + ' ' + detail});
}

bool AuditTrailManager::ArchiveDeviceFile(int deviceIndex, const QString& path, bool dropExtension,
                                          const QString& comment, AuditAction action)
{
    if (!m_active || path.isEmpty())
        return true;
    const QString folder = Folder();
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    const QString archived = UnusedPath(JoinPath(folder, device.name + "##" + MakeTimestampText()),
                                        dropExtension ? QString() : GetPathExtension(path));
    const bool copied = !folder.isEmpty() && CopyFileRange(path, archived) == FILE_OK;
    if (copied && UsesCentralServer() && !Connected<KRSClient>().SendArchivedFile(archived))
        AppendTextToFile(PendingTransferFile(), FormatStored("1\n%s\n", archived));

    const QString serial = device.serial.isEmpty() ? QString() : Format("(%s)", device.serial);
    const QString outcome = copied ? GetFileNameOfPath(archived) : LoadResourceText(text::OperationFailed);
    LogAction(action, {}, {Format("%s%s: %s --> %s", device.name, serial, path, outcome), comment});
    return copied;
}

void AuditTrailManager::DisableFileLogging()
{
    ++fileLoggingDisabled;
}

void AuditTrailManager::EnableFileLogging()
{
    fileLoggingDisabled = std::max(fileLoggingDisabled - 1, 0);
}

std::vector<AuditRecord> AuditTrailManager::RecentRecords() const
{
    const std::scoped_lock lock(m_mutex);
    return {m_recent.begin(), m_recent.end()};
}

void AuditTrailManager::Add(AuditRecord record, const QStringList& lines)
{
    if (!m_active || lines.isEmpty())
        return;
    record.time = GetLocalTimeSeconds();
    FillInOriginator(record.texts);
    const QString folder = Folder();
    const bool isStored = fileLoggingDisabled == 0 && !folder.isEmpty();
    QByteArrayList stored;
    const auto makeRecords = [&] {
        for (const QString& line : lines) {
            record.texts.text = line;
            Remember(record);
            if (!isStored)
                continue;
            if (stored.isEmpty() || stored.last().size() >= LongestWrite)
                stored += QByteArray();
            stored.last() += EncodeAuditRecord(record);
        }
    };
    if (lines.size() < ManyRecords)
        makeRecords();
    else
        DoLongWork("Saving audit trail...", BusyFlag::NoCancel, [&](const WorkReport&) { makeRecords(); });
    const auto append = [&](const QString& fileName, const QByteArray& records) {
        TheSaveManager().SaveData({.kind = SaveKind::AuditTrail, .path = JoinPath(folder, fileName), .data = records});
    };
    for (const QByteArray& records : stored)
        append(AuditFileName(record.time), records);
    if (!UsesCentralServer())
        return;
    bool isTaken = true;
    for (const QByteArray& records : stored) {
        // Once it has refused some, the rest would overtake them.
        isTaken = isTaken && Connected<KRSClient>().SendAuditRecord(records);
        if (!isTaken)
            append(GetLocalHostName() + "_temp.nat", records);
    }
}

void AuditTrailManager::Remember(const AuditRecord& record)
{
    const std::scoped_lock lock(m_mutex);
    if (m_recent.size() == RecentRecordCount)
        m_recent.pop_front();
    m_recent.push_back(record);
}

AuditTrailManager& TheAuditTrail()
{
    static AuditTrailManager auditTrail;
    return auditTrail;
}
