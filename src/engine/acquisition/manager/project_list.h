#pragma once

#include <QString>

#include <vector>

struct ProjectListInfo {
    QString path;
    int flag = 0; ///< only carried through the file

    bool operator==(const ProjectListInfo&) const = default;
};

/// Project files in the order in which they are started: a ".prl" file. A plain value.
struct ProjectList {
    std::vector<ProjectListInfo> entries;
    QString file; ///< empty until a new list is saved

    /// Sets `file` in any case. False, with the entries as they were, for a missing, damaged or foreign file.
    bool Load(const QString& path);
    /// False when the file could not be written; the old one is then as it was.
    [[nodiscard]] bool Save() const;
};
