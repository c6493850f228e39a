#include "features/explorer/ui/project_view.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/string_lists.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/acquisition/manager/manager_commands.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/texts.h"
#include "features/acquisition_manager/ui/texts.h"
#include "features/explorer/ui/pv_nodes.h"
#include "features/explorer/ui/pv_tree.h"
#include "features/explorer/ui/texts.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/menus/help_topic.h"
#include "toolkit/style/toolkit_context.h"
#include "toolkit/trees/tree_paths.h"
#include "workbench/texts.h"
#include "workbench/windows/base_window.h"

#include <QMainWindow>
#include <QScopedValueRollback>

namespace {

constexpr int DefaultWidth = 300;
constexpr int MaximumWidth = 1000;
constexpr std::chrono::seconds TickInterval{1};
constexpr std::chrono::seconds RefreshInterval{30};

bool IsListed(const CProject& project)
{
    return !project.files.IsUnnamed() && !project.document.closing && !project.edit.isWorkingCopy &&
           !project.files.path.Get().endsWith(".TMP", Qt::CaseInsensitive) && CheckUserRight(Right::Any, &project);
}

/// `project` is null while it is open only in the service.
void ShowProjectState(QTreeWidgetItem* item, const QString& name, const CProject* project, bool running)
{
    using enum PVImage;
    const bool active = project && project == GetActiveProject().get();
    SetNodeImage(item, project ? (running ? RunningProject : OpenProject)
                               : (running ? RunningServiceProject : ServiceProject));
    item->setText(0, (active ? ">" : "") + name);
    XTreeCtrl::SetItemBold(item, active);
    // A group that the user has selected stays the only selection.
    const QList<QTreeWidgetItem*> selected = item->treeWidget()->selectedItems();
    item->setSelected(active && std::ranges::all_of(selected, IsProjectNode));
}

struct ExplorerFeature {
    explicit ExplorerFeature(QMainWindow& mainFrame) : view(mainFrame) { view.Rebuild(); }

    ProjectView view;
    Connection<ProjectExplorer> connection{view};
};

} // namespace

ProjectView::ProjectView(QMainWindow& mainFrame)
    : QDockWidget(QStringLiteral("Project Explorer"), &mainFrame), m_mainFrame(mainFrame), m_tree(new PVTree(this))
{
    setFeatures(NoDockWidgetFeatures);
    toggleViewAction()->setVisible(false);
    SetControlId(*m_tree, IdTree);
    setWidget(m_tree);
    setMaximumWidth(MaximumWidth);
    setProperty(HelpTopicProperty, text::TopicManagerWindow.id);
    hide();
    m_tree->onArranged = [this] {
        StoreSettings();
        RefreshTree();
    };
    m_tree->onReloadKey = [this] {
        m_rebuildSuppressed = false;
        Rebuild();
    };
    m_secondTimer.callOnTimeout([this] { OnSecond(); });
    m_secondTimer.start(TickInterval);
    m_refreshTimer.callOnTimeout([this] { RefreshTree(); });
    m_refreshTimer.start(RefreshInterval);
}

ProjectView::Setup ProjectView::CurrentSetup()
{
    Setup setup{.position = Settings()->general.explorerPosition,
                .isClient = !IsDataAcquisitionServer(),
                .isCompanion = IsServiceClient(),
                .servers = ConnectedServers()};
    setup.hasServerRoot = setup.isCompanion || (setup.isClient && CountConfiguredRemoteSessions() > 0);
    return setup;
}

void ProjectView::OnSecond()
{
    if (const QUuid pending = std::exchange(m_pendingActivation, {}); !pending.isNull())
        m_tree->ActivateProjectOfItem(FindItemById(*m_tree, pending));
    if (!m_tree->IsBusy() && CurrentSetup() != m_setup)
        Rebuild();
    else if (m_refreshPending)
        RefreshTree();
}

