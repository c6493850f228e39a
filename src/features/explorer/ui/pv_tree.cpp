#include "features/explorer/ui/pv_tree.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "common/system/gui_call.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/project_explorer.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/explorer/ui/pv_nodes.h"
#include "features/explorer/ui/texts.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/menus/popup_menu.h"
#include "workbench/main/command_lock.h"
#include "workbench/main/readiness.h"
#include "workbench/texts.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QScopedValueRollback>

namespace {

constexpr int LongestGroupName = 25;
constexpr double RefreshDelay = 0.1;
constexpr double CloseDelay = 0.2;
constexpr double DoubleClickPause = 2;

/// Also not during a long command, which lets events through and relies on its project.
bool IsInputAllowed()
{
    return IsReadyForCommands() && !CommandLock::IsHeld();
}

bool IsOnlyInService(const PVTreeData& node)
{
    return node.serviceProject && !ProjectOfNode(node);
}

/// A project of the service is opened here first.
std::shared_ptr<CProject> FindOrLoadProject(const PVTreeData& node)
{
    if (IsOnlyInService(node))
        Connected<RemoteClient>().ZClientLoadOnlineProject(LocalServiceConnection, node.id);
    return ProjectOfNode(node);
}

void Activate(CProject& project)
{
    // Its window in front stays there.
    if (GetActiveProject().get() != &project)
        Connected<ProjectViews>().ActivateBaseWindow(project);
    Connected<ProjectViews>().ScheduleControlBarUpdate(RefreshDelay);
}

/// Behind the last group that sorts before the name; nothing when a group has that name.
std::optional<int> PlaceOfNewGroup(const QTreeWidgetItem& parent, const QString& name)
{
    int position = 0;
    for (int index = 0; index < parent.childCount(); ++index) {
        if (IsProjectNode(parent.child(index)))
            continue;
        const int order = name.compare(parent.child(index)->text(0), Qt::CaseInsensitive);
        if (order == 0)
            return std::nullopt;
        if (order > 0)
            position = index + 1;
    }
    return position;
}

} // namespace

PVTree::PVTree(QWidget* parent) : CDragDropTreeCtrl(parent)
{
    SetImageList(ExplorerImages());
    setEditTriggers(SelectedClicked | EditKeyPressed);
    AddGroupCommands();
    AddProjectCommands();
}

void PVTree::AddGroupCommands()
{
    const auto isGroup = [this] { return NodeOf(ContextItem()).kind == PVNodeKind::Group; };
    m_commands.Handle(
        AddGroup, [this] { OnAddGroup(); }, [this] { return ContextItem() && !IsProjectNode(ContextItem()); });
    m_commands.Handle(
        RemoveGroup, [this] { Remove(ContextItem()); }, isGroup);
    m_commands.Handle(
        RenameGroup, [this] { editItem(ContextItem()); }, [isGroup] { return isGroup() && IsDataAcquisitionServer(); });
}

void PVTree::AddProjectCommands()
{
    const auto run = [this](CommandId mainCommand) {
        return [this, mainCommand] {
            if (const std::shared_ptr<CProject> project = FindOrLoadProject(NodeOf(ContextItem()))) {
                Activate(*project);
                TheCommandRegistry().Execute(mainCommand);
            }
        };
    };
    const auto isOnlyInService = [this] { return IsOnlyInService(NodeOf(ContextItem())); };
    m_commands.Handle(ConfigureProject, run(Cmd::ProjectConfiguration), [this, isOnlyInService] {
        return isOnlyInService() ? NodeOf(ContextItem()).configurable : AllowsForProject(Cmd::ProjectConfiguration);
    });
    m_commands.Handle(ShowProjectInfo, run(Cmd::ProjectInfo),
                      [this, isOnlyInService] { return isOnlyInService() || AllowsForProject(Cmd::ProjectInfo); });
    m_commands.Handle(
        CloseProject, [this] { OnCloseProject(); },
        [this, isOnlyInService] {
            return isOnlyInService() ? CheckUserRight(Right::CloseProject) : AllowsForProject(Cmd::CloseProject);
        });
}

