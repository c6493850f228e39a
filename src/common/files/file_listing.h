#pragma once

#include <QString>

#include <cstdint>
#include <vector>

struct FoundFile {
    QString path;
    std::int64_t modified = 0; ///< UTC milliseconds.
};

/// The matching files with their full paths. Unlike `GetSpecificFiles` it leaves the current folder alone, so it suits
/// a thread that watches a folder. Any thread.
std::vector<FoundFile> ListFiles(const QString& folder, const QString& pattern, bool recurse);
