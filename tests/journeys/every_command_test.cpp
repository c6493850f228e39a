// Every command that a menu offers is given once, and whatever it opens is cancelled or closed again.

#include "app/commands/rules/rules.h"
#include "app/core/documents.h"
#include "app/core/shutdown.h"
#include "common/connector.h"
#include "common/system/program_folders.h"
#include "drivers/ir_demo/ir_demo_driver.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/hooks/batch_files.h"
#include "engine/project/change/take_over.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/file/project_file.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/explorer/project_tree_settings.h"
#include "engine/settings/program/settings.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/consumption/ui/manager_view.h"
#include "features/explorer/ui/project_view.h"
#include "features/plc_editor/plc_editor.h"
#include "features/plc_editor/ui/plc_editor_view.h"
#include "features/printing/paint/designer/layout_editor.h"
#include "features/printing/ui/designer/layout_view.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/config_commit.h"
#include "features/screens/design_editor.h"
#include "features/screens/ui/window/status_view.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "support/child_process.h"
#include "support/ui/impatient_user.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/menus/main_menu.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/project_explorer.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"

#include <QClipboard>
#include <QDialog>
#include <QHeaderView>
#include <QMenu>
#include <QRegularExpression>
#include <QToolBar>

#include <gmock/gmock.h>

#include <set>

namespace {

constexpr int Patience = 60000;

enum class Situation {
    NoProject,
    Stopped,
    Running
};

void PrintTo(Situation situation, std::ostream* out)
{
    *out << std::array{"NoProject", "AStoppedProject", "ARunningProject"}.at(static_cast<std::size_t>(situation));
}

struct Offer {
    CommandId id;
    QString path;
};

/// Those of its submenus too.
std::vector<QAction*> EntriesOf(const QMenu& menu)
{
    std::vector<QAction*> entries;
    for (QAction* action : menu.actions()) {
        if (action->menu())
            std::ranges::copy(EntriesOf(*action->menu()), std::back_inserter(entries));
        else if (!action->isSeparator() && !action->text().isEmpty())
            entries.push_back(action);
    }
    return entries;
}

void Collect(const QWidget& menu, const QString& path, std::vector<Offer>& items)
{
    for (const QAction* action : menu.actions()) {
        const QString name = path + " > " + action->text().remove(u'&');
        if (action->menu())
            Collect(*action->menu(), name, items);
        else if (const CommandId id = CommandRegistry::IdOf(*action))
            items.push_back({id, name});
    }
}

bool IsOn(CommandId id)
{
    return TheCommandRegistry().State(id).checked.value_or(false);
}

bool OpensWindow(CommandId id)
{
    const CommandId openers[] = {Cmd::ProjectConfiguration, Cmd::RecordedText,     Cmd::StandardTrend,
                                 Cmd::AnalogDigitalTrend,   Cmd::EventLog,         Cmd::ProjectAlarmLog,
                                 Cmd::GlobalAlarmLog,       Cmd::AlarmActionLog,   Cmd::AdministratorLog,
                                 Cmd::TextWindow,           Cmd::TrendWindow,      Cmd::LongTermTrendWindow,
                                 Cmd::SoloWindow,           Cmd::BarWindow,        Cmd::DAManager,
                                 Cmd::AlarmWindow,          Cmd::MessageWindow,    Cmd::Statistics,
                                 Cmd::DeviceConfiguration,  Cmd::PlcEditor,        Cmd::ImageWindow,
                                 Cmd::RecordedImage,        Cmd::ProfileWindow,    Cmd::RecordedProfile,
                                 Cmd::ResourceAnalyzer,     Cmd::ResourceReporter, Cmd::AuditTrail,
                                 Cmd::PrintLayout,          Cmd::ScreenEditor};
    return std::ranges::count(openers, id) > 0;
}

/// Those that give a command something to work on.
std::vector<CommandId> StepsBefore(CommandId id)
{
    static const std::map<CommandId, std::vector<CommandId>> steps{
        {Cmd::EditorSelectionMode, {Cmd::EditorAddLed}},
        {Cmd::EditorUndo, {Cmd::EditorCopyItem}},
        {Cmd::EditorRedo, {Cmd::EditorCopyItem, Cmd::EditorUndo}},
        {Cmd::EditorPaste, {Cmd::EditorCopy}},
        {LayoutView::Redo, {LayoutView::Undo}},
        {LayoutView::RemovePage, {LayoutView::AddPage}},
        {PLCEditorView::Undo, {PLCEditorView::Duplicate}},
        {PLCEditorView::Redo, {PLCEditorView::Duplicate, PLCEditorView::Undo}},
        {PLCEditorView::RemoveModule, {PLCEditorView::AddModule}},
        {GraphCmd::CursorOperations, {GraphCmd::Cursor1}},
    };
    const auto found = steps.find(id);
    return found == steps.end() ? std::vector<CommandId>() : found->second;
}

/// A choice that is made, or a view that is current and not zoomed. "Zoom" waits for the mouse, a copy for the paste,
/// and the PLC editor has no help of its own.
bool IsAlreadySo(const Offer& item)
{
    return IsOn(item.id) ||
           QStringList{"Update data", "Refresh", "Reset", "Zoom", "New plc program", "Time now"}.contains(
               item.path.section(" > ", -1)) ||
           item.path.endsWith("to clipboard") || item.path.endsWith("PLC editor... > Help");
}

class EveryCommand : public testing::TestWithParam<Situation> {
protected:
    void SetUp() override
    {
        AddCamera();
        // Enough for a time axis to be zoomed.
        const auto isSettled = [&] { return program.project->run.scanCount > 40 && TheCommandQueue().IsEmpty(); };
        ASSERT_TRUE(QTest::qWaitFor(isSettled, Patience));
        TheDAManager().RemoveProject(*program.project);
        FileBatchAndDrawScreen();
        program.project.reset();
        Arrange();
    }