void ProjectView::Dock(ExplorerPosition position)
{
    if (position == m_setup.position)
        return;
    StoreLastSettings();
    m_setup.position = position;
    setVisible(IsShown());
    if (IsShown()) {
        const int saved = LastSettings()->projectBarSize;
        m_mainFrame.addDockWidget(
            position == ExplorerPosition::DockedRight ? Qt::RightDockWidgetArea : Qt::LeftDockWidgetArea, this);
        m_mainFrame.resizeDocks({this}, {saved > 0 ? saved : DefaultWidth}, Qt::Horizontal);
    }
    FitBaseWindowsToExplorer();
}

void ProjectView::StoreLastSettings()
{
    if (isVisible())
        ChangeLastSettings([this](LastSettingsInfo& last) { last.projectBarSize = width(); });
}

void ProjectView::LoadSettings()
{
    const QString suffix = m_setup.isCompanion ? Format(" (%s)", text::Service) : QString();
    m_settings.standardCaption = LoadResourceText(text::GridStandard);
    m_settings.serverCaption = "Server" + suffix;
    m_settings.batchCaption = LoadResourceText(text::BatchManagerRoot) + suffix;
    m_settings.databaseCaption = LoadResourceText(text::DatabaseRoot);
    m_serverTrees = m_setup.isClient ? LoadServerProjectTrees(m_settings.serverCaption) : ServerTrees();
    m_settings.Load(GetProjectTreeSettingsPath());
}

void ProjectView::StoreSettings()
{
    m_settings.entries = CollectEntries(*m_tree, m_settings.entries);
    m_settings.Save();
}

void ProjectView::Rebuild()
{
    const Setup setup = CurrentSetup();
    Dock(setup.position);
    if (m_rebuildSuppressed || m_tree->updating)
        return;
    m_setup = setup;
    {
        const QScopedValueRollback quiet(m_tree->updating, true);
        LoadSettings();
        m_tree->DeleteAllTracked();
        m_pendingActivation = {};
        InsertRootsAndGroups();
    }
    RefreshTree();
}

void ProjectView::InsertRootsAndGroups()
{
    const auto insertRoot = [this](const QString& caption, const QUuid& id, PVImage image) {
        return InsertNode(*m_tree, nullptr, caption, {PVNodeKind::Root, id}, image);
    };
    const auto insertGroup = [this](const PVTreeItemInfo& entry, QTreeWidgetItem* root) {
        if (root && !root->parent() && entry.kind == PVNodeKind::Group)
            InsertGroupPath(*m_tree, root, SplitString(entry.path, TreePathSeparator), entry.id);
    };
    if (m_setup.hasServerRoot) {
        QTreeWidgetItem* root = insertRoot(m_settings.serverCaption, ServerRootId, PVImage::Root);
        for (const auto& [server, entries] : m_serverTrees) {
            for (const PVTreeItemInfo& entry : entries)
                insertGroup(entry, root);
        }
    }
    insertRoot(m_settings.standardCaption, StandardRootId, PVImage::Root);
    if (m_batchProjectSeen)
        insertRoot(m_settings.batchCaption, BatchRootId, PVImage::BatchRoot);
    for (const PVTreeItemInfo& entry : m_settings.entries)
        insertGroup(entry, FindItemById(*m_tree, entry.rootId));
}

void ProjectView::RefreshTree()
{
    m_refreshPending = m_tree->IsBusy() || m_tree->updating;
    if (m_refreshPending)
        return;
    std::set<QUuid> listed;
    {
        const QScopedValueRollback quiet(m_tree->updating, true);
        listed = ListServiceProjects();
        listed.merge(ListOpenProjects(listed));
        RemoveProjectsBut(listed);
    }
    if (!listed.empty() && !std::exchange(m_rootsExpanded, true)) {
        for (int root = 0; root < m_tree->topLevelItemCount(); ++root)
            m_tree->topLevelItem(root)->setExpanded(true);
    }
    if (m_batchProjectSeen && !FindItemById(*m_tree, BatchRootId))
        Rebuild();
}

