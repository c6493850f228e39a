#pragma once

#include "engine/project/model/project_kinds.h"

#include <QList>
#include <QPointer>

#include <vector>

class QMainWindow;
class QToolBar;
class TopBand;
class UserToolBar;

/// The main, the side and the user's toolbar and those that belong to a kind of view, with the commands that show them.
/// The commands must be defined first. GUI thread only.
class ToolBars {
public:
    explicit ToolBars(QMainWindow& frame);

    void AddViewToolBar(QToolBar* bar, const QList<WindowKind>& kinds);
    /// Shows the toolbars of the active view and hides those of other kinds.
    void FollowActiveView();
    void StoreLastSettings() const;

private:
    struct ViewToolBar {
        QPointer<QToolBar> bar;
        QList<WindowKind> kinds;
    };

    void CreateMainToolBar();
    void JoinViewToolBars();
    void CreateUserToolBar();
    void CreateSideToolBar();

    QMainWindow& m_frame;
    QToolBar* m_main = nullptr;
    TopBand* m_topBand = nullptr;
    UserToolBar* m_user = nullptr;
    std::vector<ViewToolBar> m_viewBars;
};

inline constexpr int ShowSideToolBarCommand = 39001;

/// Gives the script buttons of the user's toolbar their tool tips, and the pictures that the settings name.
void LoadUserToolbarBitmaps();