    void FileBatchAndDrawScreen() const
    {
        TheAuditTrail().SetActive(true);
        TheAuditTrail().LogAction(AuditAction::UserEvent, {}, {});
        ChangeSettings([](BaseConfigInfo& settings) { settings.batch.managerMenu = true; });
        CProject& project = *program.project;
        project.settings.electronicRecords.database = database;
        project.channels[0].settings.comment = "Flow";
        SetGroupChannels(project, {}, std::vector{0, 1});
        project.settings.analyses = {{.name = "Gas"}};
        ReplaceScreens(project, {{MakeNewItem(SWItemType::Led, {10, 10, 40, 40}, 0)}, {{"One"}, {"Two"}}});
        ASSERT_EQ(SaveProjectFile(project), SaveResult::Saved);
        ASSERT_TRUE(Connected<BatchFiles>().MakeEresFile(project, {}, false));
        LayoutClipboard() = {{.type = LayoutItemType::TextField, .right = 50, .bottom = 10, .text = "Text"}};
        ThePLCClipboard() = {.items = {{.kind = PLC_ITEM_COMMENT, .comment = "Text", .rect = {10, 10, 90, 40}}}};
    }

    /// There are image windows for a thermal camera only.
    void AddCamera()
    {
        ASSERT_TRUE(QTest::qWaitFor([] { return TheCommandQueue().IsEmpty(); }, Patience));
        CProject& project = *program.project;
        TheDAManager().RemoveProject(project);
        ASSERT_TRUE(DeleteAllData(project));
        ProgramFolders folders = GetProgramFolders();
        folders.program = TestFolder();
        SetProgramFolders(folders);
        QDir().mkpath(TestPath("IRDemo"));
        QProcess::execute(ChildProcess::Python, {ProgramFolderOfBuild() + "/make_idf.py", TestPath("IRDemo/a.idf"),
                                                 "--size", "64x48", "--frames", "3"});
        DeviceInterfaceData& camera = GetDevice(1);
        SetDeviceIdentity(camera, {DeviceType::IRDEMO, 1});
        SetDeviceCount(2);
        SendDeviceCommand(DEV_CMD_SET_DEFAULTS, 1);
        camera.active = true;
        IRDemoDriver::SettingsOf(camera).fileName = "a.idf";
        IRDemoDriver::SettingsOf(camera).ReadHeader();
        UpdateAllDevices();
        const std::shared_ptr<ConfigSession> session = OpenConfigSession(project);
        ASSERT_TRUE(InsertChannels(*session, InsertPosition::Bottom, {.device = camera.Id()}));
        ASSERT_EQ(CommitConfiguration(*session), CommitResult::Saved);
        CloseConfigSession(*session);
        ASSERT_EQ(TheDAManager().Start({.project = &project, .unattended = true}), StartResult::Started);
    }

