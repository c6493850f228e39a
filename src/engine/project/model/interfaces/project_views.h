#pragma once

#include "engine/project/model/project_kinds.h"

#include <QString>

#include <memory>

class CProject;

/// The usual wait, in seconds, of `ProjectViews::ScheduleControlBarUpdate`.
inline constexpr double ControlBarDelay = 0.1;

/// The windows of the projects, as the engine sees them: `Connected<ProjectViews>()`. Unconnected, there are none.
/// GUI thread only; other threads set a `ProjectJob`.
class ProjectViews {
public:
    virtual ~ProjectViews() = default;

    // Hints
    virtual void UpdateAllViews(CProject&, ProjectViewHint) {}
    virtual void UpdateLiveViews(CProject&, ProjectViewHint) {}
    virtual void UpdateViewsOfKind(CProject&, WindowKind, ProjectViewHint) {}
    /// Of the main window and of the project's configuration window.
    virtual void RefreshTitles(CProject&) {}

    // Questions
    virtual int CountViews(const CProject&) { return 0; }
    virtual bool HasLiveView(const CProject&) { return false; }
    /// The project of the active window.
    virtual std::shared_ptr<CProject> ActiveProject() { return nullptr; }

    // Opening. False when nothing was opened.
    /// The base window of a project that has just become a visible document.
    virtual bool OpenBaseWindow(CProject&) { return false; }
    /// The same for one that comes back by itself, behind the window that the user has gone on in.
    virtual bool ReopenBaseWindow(CProject&) { return false; }
    virtual bool OpenWindow(CProject&, WindowKind) { return false; }
    /// The project's start layout, else its standard window.
    virtual bool ShowStartWindows(CProject&) { return false; }
    virtual bool ShowWindowLayout(CProject&, const QString& /*reference*/) { return false; }
    virtual void ActivateBaseWindow(CProject&) {}

    // Closing. Trends that are embedded in another window stay, but for `CloseViewsOfType` and `CloseAllViews`.
    virtual void CloseViewsOfType(CProject&, WindowKind) {}
    virtual void CloseLiveViews(CProject&) {}
    /// Live views, those of recorded data and thermal alarm windows.
    virtual void CloseDataViews(CProject&) {}
    /// Before a new arrangement: the base window stays.
    virtual void CloseProjectViews(CProject&) {}
    /// The project itself closes: base and configuration window too.
    virtual void CloseAllViews(CProject&) {}

    // The main window
    virtual void AddRecentFile(const QString& /*path*/) {}
    virtual void RemoveRecentFile(const QString& /*path*/) {}
    /// The program is ending.
    virtual bool IsShuttingDown() { return false; }
    virtual void ScheduleControlBarUpdate(double /*delaySeconds*/) {}
};
