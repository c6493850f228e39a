#include "features/batch/ui/batch_database_view.h"

#include "common/connector.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/batch/database/display_filter.h"
#include "features/batch/file/batch_project.h"
#include "features/batch/texts.h"
#include "features/batch/ui/batch_export.h"
#include "features/window_layouts/project_window_manager.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/menus/help_topic.h"
#include "toolkit/style/icons.h"
#include "toolkit/trees/label_tip_delegate.h"
#include "workbench/dialogs/texts.h"
#include "workbench/main/graph_window_options.h"
#include "workbench/main/window_openers.h"

#include <QCloseEvent>
#include <QHeaderView>
#include <QMainWindow>
#include <QMenu>
#include <QSplitter>
#include <QTreeWidget>

#include <algorithm>
#include <set>

namespace {

constexpr int LowestTree = 100;
constexpr int DefaultTreeHeight = 190;
constexpr int DefaultBarWidth = 210;
constexpr int MaximumBarWidth = 500;
constexpr int DirectoryRole = Qt::UserRole;
/// Other programs file into the database too.
constexpr std::chrono::seconds WatchInterval{5};

bool HasRight(Right right)
{
    return !IsLoginRequired() && CheckUserRight(right);
}

QString NormalDirectory(const QString& directory)
{
    return SplitBatchDirectory(directory).join(u'\\');
}

QTreeWidgetItem* ChildNamed(QTreeWidgetItem& parent, const QString& name)
{
    for (int index = 0; index < parent.childCount(); ++index) {
        if (parent.child(index)->text(0).compare(name, Qt::CaseInsensitive) == 0)
            return parent.child(index);
    }
    auto* child = new QTreeWidgetItem(&parent, {name});
    child->setIcon(0, LoadIcon(Icon::Folder));
    child->setData(0, DirectoryRole, NormalDirectory(parent.data(0, DirectoryRole).toString() + u'\\' + name));
    return child;
}

bool ShowChosenLayout(CProject& project)
{
    WindowLayouts& layouts = Connected<WindowLayouts>();
    const BatchSettings settings = Settings()->batch;
    switch (settings.clickAction) {
    case BatchClickAction::LoadBatch:
        return true;
    case BatchClickAction::OpenSavedLayout:
        return layouts.ShowLayoutByName(&project, layouts.LayoutNames(&project).value(0));
    case BatchClickAction::OpenCommonLayout:
        return layouts.ShowWindowLayout(project, JoinLayoutReference({settings.clickLayout, true}));
    case BatchClickAction::SelectLayout:
        if (layouts.LayoutNames(&project).isEmpty() && layouts.LayoutNames(nullptr).isEmpty())
            return false;
        layouts.SelectAndShowLayout(LayoutList::Project, &project);
    }
    return true;
}

/// A long database takes a while when it has changed.
std::shared_ptr<const BatchDatabaseContent> ReadContent(BatchDBManager& database)
{
    constexpr int EffortOfParsing = 20; // against that of copying as many bytes
    std::shared_ptr<const BatchDatabaseContent> content;
    DoFileWork(GetFileSize64(database.Path()) * EffortOfParsing, text::ScanningData, BusyFlag::NoCancel,
               [&](const WorkReport&) { content = database.Content(); });
    return content;
}

} // namespace

void ShowBatch(const BatchFileInfo& record)
{
    if (!HasRight(Right::LoadBatchFile))
        return ServiceMessage(text::NoRightForAction);
    if (record.damaged)
        return ServiceMessageText("This entry of the batch data base is damaged.");
    const std::shared_ptr<CProject> project = OpenBatchFile(record.path, OpenKind::Visible);
    if (project && !ShowChosenLayout(*project) && project->HasRecordedData())
        OpenRecordedTrend(*project, {}, WindowReuse::BringBack);
}