    /// The situation as it was, with no windows open.
    void Arrange()
    {
        if (IsOn(Cmd::LockMainFrame))
            RunCommand(Cmd::LockMainFrame);
        RunCommand(Cmd::EditorCancel);
        CloseAllViewsAndGlobalWindows();
        for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
            const bool isDemo = project->files.path.Get() == path && GetParam() != Situation::NoProject;
            const bool runsOn = isDemo && GetParam() == Situation::Running && project->run.state.Has(RunState::Polling);
            if (project->IsMeasuring() && !runsOn)
                TheDAManager().RemoveProject(*project);
            if (!isDemo)
                CloseProject(*project);
        }
        Settle();
        if (GetParam() == Situation::NoProject)
            return;
        const std::shared_ptr<CProject> project = GetActiveProject() ? GetActiveProject() : OpenDocumentFile(path);
        ASSERT_TRUE(project);
        if (GetParam() == Situation::Running && !project->IsMeasuring()) {
            ASSERT_EQ(TheDAManager().Start({.project = project.get(), .unattended = true}), StartResult::Started);
            ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 1; }, Patience));
        }
        Settle();
    }

    /// Until the tick has done what was left to it.
    static void Settle()
    {
        const auto isIdle = [] {
            return !IsCommandLocked() && TheCommandQueue().IsEmpty() && !QApplication::activeModalWidget();
        };
        QCoreApplication::processEvents();
        EXPECT_TRUE(QTest::qWaitFor(isIdle, Patience));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    /// What the user can see of the program's state, apart from what is drawn in the windows.
    QString Scene(CommandId id) const
    {
        QString scene;
        QDebug out(&scene);
        out << user.responses << IsOn(id) << program.Frame().windowTitle() << QGuiApplication::clipboard()->text()
            << QGuiApplication::clipboard()->image().size() << TheMDIClient()->activeSubWindow()
            << ScreenArea().cursor().shape();
        for (const std::shared_ptr<CProject>& project : ProjectDocuments())
            out << project->run.state.Has(RunState::Measuring) << project->run.state.Has(RunState::Polling);
        for (const QWidget* widget : QApplication::allWidgets()) {
            const bool isPart = qobject_cast<const QMdiSubWindow*>(widget) || qobject_cast<const QToolBar*>(widget);
            if (widget->isVisible() && (widget->isWindow() || isPart) && !qobject_cast<const QMenu*>(widget))
                out << static_cast<const void*>(widget) << widget->geometry();
        }
        return scene;
    }

    static QWidget& ScreenArea() { return TheStatusWindowBar().ProcessView().PageArea(); }

    static QImage ActivePicture()
    {
        QWidget* frame = TheMDIClient()->currentSubWindow();
        if (Connected<DockingBars>().IsScreenEditorOpen())
            frame = &TheStatusWindowBar().ProcessView();
        return frame ? frame->grab().toImage() : QImage();
    }

    void Give(const Offer& item, bool inWindow = false)
    {
        std::cout << qPrintable(item.path) << std::endl; // so that a crash or a hang names its command
        QGuiApplication::clipboard()->clear();
        const bool mayLeaveAllAsItIs = inWindow && IsAlreadySo(item);
        const QString scene = Scene(item.id);
        const QImage picture = inWindow ? ActivePicture() : QImage();
        EXPECT_TRUE(RunCommand(item.id));
        given.insert(item.id);
        const auto hasResponded = [&] { return Scene(item.id) != scene || (inWindow && ActivePicture() != picture); };
        EXPECT_TRUE(mayLeaveAllAsItIs || QTest::qWaitFor(hasResponded, Patience / 4))
            << qPrintable(item.path) << " does nothing";
        Settle();
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (window != &program.Frame())
                window->close();
        }
    }

    /// Where a right click may bring up a menu.
    struct Spot {
        explicit Spot(QWidget& widget) : widget(&widget), place(widget.rect().center()) {}
        Spot(QWidget& widget, QPoint place) : widget(&widget), place(place) {}

        QPointer<QWidget> widget;
        QPoint place;
    };

    static std::vector<Spot> SpotsInActiveWindow()
    {
        std::vector<Spot> spots;
        if (XView* view = ActiveXView()) {
            spots.emplace_back(*view);
            for (auto* list : view->findChildren<QAbstractItemView*>()) {
                if (list->isVisible())
                    spots.emplace_back(*list->viewport());
            }
        }
        return spots;
    }

    /// Every row of the project explorer, with a group, and of the batch database, and the minimised base windows.
    std::vector<Spot> SpotsBesideWindows()
    {
        Connected<BatchFiles>().OpenBatchDatabase(database);
        ProjectTreeSettings groups;
        groups.entries = {{QUuid::createUuid(), {}, StandardRootId, "Standard\tHall", PVNodeKind::Group}};
        groups.Save();
        Connected<ProjectExplorer>().Rebuild();
        std::vector<Spot> spots;
        for (const int id :
             std::initializer_list<int>{ProjectView::IdTree, BatchDatabaseView::IdTree, BatchDatabaseView::IdList}) {
            auto& rows = Control<QTreeView>(program.Frame(), id);
            rows.expandAll();
            for (QModelIndex row = rows.model()->index(0, 0); row.isValid(); row = rows.indexBelow(row))
                spots.emplace_back(*rows.viewport(), rows.visualRect(row).center());
        }
        for (XView* view : AllViews()) {
            if (view->viewKind == WindowKind::Base) {
                view->ParentFrame()->showMinimized();
                spots.emplace_back(*view->ParentFrame());
            }
        }
        return spots;
    }

    /// Gives the entry of that number in the context menu there. False when there is none.
    bool GiveContextEntry(const Spot& spot, std::size_t number, const QString& path)
    {
        const auto picture = [&spot] { return spot.widget ? spot.widget->grab().toImage() : QImage(); };
        bool exists = false;
        user.onMenu = [&](QMenu& menu) {
            const std::vector<QAction*> entries = EntriesOf(menu);
            exists = number < entries.size();
            if (!exists || !entries[number]->isEnabled())
                return;
            QAction& entry = *entries[number];
            chosen.insert(entry.text());
            const Offer item{CommandRegistry::IdOf(entry), path + " > " + entry.text().remove(u'&')};
            std::cout << qPrintable(item.path) << std::endl;
            const bool mayLeaveAllAsItIs =
                entry.isChecked() || IsAlreadySo(item) || item.path.endsWith("Restore toolbar");
            QGuiApplication::clipboard()->clear();
            const QString scene = Scene(item.id);
            const std::pair before(ActivePicture(), picture());
            entry.trigger();
            const auto hasResponded = [&] {
                return Scene(item.id) != scene || std::pair(ActivePicture(), picture()) != before;
            };
            EXPECT_TRUE(mayLeaveAllAsItIs || QTest::qWaitFor(hasResponded, Patience / 4))
                << qPrintable(item.path) << " does nothing";
        };
        QTest::mouseClick(spot.widget, Qt::RightButton, {}, spot.place);
        QContextMenuEvent event(QContextMenuEvent::Mouse, spot.place, spot.widget->mapToGlobal(spot.place));
        QApplication::sendEvent(spot.widget, &event);
        if (QApplication::activePopupWidget())
            EXPECT_TRUE(QTest::qWaitFor([] { return !QApplication::activePopupWidget(); }, Patience));
        user.onMenu = {};
        Settle();
        return exists;
    }

    MainMenu& MenuBar() const { return static_cast<MainMenu&>(*program.Frame().menuBar()); }

    /// What only the active window offers. The editor of process screens has a toolbar instead of a menu.
    const QWidget* OwnMenu() const
    {
        const auto* editor = program.Frame().findChild<QToolBar*>("EditorToolbar");
        return editor->isVisible() ? editor : static_cast<const QWidget*>(MenuBar().OptionsMenu());
    }

    std::vector<Offer> MainMenuItems() const
    {
        std::vector<Offer> items;
        for (const QAction* popup : MenuBar().actions()) {
            if (popup->menu() != MenuBar().OptionsMenu())
                Collect(*popup->menu(), popup->text().remove(u'&'), items);
        }
        return items;
    }

    /// With OK in its first dialog, if it has one.
    void Confirm(CommandId id)
    {
        user.confirmsOnce = true;
        if (RunCommand(id))
            Settle();
        user.confirmsOnce = false;
    }

    /// The list of analyses has no menu, but leads to windows that have one.
    void OpenWindowOf(CommandId id)
    {
        Confirm(id);
        if (id != Cmd::ResourceAnalyzer)
            return;
        Control<XListCtrl>(*ActiveXView(), DefinitionListView::IdList).selectRow(0);
        Click(*ActiveXView(), DefinitionListView::IdRun);
        Settle();
    }

    /// Commands that tidy up need some disorder, and those for an item a selected one.
    void PrepareFor(const Offer& item)
    {
        if (item.id == Cmd::Cascade || item.id == Cmd::Tile || item.id == Cmd::CloseAllWindows) {
            RunCommand(Cmd::DeviceConfiguration);
            TheMDIClient()->currentSubWindow()->setGeometry(77, 55, 333, 222);
        } else if (item.path.contains(QRegularExpression("Restore.* toolbar"))) {
            for (QToolBar* bar : program.Frame().findChildren<QToolBar*>())
                bar->hide();
        }
        if (Connected<DockingBars>().IsScreenEditorOpen()) {
            Confirm(Cmd::EditorCancel);
            RunCommand(Cmd::ScreenEditor);
            QTest::mouseClick(&ScreenArea(), Qt::LeftButton, {}, {30, 30});
        }
        if (XView* view = ActiveXView()) {
            for (auto* list : view->findChildren<QAbstractItemView*>()) {
                if (list->isVisible() && !qobject_cast<QHeaderView*>(list) && list->model())
                    list->setCurrentIndex(list->model()->index(0, 0));
            }
        }
        for (const CommandId id :
             std::initializer_list<CommandId>{LayoutView::SelectMode, LayoutView::Paste, PLCEditorView::New,
                                              PLCEditorView::SelectMode, PLCEditorView::Paste})
            Confirm(id);
        for (const CommandId id : StepsBefore(item.id))
            Confirm(id);
        Settle();
    }

    RunningProgram program;
    const QString path = program.example.Path("Demo.pro");
    const QString database = program.example.Path("all.bdb");
    ImpatientUser user;
    std::set<CommandId> given;
    std::set<QString> chosen; ///< in context menus
};