std::set<QUuid> ProjectView::ListServiceProjects()
{
    std::set<QUuid> listed;
    if (!m_setup.isCompanion || !Connected<RemoteClient>().IsCompanionConnected())
        return listed;
    for (const ManagedProject& entry :
         Connected<RemoteManager>().ReadRemoteStatus(LocalServiceConnection).value_or(ManagedProjects())) {
        const PVTreeData node{PVNodeKind::Project, entry.guid, true, entry.mayConfigure};
        listed.insert(node.id);
        ShowProjectState(PlaceProject(node, entry.batchUnit ? BatchRootId : ServerRootId), entry.name,
                         ProjectOfNode(node).get(), entry.polling);
    }
    return listed;
}

std::set<QUuid> ProjectView::ListOpenProjects(const std::set<QUuid>& handled)
{
    std::set<QUuid> listed;
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        const PVTreeData node{PVNodeKind::Project, NodeIdOf(*project)};
        if (!IsListed(*project) || handled.contains(node.id) || !listed.insert(node.id).second)
            continue;
        const bool remote = project->IsRemoteView();
        QTreeWidgetItem* item = project->batch.linked ? PlaceProject(node, BatchRootId)
                                : remote ? PlaceProject(node, ServerRootId, project->remote.serverConnection)
                                         : PlaceProject(node, StandardRootId);
        const bool running = project->run.state.Has(RunState::Polling) ||
                             (remote && Connected<RemoteCommands>().IsMeasuringOnServer(*project));
        ShowProjectState(item, ShownProjectName(*project), project.get(), running);
    }
    return listed;
}

QTreeWidgetItem* ProjectView::PlaceProject(const PVTreeData& node, const QUuid& rootId, int server)
{
    m_batchProjectSeen |= rootId == BatchRootId;
    if (QTreeWidgetItem* item = FindItemById(*m_tree, node.id)) {
        SetNode(item, node);
        return item;
    }
    QTreeWidgetItem* parent = server == NoServer ? FindSavedParent(*m_tree, m_settings.entries, node.id, rootId)
                                                 : FindSavedParent(*m_tree, m_serverTrees[server], node.id);
    if (!parent)
        parent = FindItemById(*m_tree, rootId);
    // A program that measures itself has no server root, but may still watch a server's project.
    if (!parent)
        parent = FindItemById(*m_tree, StandardRootId);
    QTreeWidgetItem* item = InsertNode(*m_tree, parent, {}, node, PVImage::OpenProject);
    ExpandItemAndParents(parent);
    return item;
}

void ProjectView::RemoveProjectsBut(const std::set<QUuid>& listed)
{
    for (QTreeWidgetItem* item : AllNodes(*m_tree)) {
        if (IsProjectNode(item) && !listed.contains(NodeOf(item).id))
            m_tree->DeleteTrackedItem(item);
    }
}

void ProjectView::RemoveProjectNode(const QUuid& projectId)
{
    QTreeWidgetItem* item = FindItemById(*m_tree, projectId);
    if (!IsProjectNode(item))
        return;
    const bool wasActive = XTreeCtrl::IsItemBold(item);
    const QScopedValueRollback quiet(m_tree->updating, true);
    m_tree->DeleteTrackedItem(item);
    const TreeItems items = AllNodes(*m_tree);
    if (const auto first = std::ranges::find_if(items, IsProjectNode); wasActive && first != items.end())
        m_pendingActivation = NodeOf(*first).id;
}

std::shared_ptr<void> RegisterProjectExplorer()
{
    auto* mainFrame = qobject_cast<QMainWindow*>(TheToolkitContext().mainFrame);
    return mainFrame && !IsServiceMode() ? std::make_shared<ExplorerFeature>(*mainFrame) : nullptr;
}
