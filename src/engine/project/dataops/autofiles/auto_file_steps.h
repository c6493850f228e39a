#pragma once

// Stepping through a project's automatic files, as the windows of recorded data do. GUI thread.

#include "common/time/calendar.h"

#include <QStringList>

#include <optional>

class CProject;

enum class AutoFileStep {
    First,
    Previous,
    Next,
    Last,
    Index
};

/// The automatic files that a window can show: those with records that the plug-in library does not refuse.
class AutoFileBrowser {
public:
    explicit AutoFileBrowser(CProject& project) : m_project(&project) {}

    /// Follows the project's list when that has changed.
    void RefreshAutoFileList();
    const QStringList& Paths() const { return m_paths; }
    bool CanStep(AutoFileStep step, const QString& current) const;
    /// When the file that is meant has vanished, its neighbour. Nothing when there is none left.
    std::optional<QString> Step(AutoFileStep step, const QString& current, int index = 0);

private:
    const QString& Target(AutoFileStep step, const QString& current, int index) const;

    CProject* m_project;
    QStringList m_paths;
    std::optional<TimeValue> m_listTime;
};
