// Every command that a menu offers is given once, and whatever it opens is cancelled or closed again.

#include "app/commands/rules/rules.h"
#include "app/core/documents.h"
#include "app/core/shutdown.h"
#include "common/connector.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "drivers/ir_demo/ir_demo_driver.h"
#include "drivers/kit/thermal/ui/camera_dialog.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/action_log.h"
#include "engine/hooks/admin_log.h"
#include "engine/hooks/batch_files.h"
#include "engine/project/change/take_over.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/daf/daf_list.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/project_file.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/project_explorer.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/explorer/project_tree_settings.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/users.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/analysis/time_measurement/time_measurement_file.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/consumption/ui/manager_view.h"
#include "features/consumption/ui/ra_view.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "features/explorer/ui/project_view.h"
#include "features/plc_editor/plc_editor.h"
#include "features/plc_editor/ui/plc_editor_view.h"
#include "features/printing/paint/designer/layout_editor.h"
#include "features/printing/ui/designer/layout_view.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/config_commit.h"
#include "features/project_editor/ui/grid/config_commands.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/screens/design_editor.h"
#include "features/screens/ui/window/status_view.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "features/thermal/ui/device_image_view.h"
#include "features/thermal/ui/thermo_view.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/window/graph_view.h"
#include "features/value_windows/ui/time_measurement/time_measurement_windows.h"
#include "features/window_layouts/ui/layout_dialogs.h"
#include "support/child_process.h"
#include "support/test_clock.h"
#include "support/ui/impatient_user.h"
#include "support/ui/running_program.h"
#include "support/ui/user_pages.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/menus/main_menu.h"
#include "workbench/groups/group_manager.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"
#include "workbench/project/group_dialogs.h"

#include <QClipboard>
#include <QDialog>
#include <QDockWidget>
#include <QHeaderView>
#include <QMenu>
#include <QRegularExpression>
#include <QScopedValueRollback>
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
                                 Cmd::PrintLayout,          Cmd::ScreenEditor,     Cmd::RunTimeMeasurement,
                                 Cmd::SystemInformation};
    return std::ranges::count(openers, id) > 0;
}

/// The commands that give another one something to work on.
std::map<CommandId, std::vector<CommandId>> StepsBefore()
{
    std::map<CommandId, std::vector<CommandId>> steps{
        {Cmd::EditorSelectionMode, {Cmd::EditorAddLed}},
        {Cmd::EditorUndo, {Cmd::EditorCopyItem}},
        {Cmd::EditorRedo, {Cmd::EditorCopyItem, Cmd::EditorUndo}},
        {Cmd::EditorPaste, {Cmd::EditorCopy}},
        {LayoutView::Redo, {LayoutView::Undo}},
        {LayoutView::RemovePage, {LayoutView::AddPage}},
        {PLCEditorView::New, {PLCEditorView::AddModule}},
        {PLCEditorView::Undo, {PLCEditorView::Duplicate}},
        {PLCEditorView::Redo, {PLCEditorView::Duplicate, PLCEditorView::Undo}},
        {PLCEditorView::RemoveModule, {PLCEditorView::AddModule}},
        {PLCEditorView::SelectMode, {PLCEditorView::AddComment}},
        {AlarmOnlineView::RemoveSettled, {AlarmOnlineView::ShowIndividual, AlarmOnlineView::AcknowledgeAll}},
        {ConfigCmd::Paste, {ConfigCmd::Copy}},
        {GraphCmd::XZoom, {GraphCmd::Reset}},
        {GraphCmd::XUnzoom, {GraphCmd::Reset, GraphCmd::XZoom}},
        {GraphCmd::Reset, {GraphCmd::XZoom}},
        {GraphCmd::NextZoom, {GraphCmd::PreviousZoom}},
        {GraphCmd::ShowHistory, {GraphCmd::AbsoluteTime}},
        {GraphCmd::CursorOperations, {GraphCmd::Cursor1}},
        {ThermoView::DeleteZone, {ThermoView::AddRectangle}},
        {ThermoView::DuplicateZone, {ThermoView::AddRectangle}},
        {RAView::Now, {RAView::Earlier}},
        {Cmd::StopSession, {Cmd::StartSession}},
    };
    for (const auto& [cursor, center] :
         {std::pair(GraphCmd::Cursor1, GraphCmd::CenterCursor1), {GraphCmd::Cursor2, GraphCmd::CenterCursor2}}) {
        // The recorded data may end at the center.
        const auto& [left, jumpLeft, jumpRight, right] = GraphCmd::CursorMoves[cursor == GraphCmd::Cursor2];
        // Among many scans, a step by one would not be seen.
        steps[left] =
            steps[jumpLeft] = {GraphCmd::Reset, GraphCmd::XZoom, GraphCmd::XZoom, GraphCmd::XZoom, cursor, center};
        steps[right] = steps[jumpRight] = steps[left];
        steps[right].push_back(jumpLeft);
        steps[jumpRight].push_back(jumpLeft);
    }
    return steps;
}

