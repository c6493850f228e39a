#include "features/batch/database/batch_db_manager.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/identifiers.h"
#include "common/strings/string_helpers.h"
#include "common/time/clock.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/file/file_names.h"
#include "engine/project/queues/command_queue.h"
#include "features/batch/batch_windows.h"
#include "features/batch/texts.h"
#include "platform/file_error.h"
#include "platform/file_system.h"

#include <algorithm>

namespace {

const QByteArray FirstLine = QByteArrayLiteral("#ZELK BATCH DATABASE\r\n");
constexpr int LockPollMilliseconds = 5;

std::mutex currentLock;
std::shared_ptr<BatchDBManager> current;

void SetCurrent(std::shared_ptr<BatchDBManager> manager)
{
    {
        const std::scoped_lock lock(currentLock);
        current.swap(manager);
    }
    Connected<BatchWindows>().RefreshDatabaseWindow();
}

QByteArrayList EntriesOf(const QByteArray& text)
{
    return SplitBatchEntries(text.mid(FirstLine.size()));
}

BatchDatabaseContent ParseDatabase(const QByteArray& text)
{
    BatchDatabaseContent content;
    for (const QByteArray& entry : EntriesOf(text)) {
        if (const std::optional<BatchDirectoryInfo> directory = ParseDirectoryEntry(entry))
            content.directories.push_back(*directory);
        else if (!entry.trimmed().isEmpty())
            content.records.push_back(ParseBatchEntry(entry));
    }
    return content;
}

bool HoldsRecord(const QByteArray& text, const QUuid& guid)
{
    // The plain search spares nearly every filing the reading of all records.
    return text.contains(FormatGuid(guid).toLatin1()) &&
           std::ranges::any_of(ParseDatabase(text).records,
                               [&](const BatchFileInfo& record) { return !record.damaged && record.guid == guid; });
}

bool HasName(const BatchFileInfo& record, const QString& name)
{
    return !record.damaged && record.name.compare(name, Qt::CaseInsensitive) == 0;
}

} // namespace

BatchDBManager::BatchDBManager(QString path, double lockSeconds) : m_path(std::move(path)), m_lockSeconds(lockSeconds)
{
}

bool BatchDBManager::CreateDatabaseFile(const QString& path)
{
    if (IsDriveAway(path))
        return false;
    const BatchDBManager manager(path);
    if (!path.isEmpty() && GetFileSize64(path) == 0 && EnsureDirectoryExists(path, true)) {
        // Another program may be creating it, and filing into it, at this moment.
        if (const File lock = manager.LockDatabase(); lock && GetFileSize64(path) == 0)
            WriteWholeFile(path, FirstLine);
    }
    return manager.IsValid();
}

bool BatchDBManager::IsValid() const
{
    File file = OpenFileShared(m_path, OpenMode::Read);
    return file && file.Read(FirstLine.size()) == FirstLine;
}

std::shared_ptr<const BatchDatabaseContent> BatchDBManager::Content()
{
    const std::scoped_lock lock(m_mutex);
    const auto status = platform::GetFileStatus(ApplyPathSubstitutions(m_path));
    const Stamp stamp = status ? Stamp(status->size, status->modifiedUtcMilliseconds) : Stamp();
    if (!m_content || stamp != m_stamp) {
        // A record that is just being appended looks damaged, but only until the size has changed again.
        m_content = std::make_shared<const BatchDatabaseContent>(ParseDatabase(ReadFileToBuffer(m_path)));
        m_stamp = stamp;
    }
    return m_content;
}

File BatchDBManager::LockDatabase() const
{
    const double end = GetPerformanceSeconds() + m_lockSeconds;
    for (;;) {
        File lock = OpenFileShared(ReplaceFileExtension(m_path, "acc"), OpenMode::OpenOrCreate, Share::DenyAll);
        if (lock || platform::LastFileError() != platform::FileError::SharingViolation ||
            GetPerformanceSeconds() >= end)
            return lock;
        SleepMilliseconds(LockPollMilliseconds);
    }
}

void BatchDBManager::UnlockDatabase(File& lock)
{
    lock.WriteAt(0, FormatBytes("%.3f\r\n", GetLocalTimeSeconds()));
    lock.Close();
}

std::optional<BatchFileInfo> BatchDBManager::FindBatchByName(const QString& name)
{
    const auto content = Content();
    const auto found =
        std::ranges::find_if(content->records, [&](const auto& record) { return HasName(record, name); });
    return found == content->records.end() ? std::nullopt : std::optional(*found);
}

std::vector<BatchFileInfo> BatchDBManager::FindBatches(const QString& pattern)
{
    const auto content = Content();
    std::vector<BatchFileInfo> found;
    std::ranges::copy_if(content->records, std::back_inserter(found), [&](const BatchFileInfo& record) {
        return !record.damaged && WildcardMatch(record.name, pattern);
    });
    return found;
}

