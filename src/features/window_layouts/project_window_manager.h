#pragma once

#include "features/window_layouts/layout_records.h"

#include <QStringList>

class CProject;

/// The number also travels in the notice to the service.
enum class LayoutFileKind {
    Project = 0,
    Common = 1,
    UserProfile = 2, ///< the user's own layouts of a server's project
    MultiProject = 3,
};

/// A layout's name and the list that holds it, as projects store it: name, tab and number.
struct LayoutReference {
    QString name;
    bool common = false;
};

LayoutReference SplitLayoutReference(const QString& reference);
QString JoinLayoutReference(const LayoutReference& reference);

/// A list of window layouts, and its file. One thread at a time.
struct ProjectWindowManager {
    static QString GetLayoutFileName(const CProject* project, LayoutFileKind kind);

    /// Replaces the list. False for a missing or damaged file; a wrong checksum is reported unless `silent`.
    bool Load(const QString& path, bool silent = false);
    /// The same for the content of such a file.
    bool Read(QByteArray content, bool silent = true);
    /// With a project, every window of a project is stored as one of this project.
    bool Save(const QString& path, const CProject* project = nullptr) const;

    QStringList Names() const;
    /// The first of that name; null for none.
    const PWMLayoutInfo* FindLayout(const QString& name, Qt::CaseSensitivity sensitivity = Qt::CaseSensitive) const;
    /// All of exactly that name. False when there was none.
    bool RemoveLayout(const QString& name);

    std::vector<PWMLayoutInfo> layouts;
};