bool IsChoice(CommandId id)
{
    return TheCommandRegistry().State(id).checked.has_value();
}

/// A choice that is made gives way to the one beside it, so that it can be made again.
void Unmake(CommandId id, const std::vector<Offer>& menu)
{
    const auto place = std::ranges::find(menu, id, &Offer::id) - menu.begin();
    for (const auto beside : {place + 1, place - 1}) {
        if (IsOn(id) && beside >= 0 && beside < std::ssize(menu) && IsChoice(menu[beside].id))
            RunCommand(menu[beside].id);
    }
}

/// While it is stopped nothing is measured, and the live windows stand still.
class StoppableClock : public SkippingClock {
public:
    void SetStopped(bool stopped) { m_stoppedAt = stopped ? SkippingClock::UtcMilliseconds() : 0; }

    std::int64_t UtcMilliseconds() override
    {
        const std::int64_t stoppedAt = m_stoppedAt;
        return stoppedAt != 0 ? stoppedAt : SkippingClock::UtcMilliseconds();
    }

private:
    std::atomic<std::int64_t> m_stoppedAt = 0;
};

class EveryCommand : public testing::TestWithParam<Situation> {
protected:
    void SetUp() override
    {
        ChangeSettings([](BaseConfigInfo& settings) {
            settings.batch.managerMenu = true;
            settings.alarms.commentOnAcknowledge = false;
            settings.alarms.logging = {AlarmLogging::ProjectFile, AlarmLogging::GlobalFile};
        });
        AddCamera();
        // Enough for a time axis to be zoomed.
        const auto isSettled = [&] { return program.project->run.scanCount > 40 && TheCommandQueue().IsEmpty(); };
        ASSERT_TRUE(QTest::qWaitFor(isSettled, Patience));
        TheDAManager().RemoveProject(*program.project);
        FillWindows();
        CloseProject(*program.project);
        program.project.reset();
        Arrange();
    }

    /// Each gets something to show.
    void FillWindows()
    {
        CProject& project = *program.project;
        TheAuditTrail().SetActive(true);
        AddUserEvent(project, "Filled");
        TheMessageLog().AddMessage({.time = GetLocalTimeSeconds(), .text = "Filled"});
        ChangeUsers([](UserAdministration& users) { users.settings.adminLogToFile = true; });
        Connected<AdminLog>().AddAdminLogMessage("Filled");
        Connected<ActionLog>().SaveAlarmActionLog({.time = GetLocalTimeSeconds(), .message = "Filled"});
        EXPECT_TRUE(SaveTimeMeasurements(timers, std::vector{TMInfo{.active = true}}));
        project.settings.electronicRecords.database = database;
        project.channels[0].settings.comment = "Flow";
        SetGroupChannels(project, {}, std::vector{0, 1});
        project.settings.groups->children = {{.name = "Oven"}};
        project.settings.analyses = {{.name = "Gas"}};
        project.settings.reports = {{.name = "Week", .items = {{.channels = {{1}}}}}};
        project.channels[1].settings.display.Set(DisplayFlag::Digital);
        project.settings.longTermBuffer = {.enabled = true, .scanDivisor = 1};
        ReplaceScreens(project, {{MakeNewItem(SWItemType::Led, {10, 10, 40, 40}, 0)}, {{"One"}, {"Two"}}});
        FillLists(project);
        ASSERT_EQ(SaveProjectFile(project), SaveResult::Saved);
        ASSERT_TRUE(Connected<BatchFiles>().MakeEresFile(project, {}, false));
    }