BatchDatabaseView::BatchDatabaseView(QMainWindow& mainFrame)
    : QDockWidget(&mainFrame), m_mainFrame(mainFrame), m_splitter(new QSplitter(Qt::Vertical, this)),
      m_tree(new QTreeWidget(m_splitter)), m_list(new QTreeView(m_splitter)), m_model(new BatchListModel(this))
{
    SetControlId(*this, IdBar);
    SetControlId(*m_tree, IdTree);
    SetControlId(*m_list, IdList);
    setFeatures(DockWidgetClosable);
    toggleViewAction()->setVisible(false);
    m_tree->setHeaderHidden(true);
    m_tree->setItemDelegate(new LabelTipDelegate(m_tree));
    m_list->setModel(m_model);
    m_list->setRootIsDecorated(false);
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_list->setUniformRowHeights(true);
    m_list->sortByColumn(BatchListModel::StartColumn, Qt::DescendingOrder);
    m_list->setSortingEnabled(true);
    constexpr std::array Widths{170, 110, 65, 100, 145, 145, 80, 240};
    for (int column = 0; column < std::ssize(Widths); ++column)
        m_list->setColumnWidth(column, Widths[column]);
    m_splitter->setStretchFactor(1, 1);
    m_splitter->setChildrenCollapsible(false);
    setWidget(m_splitter);
    setMaximumWidth(MaximumBarWidth);
    setProperty(HelpTopicProperty, text::BatchFilesTopic.id);
    hide();

    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this] { FillList(); });
    // By value: the list may be read anew while a window opens.
    connect(m_list, &QTreeView::doubleClicked, this,
            [this](const QModelIndex& index) { ShowBatch(BatchFileInfo(m_model->Record(index.row()))); });
    setContextMenuPolicy(Qt::CustomContextMenu);
    connect(this, &QWidget::customContextMenuRequested, this, &BatchDatabaseView::ShowContextMenu);
    connect(m_splitter, &QSplitter::splitterMoved, this, [](int position) {
        ChangeLastSettings([position](LastSettingsInfo& last) { last.batchDatabaseSplitter = position; });
    });
    m_watchTimer.callOnTimeout([this] {
        if (const auto database = CurrentBatchDatabase(); database && ReadContent(*database) != m_content)
            Refresh();
    });
    m_watchTimer.start(WatchInterval);
}

void BatchDatabaseView::Refresh()
{
    const std::shared_ptr<BatchDBManager> database = CurrentBatchDatabase();
    m_content = database ? ReadContent(*database) : nullptr;
    if (!database) {
        m_tree->clear();
        return hide();
    }
    setWindowTitle(Format("Batch data base: %s", database->Path()));
    if (isHidden()) {
        const int savedWidth = LastSettings()->navigatorBarSize;
        m_mainFrame.addDockWidget(Qt::RightDockWidgetArea, this);
        show();
        m_mainFrame.resizeDocks({this}, {savedWidth > 0 ? savedWidth : DefaultBarWidth}, Qt::Horizontal);
        const int saved = LastSettings()->batchDatabaseSplitter;
        const int treeHeight = saved == 0 ? DefaultTreeHeight : std::max(saved, LowestTree);
        m_splitter->setSizes({treeHeight, std::max(m_mainFrame.height() - treeHeight, LowestTree)});
    }
    BuildTree();
    m_tree->topLevelItem(0)->setText(0, GetFileBaseName(database->Path()));
    FillList();
}

void BatchDatabaseView::BuildTree()
{
    std::set<QString> directories;
    for (const BatchDirectoryInfo& directory : m_content->directories)
        directories.insert(directory.path);
    for (const BatchFileInfo& record : m_content->records)
        directories.insert(record.directory);

    const QString chosen = ChosenDirectory();
    const QSignalBlocker quiet(m_tree);
    m_tree->clear();
    auto* root = new QTreeWidgetItem(m_tree);
    root->setIcon(0, LoadIcon(Icon::Database));
    m_tree->setCurrentItem(root);
    const BatchViewFilter filter = BatchViewFilter::OfLoggedInUser();
    for (const QString& directory : directories) {
        if (!filter.ShowsDirectory(directory))
            continue;
        QTreeWidgetItem* item = root;
        for (const QString& level : SplitBatchDirectory(directory)) {
            item = ChildNamed(*item, level);
            if (item->data(0, DirectoryRole) == chosen)
                m_tree->setCurrentItem(item);
        }
    }
    root->setExpanded(true);
}