bool PVTree::AllowsForProject(CommandId mainCommand) const
{
    const std::shared_ptr<CProject> project = ProjectOfNode(NodeOf(ContextItem()));
    return project && project == GetActiveProject() && TheCommandRegistry().State(mainCommand).enabled;
}

void PVTree::OnAddGroup()
{
    const QString name = ShowInputWindow({text::EnterUserGroupName, LongestGroupName}).value_or(QString());
    QTreeWidgetItem* parent = ContextItem();
    if (name.isEmpty() || !parent)
        return;
    const std::optional<int> position = PlaceOfNewGroup(*parent, name);
    if (!position)
        return ServiceMessage(text::ItemAlreadyExists);
    InsertNode(*this, parent, name, {PVNodeKind::Group, QUuid::createUuid()}, PVImage::Group, *position);
    parent->setExpanded(true);
    WriteTrace("\nAddGroup***");
    onArranged();
}

void PVTree::Remove(QTreeWidgetItem* item)
{
    {
        const QScopedValueRollback quiet(updating, true);
        DeleteTrackedItem(item);
    }
    onArranged();
}

void PVTree::OnCloseProject()
{
    const PVTreeData node = NodeOf(ContextItem());
    if (const std::shared_ptr<CProject> project = ProjectOfNode(node)) {
        PostCommand({.code = MF_CMD_CLOSE_PROJECT_COMMAND,
                     .projectGuid = project->settings.guid,
                     .dueTime = GetLocalTimeSeconds() + CloseDelay});
        return;
    }
    Connected<RemoteClient>().ZClientSendMessage(
        LocalServiceConnection, ZServMessage::ZSERV_MSG_CLOSE_PROJECT,
        {.projectGuid = node.id, .text = FormatStored("%s\n%s\n", GetCurrentUserName(), GetUserId())});
    Connected<ProjectExplorer>().RemoveProjectNode(node.id);
}

void PVTree::ActivateProjectOfItem(QTreeWidgetItem* item)
{
    const std::shared_ptr<CProject> project = ProjectOfNode(NodeOf(item));
    if (!project || IsDragging())
        return;
    const bool hadFocus = hasFocus();
    Activate(*project);
    if (hadFocus)
        setFocus();
}

std::vector<MenuItem> PVTree::PrepareContextMenu(QTreeWidgetItem* item)
{
    if (!IsInputAllowed())
        return {};
    m_context = indexFromItem(item);
    setCurrentItem(item);
    item = ContextItem();
    if (!item)
        return {};
    const PVTreeData node = NodeOf(item);
    if (node.kind == PVNodeKind::Project) {
        const std::shared_ptr<CProject> project = FindOrLoadProject(node);
        if (!project)
            return {};
        Activate(*project);
        return {{ConfigureProject, "Project configuration..."},
                {ShowProjectInfo, "Project information..."},
                MenuItem::Separator(),
                {CloseProject, "Close project"}};
    }
    if (!IsDataAcquisitionServer() && RootIdOf(item) != StandardRootId)
        return {};
    std::vector<MenuItem> menu{{AddGroup, "Add group..."}};
    if (node.kind == PVNodeKind::Group)
        menu.insert(menu.end(), {{RemoveGroup, "Remove group"}, {RenameGroup, "Rename group..."}});
    return menu;
}

void PVTree::contextMenuEvent(QContextMenuEvent* event)
{
    QTreeWidgetItem* item = event->reason() == QContextMenuEvent::Mouse ? itemAt(event->pos()) : currentItem();
    if (const std::vector<MenuItem> menu = item ? PrepareContextMenu(item) : std::vector<MenuItem>(); !menu.empty())
        LoadTitledPopupMenu(menu, LoadResourceText(text::Options), &m_commands)->exec(event->globalPos());
}