    /// From which other commands choose.
    void FillLists(CProject& project)
    {
        RunCommand(Cmd::RecordedText);
        Connected<WindowLayouts>().AddLayout(nullptr, "All");
        user.onDialog = [](QDialog& dialog) { Type(dialog, DialogAddPWMLayout::IdName, "Any"); };
        Confirm(Cmd::SaveCommonLayout);
        EXPECT_TRUE(CreateDAFEntry(project, "Band", DAFReference::Envelope, {program.example.Path("Demo.dat")}));
        project.settings.dynamicAlarmFiles[0].zones.at(0).channels.at(5).checked = true;
        EXPECT_TRUE(SaveDAF(project, 0));
        project.settings.alarms.useDynamicAlarmFile = true;
        project.settings.alarms.dynamicAlarmFileIndex = 0;
        BatchSessionInfo session;
        session.file = program.example.Path("plant.bms");
        session.database = database;
        session.folder = program.example.Path("Batches");
        session.units.emplace_back().name = "Oven";
        session.masks.emplace_back();
        EXPECT_TRUE(TheBatchManager().Adopt(session));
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
        // These are not polled, but have setups and programs.
        SetDeviceIdentity(GetDevice(2), {DeviceType::MW100, 1});
        SetDeviceIdentity(GetDevice(3), {DeviceType::W750, 1});
        SetDeviceCount(4);
        SendDeviceCommand(DEV_CMD_SET_DEFAULTS, 1);
        camera.active = true;
        IRDemoDriver::SettingsOf(camera).fileName = "a.idf";
        IRDemoDriver::SettingsOf(camera).ReadHeader();
        IRDemoDriver::SettingsOf(camera).image.zones = {{}, {.kind = ZoneKind::Line, .x2 = 40, .y2 = 40}};
        UpdateAllDevices();
        const std::shared_ptr<ConfigSession> session = OpenConfigSession(project);
        ASSERT_TRUE(InsertChannels(*session, InsertPosition::Bottom, {.device = camera.Id()}));
        ASSERT_EQ(CommitConfiguration(*session), CommitResult::Saved);
        CloseConfigSession(*session);
        project.settings.zeroMeasurement = {.scanInterval = 1, .scanCount = 1};
        Confirm(Cmd::ReferenceMeasurement);
        const auto isMeasured = [&] { return !project.settings.zeroMeasurement.records.empty(); };
        ASSERT_TRUE(QTest::qWaitFor([&] { return isMeasured() && !project.IsMeasuring(); }, Patience));
        ASSERT_EQ(TheDAManager().Start({.project = &project, .unattended = true}), StartResult::Started);
    }

