#pragma once

#include "common/system/pass_thread.h"

#include <QString>

#include <map>
#include <memory>
#include <mutex>

/// Has what is appended to the files of one drive survive a power cut. On a thread of its own, since a disk may take
/// long for that. Any thread.
class FileSyncer {
public:
    FileSyncer();

    void NoteWritten(const QString& path, bool isNew);
    void Start() { m_thread.Start(); }
    /// Syncs the rest, but does not wait long for it.
    void Stop();

private:
    struct Files {
        void Sync();

        std::mutex lock;
        std::map<QString, bool> written; ///< and whether the file is new
    };

    std::shared_ptr<Files> m_files = std::make_shared<Files>();
    PassThread m_thread;
};
