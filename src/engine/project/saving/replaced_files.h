#pragma once

#include "common/time/time_value.h"

#include <QString>
#include <QUuid>

#include <map>
#include <mutex>
#include <optional>

/// A data file that was to be replaced while its drive was away.
struct ReplacedFile {
    QUuid project;
    TimeValue lastScan = 0;    ///< None that it had then is later.
    std::int64_t lastSize = 0; ///< It was no longer then; 0 if that is not known.
};

/// Those that are still there, also when the program has ended meanwhile. Any thread.
class ReplacedFiles {
public:
    std::optional<ReplacedFile> Find(const QString& path);
    /// Keeps what is known of the path already, unless another project has left it.
    void Add(const QString& path, const ReplacedFile& file);
    void Remove(const QString& path);

private:
    std::map<QString, ReplacedFile>& Files();
    void Store();

    std::mutex m_lock;
    std::optional<std::map<QString, ReplacedFile>> m_files; ///< once they are read
};
