#pragma once

#include "features/remote/client/online_projects.h"
#include "toolkit/dialogs/x_dialog.h"

class QTreeWidgetItem;
class ZPDTreeCtrl;

/// Lets the user tick the projects of the connected servers that are to open as remote views.
class ZServProjectDialog : public XDialog {
public:
    static constexpr int IdChannels = 2523;
    static constexpr int IdTree = 3016;
    static constexpr int IdStartTime = 3508;

    /// The lists must outlive it.
    explicit ZServProjectDialog(const ServerProjects& projects, QWidget* parent = nullptr);

    std::vector<ZPDSelectInfo> Selection() const;

private:
    void AddServer(int connection, bool expanded);
    void ShowDetails(const QTreeWidgetItem* item);
    void CheckAll();
    void RefreshSelection();

    const ServerProjects& m_projects;
    std::vector<std::pair<QTreeWidgetItem*, ZPDSelectInfo>> m_items;
    Field<ZPDTreeCtrl> m_tree;
    Field<XStatic> m_channels;
    Field<XStatic> m_startTime;
};
