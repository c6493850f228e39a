#include "app/core/documents.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/settings/program/settings.h"
#include "features/explorer/ui/project_view.h"
#include "features/explorer/ui/pv_nodes.h"
#include "features/explorer/ui/pv_tree.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/trees/tree_paths.h"
#include "workbench/main/command_lock.h"
#include "workbench/main/window_openers.h"

#include <QLineEdit>
#include <QTreeWidgetItemIterator>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

class Explorer : public testing::Test {
protected:
    Explorer() { explorer.RefreshTree(); }

    QStringList Paths() const
    {
        QStringList paths;
        for (QTreeWidgetItemIterator item(&tree); *item; ++item)
            paths += GetTreeItemPath(*item, u'/', true);
        return paths;
    }

    QTreeWidgetItem* Item(QString path) const
    {
        if (QTreeWidgetItem* item = FindTreeItemByPath(tree, path.replace(u'/', u'\t')))
            return item;
        throw std::runtime_error("no item " + path.toStdString());
    }

    QPoint At(const QString& path) const
    {
        tree.scrollToItem(Item(path));
        return tree.visualItemRect(Item(path)).topLeft() + QPoint(25, 6);
    }

    bool Run(const QString& path, CommandId command)
    {
        tree.PrepareContextMenu(Item(path));
        return TheCommandRegistry().Execute(command, &tree.Commands());
    }

    void AddGroup(const QString& parent, const QString& name)
    {
        user.inputs = {name};
        Run(parent, PVTree::AddGroup);
    }

    void Drag(const QString& from, const QString& to)
    {
        QTest::mousePress(tree.viewport(), Qt::LeftButton, {}, At(from));
        QTest::mouseMove(tree.viewport(), At(to) + QPoint(20, 0));
        QTest::mouseRelease(tree.viewport(), Qt::LeftButton, {}, At(to));
    }

    std::shared_ptr<CProject> OpenSecondProject()
    {
        const QString path = program.example.Path("Other.pro");
        if (!QFile::exists(path))
            SaveProjectFileAs(project, path);
        const std::shared_ptr<CProject> other = OpenDocumentFile(path);
        explorer.RefreshTree();
        return other;
    }

    bool Shows(const QString& path) const
    {
        return QTest::qWaitFor([&] { return Paths().contains(path); }, 30000);
    }

    RunningProgram program;
    CProject& project = *program.project;
    ProjectExplorer& explorer = Connected<ProjectExplorer>();
    PVTree& tree = Control<PVTree>(program.Frame(), ProjectView::IdTree);
    ScriptedPrompts user;
};

} // namespace

TEST_F(Explorer, GroupsAreSortedRenamedRemovedAndKeptInTheFile)
{
    EXPECT_EQ(tree.PrepareContextMenu(Item("Standard")).size(), 1U);
    for (const char* name : {"Mill", "Yard", "Attic", "Oven", "MILL", ""})
        AddGroup("Standard", name);
    EXPECT_THAT(user.shown, ElementsAre("Item already exists!"));
    Drag("Standard/>Demo", "Standard/Oven");
    Drag("Standard/Oven", "Standard/Mill");
    Drag("Standard/Yard", "Standard/Mill/Oven/>Demo");
    ASSERT_TRUE(Run("Standard/Mill/Oven", PVTree::RenameGroup));
    auto* editor = tree.findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    QTest::keyClicks(editor, "Kiln");
    QTest::keyClick(editor, Qt::Key_Return);
    ASSERT_TRUE(Shows("Standard/Mill/Kiln") && QTest::qWaitFor([this] { return !tree.IsBusy(); }));

    QTest::keyClick(&tree, Qt::Key_F5);
    EXPECT_THAT(Paths(), ElementsAre("Standard", "Standard/Attic", "Standard/Mill", "Standard/Mill/Kiln",
                                     "Standard/Mill/Kiln/>Demo", "Standard/Yard"));
    Run("Standard/Mill", PVTree::RemoveGroup);
    EXPECT_THAT(Paths(), ElementsAre("Standard", "Standard/Attic", "Standard/Yard", "Standard/>Demo"));
}

