#pragma once

#include "engine/project/model/interfaces/project_views.h"

#include <QMdiSubWindow>
#include <QPointer>
#include <QTimer>
#include <QUuid>

class XView;

/// The windows of the projects, found by their kind, for the engine. GUI thread only.
class ProjectWindows : public ProjectViews {
public:
    ProjectWindows();

    /// It stays the active project while a program-wide window is in front.
    void NoteActiveView(const XView* view);
    /// The base window comes forward when the last other window of its project has closed.
    void NoteClosedView(const XView* view);
    /// Beside the project explorer only the active project's base window is shown.
    void ShowActiveProjectWindows();

    void UpdateAllViews(CProject& project, ProjectViewHint hint) override;
    void UpdateLiveViews(CProject& project, ProjectViewHint hint) override;
    void UpdateViewsOfKind(CProject& project, WindowKind kind, ProjectViewHint hint) override;
    void RefreshTitles(CProject& project) override;

    int CountViews(const CProject& project) override;
    bool HasLiveView(const CProject& project) override;
    std::shared_ptr<CProject> ActiveProject() override;

    bool OpenBaseWindow(CProject& project) override;
    bool ReopenBaseWindow(CProject& project) override;
    bool OpenWindow(CProject& project, WindowKind kind) override;
    bool ShowStartWindows(CProject& project) override;
    bool ShowWindowLayout(CProject& project, const QString& reference) override;
    void ActivateBaseWindow(CProject& project) override;

    void CloseViewsOfType(CProject& project, WindowKind kind) override;
    void CloseLiveViews(CProject& project) override;
    void CloseDataViews(CProject& project) override;
    void CloseProjectViews(CProject& project) override;
    void CloseAllViews(CProject& project) override;

    void AddRecentFile(const QString& path) override;
    void RemoveRecentFile(const QString& path) override;
    bool IsShuttingDown() override;
    void ScheduleControlBarUpdate(double delaySeconds) override;

private:
    void MakeActive(CProject& project);

    std::weak_ptr<CProject> m_activeProject;
    QUuid m_leftProject;               ///< the server's project that closed while the user was in it
    QPointer<QMdiSubWindow> m_standIn; ///< in front only since then
    QTimer m_controlBarTimer;
};
