#include "features/remote/central/krs_pending_data.h"

#include "common/files/file_content.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/saving/save_manager.h"
#include "platform/file_system.h"
#include "platform/lock_file.h"

#include <mutex>

namespace {

// Others append to these files at any time, so each is renamed before it is read. One that still has this ending is
// left from a failure and goes first.
constexpr char TakenEnding[] = ".sending";
constexpr char SpoolPattern[] = "*_temp.nat";

void SendTakenSpoolFiles(const QString& folder, const KrsSenders& send)
{
    for (const FoundFile& file : ListFiles(folder, QString(SpoolPattern) + TakenEnding, false)) {
        const std::optional<QByteArray> text = ReadWholeFile(file.path);
        if (text && (text->isEmpty() || send.auditText(*text)))
            RemoveFile(file.path);
    }
}

void SendSpoolFiles(const QString& folder, const KrsSenders& send)
{
    SendTakenSpoolFiles(folder, send);
    const std::vector<FoundFile> files = ListFiles(folder, SpoolPattern, false);
    for (const FoundFile& file : files) {
        const SaveHold betweenWrites(file.path);
        RenameFile(file.path, file.path + TakenEnding);
    }
    if (!files.empty())
        SendTakenSpoolFiles(folder, send);
}

// What is gone has been sent before, so these two count it as done.

bool SendPendingBatch(const QString& name, const QString& path, const KrsSenders& send)
{
    const QStringList files = path.isEmpty() ? QStringList() : ListFollowUpFiles(path, true);
    if (files.isEmpty())
        return true;
    if (!send.batch(name, files))
        return false;
    for (const QString& file : files)
        RemoveFile(file);
    // Only when it is empty now.
    platform::DeleteFolder(ApplyPathSubstitutions(GetFileDirectory(path)));
    return true;
}

bool SendPendingFile(const QString& path, const KrsSenders& send)
{
    if (path.isEmpty() || !FileExists(path))
        return true;
    if (!send.file(path))
        return false;
    RemoveFile(path);
    return true;
}

/// Gives the records that have failed.
QByteArray SendRecords(const QByteArray& records, const KrsSenders& send)
{
    QByteArray failed;
    for (TextCursor lines(records); !lines.AtEnd();) {
        const QByteArray kind = lines.TakeLine();
        if (kind == "0") {
            const QString name = lines.TakeText(), path = lines.TakeText();
            if (!SendPendingBatch(name, path, send))
                failed += FormatStored("0\n%s\n%s\n", name, path);
        } else if (kind == "1") {
            if (const QString path = lines.TakeText(); !SendPendingFile(path, send))
                failed += FormatStored("1\n%s\n", path);
        }
    }
    return failed;
}

void SendPendingTransfers(const QString& list, const KrsSenders& send)
{
    const QString taken = list + TakenEnding;
    if (!FileExists(taken) && (!FileExists(list) || RenameFile(list, taken) != FILE_OK))
        return;
    const std::optional<QByteArray> records = ReadWholeFile(taken);
    if (!records)
        return;
    const QByteArray failed = SendRecords(*records, send);
    if (failed.isEmpty() || AppendTextToFile(list, failed))
        RemoveFile(taken);
}

} // namespace

void SendPendingData(const KrsSenders& send)
{
    const QString folder = TheAuditTrail().Folder();
    if (folder.isEmpty())
        return;
    // A service and its desktop share the folder, and each would send what the other has taken.
    platform::LockFile turn;
    if (!turn.TryLock(JoinPath(GetProgramFolders().work, "#krssending.lock")) &&
        platform::LastFileError() == platform::FileError::SharingViolation)
        return;
    SendSpoolFiles(folder, send);
    SendPendingTransfers(TheAuditTrail().PendingTransferFile(), send);
}