void BatchDatabaseView::FillList()
{
    if (!m_content)
        return m_model->SetRecords({}, {});
    const QUuid chosenBatch = ChosenRecord().value_or(BatchFileInfo()).guid;
    const QString directory = ChosenDirectory();
    const BatchViewFilter filter = BatchViewFilter::OfLoggedInUser();
    std::vector<const BatchFileInfo*> rows;
    for (const BatchFileInfo& record : m_content->records) {
        const bool isInside =
            directory.isEmpty() ||
            (NormalDirectory(record.directory) + u'\\').startsWith(directory + u'\\', Qt::CaseInsensitive);
        if (isInside && filter.Shows(record))
            rows.push_back(&record);
    }
    m_model->SetRecords(m_content, std::move(rows));
    for (int row = 0; !chosenBatch.isNull() && row < m_model->rowCount(); ++row) {
        if (m_model->Record(row).guid == chosenBatch)
            m_list->setCurrentIndex(m_model->index(row, 0));
    }
}

QString BatchDatabaseView::ChosenDirectory() const
{
    return m_tree->currentItem() ? m_tree->currentItem()->data(0, DirectoryRole).toString() : QString();
}

std::optional<BatchFileInfo> BatchDatabaseView::ChosenRecord() const
{
    const QModelIndex index = m_list->currentIndex();
    return index.isValid() ? std::optional(m_model->Record(index.row())) : std::nullopt;
}

void BatchDatabaseView::ShowContextMenu(const QPoint& position)
{
    const std::optional<BatchFileInfo> record = ChosenRecord();
    const QStringList texts{record ? record->path : QString(), ChosenDirectory()};
    QMenu menu;
    menu.addAction(LoadIcon(Icon::Open), "Load batch", [record] { ShowBatch(*record); })
        ->setEnabled(record && HasRight(Right::LoadBatchFile));
    std::vector<BatchFileInfo> selected;
    for (const QModelIndex& index : m_list->selectionModel()->selectedRows())
        selected.push_back(m_model->Record(index.row()));
    menu.addAction(LoadIcon(Icon::Export), "Export...", [selected] { ExportBatches(selected); })
        ->setEnabled(!selected.empty() && HasRight(Right::LoadBatchFile) && HasRight(Right::ExportPrint));
    menu.addAction(LoadIcon(Icon::Close), "Close batch data base", [this] { close(); })
        ->setEnabled(HasRight(Right::CloseBatchDatabase));
    menu.addSeparator();
    int item = 0;
    for (const QString& caption : Connected<PluginHooks>().BDVAppendBatchMenu(texts.first(), record ? 1 : 0)) {
        menu.addAction(caption, [texts, number = item++] {
            Connected<PluginHooks>().BDVMenuItem(GetActiveProject().get(), texts, number);
        });
    }
    menu.exec(mapToGlobal(position));
}

void BatchDatabaseView::resizeEvent(QResizeEvent* event)
{
    QDockWidget::resizeEvent(event);
    if (isVisible() && event->oldSize().isValid() && event->oldSize().width() != width())
        ChangeLastSettings([this](LastSettingsInfo& last) { last.navigatorBarSize = width(); });
}

void BatchDatabaseView::closeEvent(QCloseEvent* event)
{
    event->setAccepted(HasRight(Right::CloseBatchDatabase));
    if (event->isAccepted())
        CloseBatchDatabase();
    else
        ServiceMessage(text::NoRightForAction);
}