    /// The situation as it was, with no windows open.
    void Arrange()
    {
        clock.SetStopped(false);
        if (IsOn(Cmd::LockMainFrame))
            RunCommand(Cmd::LockMainFrame);
        RunCommand(Cmd::EditorCancel);
        TheBatchManager().Stop({}, {});
        // Those too that are locked or hold changes.
        for (const XView* view : AllViews()) {
            if (MDIFrame* frame = OwnFrameOf(*view); frame && view->viewKind != WindowKind::Base)
                frame->ForceClose();
        }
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
            ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 15; }, Patience)); // with an alarm
        }
        Settle();
        clock.SetStopped(GetParam() == Situation::Running);
    }

    /// Records more than the open windows show.
    void Scan(CProject& project)
    {
        const auto blocks = [&project] {
            UpdateDataFileInfo(project);
            return project.recorded.blockCount;
        };
        clock.SetStopped(false);
        const auto before = blocks();
        project.run.jobs.Set(ProjectJob::SaveNow);
        EXPECT_TRUE(QTest::qWaitFor([&] { return blocks() > before; }, Patience));
        clock.SetStopped(true);
    }

    /// Until the tick has done what was left to it.
    void Settle() const
    {
        const auto isIdle = [this] {
            return !IsCommandLocked() && TheCommandQueue().IsEmpty() && QApplication::activeModalWidget() == dialog;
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
            << IsEnabled(Cmd::EditorPaste) << LayoutClipboard().size() << ThePLCClipboard().items.size()
            << ChannelClipboard().size();
        for (const std::shared_ptr<CProject>& project : ProjectDocuments())
            out << project->run.state.Has(RunState::Measuring) << project->run.state.Has(RunState::Polling);
        for (const QWidget* widget : QApplication::allWidgets()) {
            const bool isPart = qobject_cast<const QMdiSubWindow*>(widget) || qobject_cast<const QToolBar*>(widget) ||
                                qobject_cast<const QDockWidget*>(widget);
            if (widget->isVisible() && (widget->isWindow() || isPart) && !qobject_cast<const QMenu*>(widget))
                out << static_cast<const void*>(widget) << widget->geometry();
            if (widget->isVisible() && widget->testAttribute(Qt::WA_SetCursor))
                out << widget->cursor().shape();
        }
        return scene;
    }

    static QWidget& ScreenArea() { return TheStatusWindowBar().ProcessView().PageArea(); }

    static QImage ActivePicture()
    {
        QWidget* frame = TheMDIClient()->currentSubWindow();
        if (Connected<DockingBars>().IsScreenEditorOpen())
            frame = &TheStatusWindowBar().ProcessView();
        TheCommandRegistry().UpdateToolBarStates();
        return frame ? frame->grab().toImage() : QImage();
    }

    /// Runs it, and waits for anything that the user can see, also in the `shown` widget.
    void ExpectResponse(const Offer& item, const std::function<void()>& run, const QPointer<QWidget>& shown = {})
    {
        std::cout << qPrintable(item.path) << std::endl; // so that a crash or a hang names its command
        QGuiApplication::clipboard()->clear();
        const auto look = [&] {
            return std::tuple(Scene(item.id), ActivePicture(), shown ? shown->grab().toImage() : QImage());
        };
        auto before = look();
        // Lists arrange their rows only after they were first drawn.
        const auto standsStill = [&] {
            QCoreApplication::processEvents();
            const auto last = std::exchange(before, look());
            return before == last;
        };
        EXPECT_TRUE(QTest::qWaitFor(standsStill, Patience)) << qPrintable(item.path);
        if (item.path.endsWith("Help"))
            clock.ahead += 2; // the same section does not open twice within a second
        run();
        EXPECT_TRUE(MayChangeNothing(item) || QTest::qWaitFor([&] { return look() != before; }, Patience / 4))
            << qPrintable(item.path) << " does nothing";
    }

    /// The data may be up to date, no alarm sounds, the camera has a fixed focus, and the PLC editor no help of its
    /// own.
    static bool MayChangeNothing(const Offer& item)
    {
        return (item.path.endsWith("Update data") && GetParam() != Situation::Running) ||
               item.path.contains(QRegularExpression("Focus nearer|Focus farer|Auto focus")) ||
               item.path.endsWith("Alarm sound off") || item.path.endsWith("PLC editor... > Help");
    }

    void Give(const Offer& item)
    {
        ExpectResponse(item, [&] { EXPECT_TRUE(RunCommand(item.id)); });
        Settle();
        given.insert(item.id);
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

    static std::vector<Spot> RowsOf(QTreeView& tree)
    {
        std::vector<Spot> rows;
        tree.expandAll();
        for (QModelIndex row = tree.model()->index(0, 0); row.isValid(); row = tree.indexBelow(row))
            rows.emplace_back(*tree.viewport(), tree.visualRect(row).center());
        return rows;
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
            std::ranges::copy(RowsOf(Control<QTreeView>(program.Frame(), id)), std::back_inserter(spots));
        }
        for (XView* view : AllViews()) {
            if (view->viewKind == WindowKind::Base) {
                view->ParentFrame()->showMinimized();
                spots.emplace_back(*view->ParentFrame());
            }
        }
        return spots;
    }

    /// Opens the context menu there, if there is one.
    void UseContextMenu(const Spot& spot, const std::function<void(const std::vector<QAction*>& entries)>& use)
    {
        // A trend has none while it is drawn.
        if (const auto* trend = dynamic_cast<const GraphView*>(spot.widget.data()))
            EXPECT_TRUE(QTest::qWaitFor([trend] { return !trend->State().redrawBusy; }, Patience));
        user.onMenu = [&use](QMenu& menu) { use(EntriesOf(menu)); };
        QTest::mouseClick(spot.widget, Qt::RightButton, {}, spot.place);
        QContextMenuEvent event(QContextMenuEvent::Mouse, spot.place, spot.widget->mapToGlobal(spot.place));
        QApplication::sendEvent(spot.widget, &event);
        if (QApplication::activePopupWidget())
            EXPECT_TRUE(QTest::qWaitFor([] { return !QApplication::activePopupWidget(); }, Patience));
        user.onMenu = {};
        Settle();
    }

    std::vector<Offer> ContextMenuAt(const Spot& spot, const QString& path)
    {
        std::vector<Offer> menu;
        UseContextMenu(spot, [&](const std::vector<QAction*>& entries) {
            for (const QAction* entry : entries)
                menu.push_back({CommandRegistry::IdOf(*entry), path + " > " + entry->text().remove(u'&')});
        });
        return menu;
    }

    /// The entry of that number, unless it is disabled.
    void GiveContextEntry(const Spot& spot, const std::vector<Offer>& menu, std::size_t number)
    {
        PrepareFor(menu[number], menu);
        UseContextMenu(spot, [&](const std::vector<QAction*>& entries) {
            QAction& entry = *entries.at(number);
            if (!entry.isEnabled())
                return;
            chosen.insert(entry.text());
            ExpectResponse(
                menu[number], [&entry] { entry.trigger(); }, spot.widget);
        });
    }

    MainMenu& MenuBar() const { return static_cast<MainMenu&>(*program.Frame().menuBar()); }

    /// What only the active window offers, in its menu and on its toolbars.
    std::vector<Offer> OwnItems(const QString& path) const
    {
        std::vector<Offer> items;
        if (const QMenu* menu = MenuBar().OptionsMenu())
            Collect(*menu, path, items);
        const QWidget* window = TheMDIClient()->currentSubWindow();
        for (const QToolBar* bar : program.Frame().findChildren<QToolBar*>()) {
            const bool isOwn =
                (window && window->isAncestorOf(bar)) ||
                !QStringList{"", "MainToolbar", "SideToolbar", "CustomToolBar"}.contains(bar->objectName());
            std::vector<Offer> buttons;
            if (isOwn && bar->isVisible())
                Collect(*bar, path, buttons);
            std::ranges::copy_if(buttons, std::back_inserter(items), [&](const Offer& button) {
                return std::ranges::find(items, button.id, &Offer::id) == items.end();
            });
        }
        return items;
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

    /// A way to a window that may have commands of its own.
    struct Opener {
        QString path;
        CommandId command;
        std::function<void()> open;
    };

    std::vector<Opener> WindowOpeners()
    {
        std::vector<Opener> openers;
        for (const Offer& item : MainMenuItems()) {
            if (OpensWindow(item.id) && IsEnabled(item.id))
                openers.push_back({item.path, item.id, [this, id = item.id] { Open(id); }});
        }
        // A camera that measures keeps its zones.
        if (GetParam() != Situation::Running)
            openers.push_back({"Camera", ThermoView::AddRectangle, [this] { OpenCamera(); }});
        return openers;
    }

    void Open(CommandId id)
    {
        if (id == Cmd::RunTimeMeasurement)
            user.onDialog = [this](QDialog& dialog) { dialog.findChild<QLineEdit*>()->setText(timers); };
        Confirm(id);
        if (id == Cmd::RunTimeMeasurement)
            EXPECT_EQ(Control<QListWidget>(*ActiveXView(), IdTMResultList).count(), 1);
        // Their lists have no menu, but lead to windows that have one.
        if (id == Cmd::ResourceAnalyzer || id == Cmd::ResourceReporter) {
            Control<XListCtrl>(*ActiveXView(), DefinitionListView::IdList).selectRow(0);
            user.confirmsOnce = true;
            Click(*ActiveXView(), DefinitionListView::IdRun);
            Settle();
            user.confirmsOnce = false;
        }
    }

    /// From the settings of the camera.
    void OpenCamera()
    {
        RunCommand(Cmd::DeviceConfiguration);
        user.onDialog = [](QDialog& dialog) { Click(dialog, CameraDialog::IdZones); };
        dynamic_cast<DMView&>(*ActiveXView()).onOpenDevice(1);
        const auto* view = dynamic_cast<const DeviceImageView*>(ActiveXView());
        EXPECT_TRUE(view && QTest::qWaitFor([view] { return view->IsStarted(); }, Patience));
    }

    /// To the front again, where a command may have closed it or opened another.
    static void Bring(const Opener& opener, WindowKind kind)
    {
        const std::vector<XView*> views = AllViews();
        const auto left = std::ranges::find_if(
            views, [kind](const XView* view) { return view->viewKind == kind && OwnFrameOf(*view); });
        if (opener.command == Cmd::ScreenEditor ? !Connected<DockingBars>().IsScreenEditorOpen() : left == views.end())
            opener.open();
        else if (ActiveKind() != kind)
            ActivateView(**left);
    }

    static WindowKind ActiveKind() { return ActiveXView() ? ActiveXView()->viewKind : WindowKind::None; }

    /// Recorded channels cannot be copied.
    static void MarkFormulas(ConfigSession& session)
    {
        for (const Channel& channel : session.Channels())
            session.SetMark(channel.number - 1, !channel.IsStored());
    }

    /// The first one for which the command is enabled, or else the first.
    static void SelectRowFor(CommandId id, QAbstractItemView& list)
    {
        const auto select = [&](int row) {
            list.setCurrentIndex(list.model()->index(row, 0));
            return IsEnabled(id);
        };
        int row = 0;
        while (row < list.model()->rowCount() && !select(row))
            ++row;
        if (row == list.model()->rowCount())
            select(0);
    }

    /// The user draws a band in the trend.
    static void ZoomInto(GraphView& trend)
    {
        const QPoint center = trend.State().screens.front().Plot().ToQRect().center();
        QTest::mousePress(&trend, Qt::LeftButton, Qt::AltModifier, center);
        QMouseEvent move(QEvent::MouseMove, center + QPoint(50, 0), trend.mapToGlobal(center), Qt::NoButton,
                         Qt::LeftButton, Qt::AltModifier);
        QApplication::sendEvent(&trend, &move);
        QTest::mouseRelease(&trend, Qt::LeftButton, Qt::AltModifier, center + QPoint(50, 0));
    }

    /// Commands that tidy up need some disorder, those for an item a selected one, and choices another one.
    void PrepareFor(const Offer& item, const std::vector<Offer>& menu)
    {
        LayoutClipboard() = {{.type = LayoutItemType::TextField, .right = 50, .bottom = 10, .text = "Text"}};
        ThePLCClipboard() = {.items = {{.kind = PLC_ITEM_COMMENT, .comment = "Text", .rect = {10, 10, 90, 40}}}};
        if (item.id == Cmd::Cascade || item.id == Cmd::Tile || item.id == Cmd::CloseAllWindows) {
            RunCommand(Cmd::DeviceConfiguration);
            TheMDIClient()->currentSubWindow()->setGeometry(77, 55, 333, 222);
        } else if (item.path.contains(QRegularExpression("Restore.* toolbar"))) {
            for (QToolBar* bar : program.Frame().findChildren<QToolBar*>())
                bar->hide();
        } else if (item.path.endsWith("Refresh")) {
            TheAuditTrail().LogAction(AuditAction::UserEvent, {}, {});
        } else if (item.path.endsWith("Update data") && GetParam() == Situation::Running) {
            Scan(*GetActiveProject());
        }
        if (item.id == ThermoView::Zoom && IsOn(ThermoView::FitToScreen))
            RunCommand(ThermoView::FitToScreen);
        if (auto* configuration = dynamic_cast<ConfigView*>(ActiveXView()))
            MarkFormulas(configuration->Session());
        if (Connected<DockingBars>().IsScreenEditorOpen()) {
            Confirm(Cmd::EditorCancel);
            RunCommand(Cmd::ScreenEditor);
            QTest::mouseClick(&ScreenArea(), Qt::LeftButton, {}, {30, 30});
        }
        if (XView* view = ActiveXView()) {
            for (auto* list : view->findChildren<QAbstractItemView*>()) {
                if (list->isVisible() && !qobject_cast<QHeaderView*>(list) && list->model())
                    SelectRowFor(item.id, *list);
            }
        }
        for (const CommandId id :
             std::initializer_list<CommandId>{LayoutView::SelectMode, LayoutView::Paste, PLCEditorView::New,
                                              PLCEditorView::SelectMode, PLCEditorView::Paste})
            Confirm(id);
        if (auto* trend = dynamic_cast<GraphView*>(ActiveXView());
            trend && (item.id == GraphCmd::PreviousZoom || item.id == GraphCmd::NextZoom) && !IsEnabled(item.id))
            ZoomInto(*trend);
        for (const CommandId id : steps[item.id]) {
            if (!IsOn(id))
                Confirm(id);
        }
        Unmake(item.id, menu);
        if (ActiveKind() == WindowKind::ThermalDevice && !IsOn(ThermoView::PauseImage))
            RunCommand(ThermoView::PauseImage);
        if (item.id == LayoutView::Copy)
            LayoutClipboard().clear();
        else if (item.id == PLCEditorView::Copy)
            ThePLCClipboard() = {};
        else if (item.id == ConfigCmd::Copy)
            ChannelClipboard().clear();
        Settle();
    }

    StoppableClock clock;
    RunningProgram program{"0.02"};
    const QString path = program.example.Path("Demo.pro");
    const QString database = program.example.Path("all.bdb");
    const QString timers = program.example.Path("Heat.tmf");
    ImpatientUser user;
    std::map<CommandId, std::vector<CommandId>> steps = StepsBefore();
    QWidget* dialog = nullptr; ///< the one in which the commands are given
    std::set<CommandId> given;
    std::set<QString> chosen; ///< in context menus
};

TEST_P(EveryCommand, OfTheMainMenuDoesSomething)
{
    for (const Offer& item : MainMenuItems()) {
        PrepareFor(item, {});
        if (item.id == Cmd::SmartQuit || !IsEnabled(item.id))
            continue;
        Give(item);
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    EXPECT_THAT(given, testing::IsSupersetOf({Cmd::DeviceConfiguration, Cmd::MessageWindow, Cmd::Quit}));
    EXPECT_EQ(given.contains(Cmd::EventLog), GetParam() != Situation::NoProject);
    EXPECT_EQ(given.contains(Cmd::TextWindow), GetParam() == Situation::Running);
    if (GetParam() == Situation::Stopped)
        EXPECT_THAT(given, testing::IsSupersetOf({Cmd::StopSession, Cmd::ReferenceFile, Cmd::AnalogDigitalTrend,
                                                  Cmd::EditDynamicAlarmFile, Cmd::CommonLayoutSettings,
                                                  Cmd::SelectMultiProjectLayout}));
    if (GetParam() == Situation::Running)
        EXPECT_THAT(given, testing::IsSupersetOf({Cmd::LongTermTrendWindow, Cmd::SuspendAlarmChecking}));

    ASSERT_FALSE(TheApp().Closing().IsClosingProjects()) << "every question was cancelled";
    user.confirmsOnce = true;
    ASSERT_TRUE(RunCommand(GetParam() == Situation::Running ? Cmd::SmartQuit : Cmd::Quit));
    EXPECT_TRUE(QTest::qWaitFor([] { return TheApp().Closing().IsFinished(); }, Patience));
    EXPECT_EQ(TheApp().Closing().IsSmartQuit(), GetParam() == Situation::Running);
}

TEST_P(EveryCommand, OfAWindowsOwnMenuDoesSomething)
{
    std::set<CommandId> served, givenAnywhere;
    for (const Opener& opener : WindowOpeners()) {
        opener.open();
        const WindowKind kind = ActiveKind();
        const std::vector<Offer> items = OwnItems(opener.path);
        const auto prepareFor = [&](const Offer& item) {
            Bring(opener, kind);
            PrepareFor(item, items);
        };
        given.clear();
        bool isNew = true;
        for (const Offer& item : items) {
            prepareFor(item);
            // What an earlier command, such as a lock, has left disabled is enabled in a new window.
            if (!IsEnabled(item.id) && !std::exchange(isNew, true)) {
                ASSERT_NO_FATAL_FAILURE(Arrange());
                prepareFor(item);
            }
            // That is enabled only while a trend is drawn.
            if (IsEnabled(item.id) && item.id != GraphCmd::Stop) {
                Give(item);
                isNew = false;
            }
        }
        if (!given.empty())
            served.insert(opener.command);
        givenAnywhere.merge(given);
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    EXPECT_THAT(givenAnywhere, testing::IsSupersetOf({DeviceCmd::SendSetup, DeviceCmd::QornEditor}));
    const bool isRunning = GetParam() == Situation::Running;
    EXPECT_THAT(served, testing::IsSupersetOf({Cmd::DeviceConfiguration, Cmd::MessageWindow, Cmd::SystemInformation,
                                               Cmd::GlobalAlarmLog, Cmd::AlarmActionLog, Cmd::AdministratorLog}));
    if (GetParam() != Situation::NoProject)
        EXPECT_THAT(served, testing::IsSupersetOf({Cmd::StandardTrend, Cmd::RecordedText, Cmd::RecordedImage,
                                                   Cmd::EventLog, Cmd::ResourceAnalyzer, Cmd::ResourceReporter}));
    EXPECT_EQ(givenAnywhere.contains(GraphCmd::NextZoom), GetParam() != Situation::NoProject);
    if (isRunning)
        EXPECT_THAT(served, testing::IsSupersetOf({Cmd::TextWindow, Cmd::TrendWindow, Cmd::SoloWindow, Cmd::BarWindow,
                                                   Cmd::ImageWindow, Cmd::AlarmWindow}));
    EXPECT_EQ(served.contains(ThermoView::AddRectangle), !isRunning);
}

TEST_P(EveryCommand, OfAContextMenuDoesSomething)
{
    std::set<CommandId> served;
    for (const Opener& opener : WindowOpeners()) {
        opener.open();
        const WindowKind kind = ActiveKind();
        if (!ActiveXView() || kind == WindowKind::Base)
            continue;
        const auto spots = [&] {
            Bring(opener, kind);
            return SpotsInActiveWindow();
        };
        for (std::size_t spot = 0; spot < spots().size(); ++spot) {
            const std::vector<Offer> menu = ContextMenuAt(spots()[spot], opener.path);
            for (std::size_t entry = 0; entry < menu.size() && spot < spots().size(); ++entry)
                GiveContextEntry(spots()[spot], menu, entry);
            if (!menu.empty())
                served.insert(opener.command);
        }
        ASSERT_NO_FATAL_FAILURE(Arrange());
    }
    if (GetParam() != Situation::NoProject)
        EXPECT_THAT(served, testing::IsSupersetOf({Cmd::StandardTrend, Cmd::RecordedText, Cmd::RecordedProfile,
                                                   Cmd::RecordedImage, Cmd::ResourceAnalyzer, Cmd::Statistics}));
    if (GetParam() == Situation::Running)
        EXPECT_THAT(served, testing::IsSupersetOf({Cmd::TextWindow, Cmd::TrendWindow, Cmd::SoloWindow, Cmd::BarWindow,
                                                   Cmd::ImageWindow, Cmd::ProfileWindow}));
}

TEST_P(EveryCommand, OfAContextMenuBesideTheWindowsDoesSomething)
{
    for (std::size_t spot = 0; spot < SpotsBesideWindows().size(); ++spot) {
        const std::vector<Offer> menu = ContextMenuAt(SpotsBesideWindows()[spot], QString("Spot %1").arg(spot));
        for (std::size_t entry = 0; entry < menu.size(); ++entry) {
            GiveContextEntry(SpotsBesideWindows()[spot], menu, entry);
            ASSERT_NO_FATAL_FAILURE(Arrange());
        }
    }
    EXPECT_THAT(chosen, testing::IsSupersetOf({"Rename group...", "Load batch"}));
    EXPECT_EQ(chosen.contains("Close project"), GetParam() == Situation::Stopped);
}

class EveryMenuInADialog : public EveryCommand {
protected:
    using TreeUser = std::function<void(QTreeWidget& tree)>;

    /// In the dialog that opens next, which is then cancelled.
    void InDialog(const std::function<void(QDialog&)>& use)
    {
        user.onDialog = [this, use](QDialog& opened) {
            const QScopedValueRollback<QWidget*> open(dialog, &opened);
            use(opened);
        };
    }

    /// The sheet comes back with its last page, which asks before the sheet is there.
    void WithUsers(const TreeUser& use)
    {
        user.onDialog = [&](QDialog& question) {
            InDialog([&](QDialog& sheet) { use(UserTreeOf(sheet)); });
            PressButton("Change settings")(question);
        };
        EXPECT_TRUE(RunCommand(Cmd::ProgramSettings));
        Settle();
    }

    void WithGroups(const TreeUser& use)
    {
        Confirm(Cmd::ProjectConfiguration);
        InDialog([&](QDialog& groups) { use(Control<GroupManager>(groups, GMDialog::IdTree)); });
        EXPECT_TRUE(RunCommand(ConfigCmd::GroupManager));
        Settle();
    }

    /// Each in a dialog of its own.
    void GiveEveryEntry(const QString& name, const std::function<void(const TreeUser&)>& withTree)
    {
        std::vector<std::vector<Offer>> menus;
        withTree([&](QTreeWidget& tree) {
            for (const Spot& row : RowsOf(tree))
                menus.push_back(ContextMenuAt(row, name));
        });
        for (std::size_t row = 0; row < menus.size(); ++row) {
            for (std::size_t entry = 0; entry < menus[row].size(); ++entry)
                withTree([&](QTreeWidget& tree) { GiveContextEntry(RowsOf(tree)[row], menus[row], entry); });
        }
    }
};

TEST_P(EveryMenuInADialog, DoesSomething)
{
    WriteTestUsers({MakeTestUser("Anna", "u7", "Secret1")}, [](UserAdministration& all) {
        all.userGroupRoot->subGroups = {{"Lab", {}, {}, {}}};
    });
    SetLoginSession({.loggedIn = true, .administratorSlot = 0});
    InDialog([this](QDialog& sheet) {
        user.onDialog = PressButton("Only display");
        EXPECT_TRUE(GoToPage(sheet, "Users"));
    });
    EXPECT_TRUE(RunCommand(Cmd::ProgramSettings));
    GiveEveryEntry("Users", [this](const TreeUser& use) { WithUsers(use); });
    GiveEveryEntry("Groups", [this](const TreeUser& use) { WithGroups(use); });
    EXPECT_THAT(chosen, testing::IsSupersetOf({"Copy settings from user...", "Rename Group...", "Rename", "&Remove"}));
}

class EveryCommandForASeriesOfFiles : public EveryCommand {};

TEST_P(EveryCommandForASeriesOfFiles, DoesSomething)
{
    CProject& project = *GetActiveProject();
    project.settings.autoFile.mode = AutoFileMode::Standard;
    project.settings.electronicRecords.enabled = true;
    ASSERT_EQ(TheDAManager().Start({.project = &project, .unattended = true}), StartResult::Started);
    ASSERT_TRUE(QTest::qWaitFor([&] { return project.run.scanCount > 10; }, Patience));
    TheDAManager().RemoveProject(project);
    for (const CommandId id :
         {Cmd::CompareAutoFiles, Cmd::SelectRecord, Cmd::NewDynamicAlarmFile, Cmd::ConvertToBatchFile})
        Give({id, QString::number(id)});
}

INSTANTIATE_TEST_SUITE_P(With, EveryMenuInADialog, testing::Values(Situation::Stopped),
                         testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(With, EveryCommandForASeriesOfFiles, testing::Values(Situation::Stopped),
                         testing::PrintToStringParamName());

INSTANTIATE_TEST_SUITE_P(With, EveryCommand,
                         testing::Values(Situation::NoProject, Situation::Stopped, Situation::Running),
                         testing::PrintToStringParamName());

} // namespace
