#pragma once

#include "common/time/calendar.h"
#include "toolkit/menus/command_set.h"
#include "toolkit/trees/drag_drop_tree_ctrl.h"

/// The project explorer's tree: what the user can do to its groups and projects. GUI thread only.
class PVTree : public CDragDropTreeCtrl {
public:
    enum Command : CommandId {
        ConfigureProject = 33602,
        ShowProjectInfo = 33603,
        CloseProject = 33604,
        AddGroup = 33605,
        RemoveGroup = 33606,
        RenameGroup = 33607,
    };

    explicit PVTree(QWidget* parent = nullptr);

    /// Makes the item the one that the commands act on, and gives its menu; empty for none.
    std::vector<MenuItem> PrepareContextMenu(QTreeWidgetItem* item);
    CommandSet& Commands() { return m_commands; }
    void ActivateProjectOfItem(QTreeWidgetItem* item);
    /// The user is dragging or typing, and must not lose the item.
    bool IsBusy() const { return IsDragging() || state() == EditingState; }
    /// Items keep the order in which they were inserted.
    void SortChildren(QTreeWidgetItem* /*parent*/) override {}

    /// The user has changed the groups or the place of a project.
    std::function<void()> onArranged;
    std::function<void()> onReloadKey;
    /// While set, a change of the current item is not the user's and activates nothing.
    bool updating = false;

protected:
    void AfterItemCopied(QTreeWidgetItem* copy, QTreeWidgetItem* source, DropMode mode) override;
    bool CanDropOn(QTreeWidgetItem* target, QTreeWidgetItem* dragged) override;
    void OnItemDropped(QTreeWidgetItem* target, QTreeWidgetItem* oldParent, const QString& text,
                       DropMode mode) override;
    void OnSelChangingHook(QTreeWidgetItem* oldItem, QTreeWidgetItem* newItem) override;
    void commitData(QWidget* editor) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    bool edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    /// Null once it is gone.
    QTreeWidgetItem* ContextItem() const { return itemFromIndex(m_context); }
    void AddGroupCommands();
    void AddProjectCommands();
    /// Whether the main window's command would act on the context item's project, and may.
    bool AllowsForProject(CommandId mainCommand) const;
    void OnAddGroup();
    void OnCloseProject();
    void OpenServiceProject(QTreeWidgetItem* item);
    void Remove(QTreeWidgetItem* item);

    CommandSet m_commands;
    QPersistentModelIndex m_context;
    TimeValue m_lastDoubleClick = 0;
};