bool BatchDBManager::Modify(const std::function<bool(const QByteArray&)>& change)
{
    File lock = LockDatabase();
    if (!lock)
        return false;
    const std::optional<QByteArray> text = ReadWholeFile(m_path);
    const bool changed = text && text->startsWith(FirstLine) && change(*text);
    UnlockDatabase(lock);
    {
        const std::scoped_lock contentLock(m_mutex);
        m_content.reset();
    }
    if (const auto shown = CurrentBatchDatabase(); changed && shown && IsSamePath(shown->Path(), m_path))
        PostCommand({.code = MF_CMD_UPDATE_BATCH_DATABASE_VIEW}, PostMode::UnlessQueued);
    return changed;
}

bool BatchDBManager::AppendEntry(const QByteArray& text, const QByteArray& entry) const
{
    File file = OpenFileShared(m_path, OpenMode::Append);
    if (!file)
        return false;
    // A program that was killed may have left half a line.
    if (file.Write(text.endsWith('\n') ? entry : "\r\n" + entry) && file.Sync())
        return true;
    file.Truncate(text.size());
    return false;
}

bool BatchDBManager::Append(const BatchFileInfo& record)
{
    return Modify([&](const QByteArray& text) {
        return HoldsRecord(text, record.guid) || AppendEntry(text, FormatBatchEntry(record));
    });
}

bool BatchDBManager::AddDirectory(const QString& directory, const QString& description)
{
    const auto isIt = [&](const QByteArray& entry) {
        const std::optional<BatchDirectoryInfo> known = ParseDirectoryEntry(entry);
        return known && known->path.compare(directory, Qt::CaseInsensitive) == 0;
    };
    return directory.isEmpty() || Modify([&](const QByteArray& text) {
               return std::ranges::any_of(EntriesOf(text), isIt) ||
                      AppendEntry(text, FormatDirectoryEntry({directory, description}));
           });
}

bool BatchDBManager::ChangeRecords(const std::function<bool(BatchFileInfo&)>& change)
{
    return Modify([&](const QByteArray& text) {
        // All other entries keep their bytes, so a damaged one is never given a fresh checksum.
        QByteArrayList entries = EntriesOf(text);
        bool found = false;
        for (QByteArray& entry : entries) {
            if (BatchFileInfo record = ParseBatchEntry(entry); !record.damaged && change(record)) {
                entry = FormatBatchEntry(record);
                found = true;
            }
        }
        return found && WriteWholeFile(m_path, FirstLine + entries.join());
    });
}

bool BatchDBManager::RenameBatch(const QString& name, const QString& newName)
{
    bool done = newName.isEmpty();
    return ChangeRecords([&](BatchFileInfo& record) {
        if (done || !HasName(record, name))
            return false;
        record.name = newName;
        return done = true;
    });
}

bool BatchDBManager::SetBatchInfo(const QString& name, const QString& identifier, const QString& value)
{
    return ChangeRecords([&](BatchFileInfo& record) {
        if (!HasName(record, name))
            return false;
        const auto known = std::ranges::find_if(record.identifiers, [&](const BatchFileIDInfo& each) {
            return each.name.compare(identifier, Qt::CaseInsensitive) == 0;
        });
        if (known == record.identifiers.end())
            record.identifiers.push_back({identifier, value});
        else
            known->value = value;
        return true;
    });
}

bool BatchDBManager::Update(const BatchFileInfo& record)
{
    return ChangeRecords([&](BatchFileInfo& stored) {
        if (stored.guid != record.guid)
            return false;
        stored = record;
        return true;
    });
}

std::shared_ptr<BatchDBManager> CurrentBatchDatabase()
{
    const std::scoped_lock lock(currentLock);
    return current;
}

std::shared_ptr<BatchDBManager> GetBatchDBManager(const QString& path)
{
    std::shared_ptr<BatchDBManager> manager = CurrentBatchDatabase();
    if (!path.isEmpty() && !(manager && IsSamePath(manager->Path(), path)))
        manager = std::make_shared<BatchDBManager>(path);
    return manager && manager->IsValid() ? manager : nullptr;
}

bool FileBatchRecord(const QString& databasePath, const BatchFileInfo& record)
{
    BatchDBManager database(databasePath);
    return BatchDBManager::CreateDatabaseFile(databasePath) && database.AddDirectory(record.directory) &&
           database.Append(record);
}

bool OpenBatchDatabase(const QString& path)
{
    auto manager = std::make_shared<BatchDBManager>(path);
    if (!manager->IsValid()) {
        ServiceMessageText(Format("%s\n%s", text::CannotOpenBatchDatabase, path));
        return false;
    }
    SetCurrent(std::move(manager));
    Connected<PluginHooks>().DLLOpenBatchDatabase(path);
    return true;
}

void CloseBatchDatabase()
{
    SetCurrent(nullptr);
}
