#pragma once

#include "features/batch/database/batch_file_info.h"
#include "platform/file.h"

#include <QStringList>

#include <functional>
#include <memory>
#include <mutex>

struct BatchDatabaseContent {
    std::vector<BatchDirectoryInfo> directories;
    std::vector<BatchFileInfo> records; ///< in the order of filing, the damaged ones among them
};

/// A batch database, the ".bdb" file. Several programs may use one: each change is made on the file as it then is,
/// under the lock of the ".acc" file, and is on the disk when the call returns. Any thread.
class BatchDBManager {
public:
    static constexpr double DefaultLockSeconds = 10;

    explicit BatchDBManager(QString path, double lockSeconds = DefaultLockSeconds);

    /// Unless it exists. True when the path names a batch database afterwards.
    static bool CreateDatabaseFile(const QString& path);

    const QString& Path() const { return m_path; }
    bool IsValid() const;
    /// Read again only when the file has changed; until then the same object is returned.
    std::shared_ptr<const BatchDatabaseContent> Content();

    /// The lock holds while the file is open. It is not open when the lock could not be had in time.
    platform::File LockDatabase() const;
    /// Notes the time of the access and gives the lock up.
    static void UnlockDatabase(platform::File& lock);

    // These pass over damaged records.
    /// Case does not count.
    std::optional<BatchFileInfo> FindBatchByName(const QString& name);
    /// Those whose name matches the pattern, in which '?' and '*' are wildcards and case counts.
    std::vector<BatchFileInfo> FindBatches(const QString& pattern);

    // Each is false when the database could not be locked or written, and then changes nothing.
    /// A record that is there already is not entered again.
    bool Append(const BatchFileInfo& record);
    /// True too when it was there.
    bool AddDirectory(const QString& directory, const QString& text = {});
    // These are also false when no record was found.
    bool RenameBatch(const QString& name, const QString& newName);
    /// In all batches of that name; one that lacks the identifier gets it.
    bool SetBatchInfo(const QString& name, const QString& identifier, const QString& value);
    /// Replaces the record of the same GUID.
    bool Update(const BatchFileInfo& record);

private:
    using Stamp = std::pair<std::int64_t, std::int64_t>;

    /// Gives `change` the file's text under the lock.
    bool Modify(const std::function<bool(const QByteArray& text)>& change);
    bool AppendEntry(const QByteArray& text, const QByteArray& entry) const;
    bool ChangeRecords(const std::function<bool(BatchFileInfo&)>& change);

    const QString m_path;
    const double m_lockSeconds;
    std::mutex m_mutex;
    std::shared_ptr<const BatchDatabaseContent> m_content;
    Stamp m_stamp;
};

/// The database that the database window shows; null while none is open. Any thread.
std::shared_ptr<BatchDBManager> CurrentBatchDatabase();
/// The current one for its path and for an empty one, else a manager for the caller alone. Null when the file is no
/// batch database. Any thread.
std::shared_ptr<BatchDBManager> GetBatchDBManager(const QString& path);
/// Creates the database when it is missing, and enters the record with its directory. Any thread.
bool FileBatchRecord(const QString& databasePath, const BatchFileInfo& record);

/// Makes it the current one; a failure is reported and leaves that as it was. GUI thread.
bool OpenBatchDatabase(const QString& path);
void CloseBatchDatabase();