TEST_P(EveryCommand, OfTheMainMenuDoesSomething)
{
    for (const Offer& item : MainMenuItems()) {
        PrepareFor(item);
        if (item.id == Cmd::SmartQuit || !IsEnabled(item.id))
            continue;
        Give(item);
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    EXPECT_THAT(given, testing::IsSupersetOf({Cmd::DeviceConfiguration, Cmd::MessageWindow, Cmd::Quit}));
    EXPECT_EQ(given.contains(Cmd::EventLog), GetParam() != Situation::NoProject);
    EXPECT_EQ(given.contains(Cmd::TextWindow), GetParam() == Situation::Running);

    ASSERT_FALSE(TheApp().Closing().IsClosingProjects()) << "every question was cancelled";
    user.confirmsOnce = true;
    ASSERT_TRUE(RunCommand(GetParam() == Situation::Running ? Cmd::SmartQuit : Cmd::Quit));
    EXPECT_TRUE(QTest::qWaitFor([] { return TheApp().Closing().IsFinished(); }, Patience));
    EXPECT_EQ(TheApp().Closing().IsSmartQuit(), GetParam() == Situation::Running);
}

TEST_P(EveryCommand, OfAWindowsOwnMenuDoesSomething)
{
    std::set<CommandId> served;
    for (const Offer& opener : MainMenuItems()) {
        const auto open = [&] { OpenWindowOf(opener.id); };
        if (!OpensWindow(opener.id) || !IsEnabled(opener.id))
            continue;
        open();
        std::vector<Offer> items;
        if (const QWidget* menu = OwnMenu())
            Collect(*menu, opener.path, items);
        given.clear();
        for (const Offer& item : items) {
            if (!OwnMenu())
                open();
            PrepareFor(item);
            // What an earlier command, such as a lock, has left disabled is enabled in a new window.
            if (!IsEnabled(item.id)) {
                ASSERT_NO_FATAL_FAILURE(Arrange());
                open();
                PrepareFor(item);
            }
            if (IsEnabled(item.id))
                Give(item, true);
        }
        if (!given.empty())
            served.insert(opener.id);
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    EXPECT_TRUE(served.contains(Cmd::DeviceConfiguration));
    if (GetParam() != Situation::NoProject)
        EXPECT_THAT(served, testing::IsSupersetOf({Cmd::StandardTrend, Cmd::RecordedText}));
    if (GetParam() == Situation::Running)
        EXPECT_THAT(served,
                    testing::IsSupersetOf({Cmd::TextWindow, Cmd::TrendWindow, Cmd::SoloWindow, Cmd::BarWindow}));
}

TEST_P(EveryCommand, OfAContextMenuDoesSomething)
{
    std::set<CommandId> served;
    for (const Offer& opener : MainMenuItems()) {
        if (!OpensWindow(opener.id) || !IsEnabled(opener.id))
            continue;
        const auto open = [&] {
            OpenWindowOf(opener.id);
            return ActiveXView() ? ActiveXView()->viewKind : WindowKind::Base;
        };
        const WindowKind kind = open();
        if (kind == WindowKind::Base)
            continue;
        const auto spots = [&] {
            if (!ActiveXView() || ActiveXView()->viewKind != kind)
                open();
            return SpotsInActiveWindow();
        };
        for (std::size_t spot = 0; spot < spots().size(); ++spot) {
            std::size_t entry = 0;
            while (spot < spots().size() && GiveContextEntry(spots()[spot], entry, opener.path))
                ++entry;
            if (entry > 0)
                served.insert(opener.id);
        }
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    if (GetParam() == Situation::Running)
        EXPECT_THAT(served,
                    testing::IsSupersetOf({Cmd::TextWindow, Cmd::SoloWindow, Cmd::BarWindow, Cmd::ImageWindow}));
}

TEST_P(EveryCommand, OfAContextMenuBesideTheWindowsDoesSomething)
{
    std::size_t entry = 0;
    std::vector<Spot> spots = SpotsBesideWindows();
    for (std::size_t spot = 0; spot < spots.size(); spots = SpotsBesideWindows()) {
        const bool exists = GiveContextEntry(spots[spot], entry, QString("Spot %1").arg(spot));
        entry = exists ? entry + 1 : 0;
        spot += exists ? 0 : 1;
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    EXPECT_THAT(chosen, testing::IsSupersetOf({"Rename group...", "Load batch"}));
    EXPECT_EQ(chosen.contains("Close project"), GetParam() == Situation::Stopped);
}

INSTANTIATE_TEST_SUITE_P(With, EveryCommand,
                         testing::Values(Situation::NoProject, Situation::Stopped, Situation::Running),
                         testing::PrintToStringParamName());

} // namespace
