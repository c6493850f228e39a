#pragma once

#include "engine/project/saving/file_syncer.h"
#include "engine/project/saving/save_queue.h"

#include <functional>
#include <map>
#include <mutex>

enum class WriteResult {
    Written,
    Failed,
    Silent, ///< The drive has not answered.
    DiskFull
};

/// Of data files after the last write to them. Any thread.
class WrittenLengths {
public:
    /// 0 if there was none.
    std::int64_t Of(const QString& dataFile) const;
    void Note(const QString& dataFile, std::int64_t length);
    /// After another change of the file.
    void Renew(const QString& dataFile);

private:
    mutable std::mutex m_lock;
    std::map<QString, std::int64_t> m_lengths;
};

/// Writes single requests, each whole or not at all, and keeps index files true to their data files. Under the save
/// manager's lock.
class RequestWriter {
public:
    /// The syncer is for what it appends.
    RequestWriter(WrittenLengths& lengths, FileSyncer& syncer) : m_lengths(lengths), m_syncer(syncer) {}

    /// `target` is the request's path or its stand-in in the alternative saving directory.
    WriteResult Write(QueuedSave& request, const QString& target);
    /// Whether the last write has begun its file.
    bool HasBegunFile() const { return m_hasBegunFile; }
    /// Whether the last write has begun an indexed data file for the second time.
    bool HasBegunAnew() const { return m_hasBegunAnew; }

    /// Before anybody else adds to an image file or second copy. False while it still ends in half a write.
    bool CutOffRemains(const QString& path);
    /// The project whose second copy this is, if the file is not as the last write has left it: its drive was away, or
    /// another one is in its place. Null otherwise, and when asked again. `project` names it before the first write.
    QUuid TakeChangedCopy(const QString& path, const QUuid& project = {});
    /// As if nothing had been written to them.
    void ForgetCopies(const std::function<bool(const QString& path)>& matches);
    /// After the file was deleted.
    void ForgetRemains(const QString& path) { m_tornWrites.erase(path); }

    /// The data file has grown without its index. The index is deleted and takes no entries until it is rebuilt: here
    /// for a project's file, else by the next reader, who would accept a short one but builds a missing one.
    void InvalidateIndex(const QString& dataFile, std::weak_ptr<CProject> project = {});
    void RebuildIndexes();

private:
    struct StaleIndex {
        std::weak_ptr<CProject> project;
        double nextAttempt = 0;
    };

    /// Of a second copy after the last attempt to write to it.
    struct CopyState {
        QUuid project;
        std::int64_t size = 0;
    };

    /// Half of a chunk of lines, or all of a write that came back too late.
    struct TornLines {
        std::int64_t start = 0;
        QByteArray lines;
    };

    /// False while they are still there.
    bool CutOffTornLines(const QString& path);
    /// A power cut may have left one, also while its drive was elsewhere. No image behind it could be read.
    void CutOffTornImage(const QString& imageFile);
    void WriteIndex(const QueuedSave& request, const QString& dataFile, std::int64_t dataStart);

    WrittenLengths& m_lengths;
    FileSyncer& m_syncer;
    std::map<QString, StaleIndex> m_staleIndexes;
    bool m_hasBegunFile = false;
    bool m_hasBegunAnew = false;
    std::map<QString, CopyState> m_copies;
    std::map<QString, std::int64_t> m_imageEnds;  ///< as the last write has left them
    std::map<QString, PendingWrite> m_tornWrites; ///< of images and second copies, also when their request is gone
    std::map<QString, TornLines> m_tornLines;     ///< of all other files but a project's data
};