TEST_F(Explorer, AClickActivatesAndAClosedProjectReturnsToItsPlace)
{
    const std::shared_ptr<CProject> other = OpenSecondProject();
    ASSERT_TRUE(other);
    AddGroup("Standard", "Hall");
    Drag("Standard/>Other", "Standard/Hall");
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, At("Standard/Demo"));
    ASSERT_TRUE(Shows("Standard/>Demo"));
    EXPECT_FALSE(Run("Standard/>Demo", PVTree::CloseProject)) << "it is measuring";

    ASSERT_TRUE(Run("Standard/Hall/Other", PVTree::CloseProject));
    ASSERT_TRUE(QTest::qWaitFor([] { return ProjectDocuments().size() == 1; }, 30000));
    EXPECT_TRUE(Shows("Standard/>Demo"));
    AddGroup("Standard", "Yard");
    explorer.Rebuild();
    OpenSecondProject();
    EXPECT_TRUE(Shows("Standard/Hall/>Other"));
}

TEST_F(Explorer, ADoubleClickOpensTheWindowsOfAMeasuringProject)
{
    RunCommand(Cmd::CloseAllWindows);
    {
        const CommandLock busy;
        QTest::mouseDClick(tree.viewport(), Qt::LeftButton, {}, At("Standard/>Demo"));
        EXPECT_FALSE(FindViewOfKind(&project, WindowKind::Bar));
        EXPECT_TRUE(tree.PrepareContextMenu(Item("Standard")).empty());
    }
    QTest::mouseDClick(tree.viewport(), Qt::LeftButton, {}, At("Standard/>Demo"));
    EXPECT_TRUE(FindViewOfKind(&project, WindowKind::Bar));
    EXPECT_EQ(XTreeCtrl::GetItemImage(Item("Standard/>Demo")), int(PVImage::RunningProject));
}

TEST_F(Explorer, BatchGroupsOutlastChangesWhileTheirRootIsAbsent)
{
    ProjectTreeSettings{.entries = {{QUuid::createUuid(), {}, BatchRootId, "Batch manager\tLine", PVNodeKind::Group}}}
        .Save();
    explorer.Rebuild();
    AddGroup("Standard", "Hall");
    project.batch.linked = true;
    explorer.Rebuild();
    project.batch.linked = false;
    EXPECT_THAT(Paths(),
                ElementsAre("Standard", "Standard/Hall", "Batch manager", "Batch manager/Line", "Batch manager/>Demo"));
    Drag("Batch manager/Line", "Standard/Hall");
    EXPECT_TRUE(Paths().contains("Batch manager/Line"));
}

TEST_F(Explorer, AClientShowsTheGroupsOfItsServersAndTheSettingsDockIt)
{
    struct Servers : RemoteClient {
        bool IsServerConnected(int connection) override { return connection < 2; }
        std::optional<QByteArray> ZClientSendCommand(int connection, ZServCommand, const RemotePayload&) override
        {
            return connection == 0 ? std::optional(file) : std::nullopt;
        }
        QByteArray file;
    } servers;
    AddGroup("Standard", "Hall");
    servers.file = ReadTestFile(GetProjectTreeSettingsPath());
    QFile::remove(GetProjectTreeSettingsPath());
    const Connection<RemoteClient> connection(servers);
    ChangeSettings([](BaseConfigInfo& config) {
        config.general.operationMode = OperationMode::Client;
        config.general.explorerPosition = ExplorerPosition::DockedRight;
        config.remote.connections[0] = {true, "north", {}, {}};
    });
    ASSERT_TRUE(Shows("Server/north/Hall"));
    EXPECT_TRUE(tree.PrepareContextMenu(Item("Server/north/Hall")).empty());
    EXPECT_EQ(program.Frame().dockWidgetArea(program.Frame().findChild<QDockWidget*>()), Qt::RightDockWidgetArea);

    const MDIFrame* base = FindViewOfKind(&project, WindowKind::Base)->ParentFrame();
    EXPECT_FALSE(base->mask().isEmpty() || base->mask().intersects(base->rect()));
    ChangeSettings([](BaseConfigInfo& config) { config.general.explorerPosition = ExplorerPosition::Off; });
    explorer.Rebuild();
    EXPECT_FALSE(tree.isVisible());
    EXPECT_TRUE(base->mask().isEmpty());
}

TEST_F(Explorer, KeepsItsWidthWhileTheProcessWindowBesideItComesAndGoes)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.processMonitor.side = DockSide::Left; });
    StatusWindowBar& processWindow = TheStatusWindowBar();
    processWindow.FollowSettings();
    const auto width = [&] {
        QTest::qWait(50);
        return tree.width();
    };
    const int alone = width();
    for (int round = 0; round < 2; ++round) {
        processWindow.Open();
        EXPECT_EQ(width(), alone);
        EXPECT_EQ(processWindow.width(), Settings()->processMonitor.maxDockedSize);
        processWindow.Close();
        EXPECT_EQ(width(), alone);
    }
}