void PVTree::OnSelChangingHook(QTreeWidgetItem* /*oldItem*/, QTreeWidgetItem* newItem)
{
    if (updating || !IsInputAllowed())
        return;
    if (!IsOnlyInService(NodeOf(newItem)))
        ActivateProjectOfItem(newItem);
    else if (!QGuiApplication::mouseButtons()) // Else with the release, since opening a project would end a drag.
        OpenServiceProject(newItem);
}

void PVTree::OpenServiceProject(QTreeWidgetItem* item)
{
    // Later, since opening a project refreshes the tree that is in the middle of a selection.
    PostToGuiThread(*this, [node = NodeOf(item)] {
        if (const std::shared_ptr<CProject> project = FindOrLoadProject(node))
            Activate(*project);
    });
}

void PVTree::mousePressEvent(QMouseEvent* event)
{
    // First, because the focus that it moves would end a drag.
    if (event->button() == Qt::LeftButton)
        ActivateProjectOfItem(ItemAtLabel(event->pos()));
    CDragDropTreeCtrl::mousePressEvent(event);
}

void PVTree::mouseReleaseEvent(QMouseEvent* event)
{
    const bool isClick = event->button() == Qt::LeftButton && !IsDragging() && IsInputAllowed();
    CDragDropTreeCtrl::mouseReleaseEvent(event);
    // One that is released elsewhere was a drag that the user has broken off.
    QTreeWidgetItem* item = ItemAtLabel(event->pos());
    if (isClick && item == currentItem() && IsOnlyInService(NodeOf(item)))
        OpenServiceProject(item);
}

void PVTree::mouseDoubleClickEvent(QMouseEvent* event)
{
    const TimeValue now = GetLocalTimeSeconds();
    if (event->button() != Qt::LeftButton || !IsInputAllowed() || std::abs(now - m_lastDoubleClick) < DoubleClickPause)
        return;
    m_lastDoubleClick = now;
    CDragDropTreeCtrl::mouseDoubleClickEvent(event);
    const std::shared_ptr<CProject> project = FindOrLoadProject(NodeOf(ItemAtLabel(event->pos())));
    if (project && IsRunningAnywhere(*project))
        Connected<ProjectViews>().ShowStartWindows(*project);
}

void PVTree::keyPressEvent(QKeyEvent* event)
{
    if (!IsInputAllowed())
        return;
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (event->key() == Qt::Key_F5 && !IsBusy())
        onReloadKey();
    else if (enter && currentItem() && !IsBusy())
        currentItem()->setExpanded(!currentItem()->isExpanded());
    else
        CDragDropTreeCtrl::keyPressEvent(event);
}

bool PVTree::CanDropOn(QTreeWidgetItem* target, QTreeWidgetItem* dragged)
{
    return IsInputAllowed() && !IsProjectNode(target) && RootIdOf(target) == RootIdOf(dragged);
}

void PVTree::AfterItemCopied(QTreeWidgetItem* copy, QTreeWidgetItem* source, DropMode /*mode*/)
{
    SetNode(copy, NodeOf(source));
}

void PVTree::OnItemDropped(QTreeWidgetItem* target, QTreeWidgetItem* /*oldParent*/, const QString& /*text*/,
                           DropMode /*mode*/)
{
    target->setExpanded(true);
    onArranged();
}

bool PVTree::edit(const QModelIndex& index, EditTrigger trigger, QEvent* event)
{
    return IsInputAllowed() && IsDataAcquisitionServer() && CDragDropTreeCtrl::edit(index, trigger, event);
}

void PVTree::commitData(QWidget* editor)
{
    QTreeWidgetItem* item = currentItem();
    const QString before = item ? item->text(0) : QString();
    CDragDropTreeCtrl::commitData(editor);
    if (!item)
        return;
    const QString name = item->text(0).replace(TreePathSeparator, u' ');
    item->setText(0, name.isEmpty() ? before : name);
    onArranged();
}
