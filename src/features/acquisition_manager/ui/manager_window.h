#pragma once

#include "engine/acquisition/manager/manager_commands.h"
#include "toolkit/frames/x_view.h"

#include <QStandardItemModel>
#include <QTimer>

class QAbstractItemView;
class QStackedLayout;

/// The list of the projects in measurement, of this program or of a server. GUI thread only.
class DAView : public XView {
public:
    enum Command : CommandId {
        LargeIcons = 33065,
        Details = 33066,
        AddProject = 33067,
        PauseProject = 33286,
        RemoveProject = 33150,
        LoadProjects = 33099,
        LoadProjectList = 33341,
        RemoveAll = 33101,
    };

    /// As the companion of the service, most commands wait for `isServiceReady`.
    explicit DAView(int server = NoConnection, std::function<bool()> isServiceReady = {});

    void SetServer(int server);
    /// Keeps the selection of the projects that stay.
    void Refresh();
    QAbstractItemView& List() const;

private:
    void AddLists();
    void AddCommands();
    void Handle(Command command, std::function<void(ManagerCommands&)> action, CommandRule rule);
    void ShowDetails(bool details);
    void TimerCall();
    ManagedProjects Selection() const;
    void OpenOnlineCopy(int row);

    ManagerCommands m_manager;
    std::function<bool()> m_isServiceReady;
    ManagedProjects m_rows;
    QStandardItemModel* m_model;
    QStackedLayout* m_lists;
    QTimer m_timer;
};

/// Null while the window is closed.
DAView* FindManagerWindow();
/// Makes the one window of the data-acquisition manager, or activates it.
void OpenManagerWindow(int server, std::function<bool()> isServiceReady = {});
/// Lets the user choose among the projects that can be started.
ManagedProjects SelectDAProject(const ManagerCommands& manager, bool multiSelect = true);
