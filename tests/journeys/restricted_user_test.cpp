// The user administration is switched on, a user with few rights tries every road to what he was not granted, and the
// audit trail's file tells what was done.

#include "support/ui/user_pages.h"

#include "app/frame/status_panes.h"
#include "common/format.h"
#include "engine/audit/audit_reader.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/startup/program_paths.h"
#include "features/acquisition_manager/ui/manager_window.h"
#include "features/alarms/ui/history/alarm_history_view.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/audit_window/ui/audit_trail_window.h"
#include "features/device_manager/ui/dm_view.h"
#include "features/explorer/ui/project_view.h"
#include "features/explorer/ui/pv_tree.h"
#include "features/plc_editor/ui/plc_editor_frame.h"
#include "features/user_admin/ui/users/admin_page.h"
#include "support/ui/login_steps.h"
#include "support/ui/running_program.h"
#include "toolkit/dialogs/dismiss_dialog.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/main_menu.h"
#include "workbench/main/command_dialogs.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"

#include <QMenuBar>
#include <QMimeData>
#include <QToolBar>

namespace {

constexpr int Patience = 60000;
const DialogDriver::Step AsAdministrator = LogIn("Administrator", "", "BossWord1");
const DialogDriver::Step AsAnna = LogIn("Anna", "", "AnnaWord1");

QMainWindow& Frame()
{
    return *qobject_cast<QMainWindow*>(TheToolkitContext().mainFrame);
}

void WaitForQueuedWork()
{
    EXPECT_TRUE(QTest::qWaitFor([] { return TheCommandQueue().IsEmpty(); }, Patience));
}

// Gestures.

/// Through the window, as the desktop's input comes, so that modality and the program's filters have their say.
void ClickOnFrame(const QWidget& part, QPoint place)
{
    QTest::mouseClick(Frame().windowHandle(), Qt::LeftButton, {}, part.mapTo(&Frame(), place));
}

void ClickToolButton(CommandId id)
{
    TheCommandRegistry().UpdateToolBarStates();
    const QWidget* button =
        Frame().findChild<QToolBar*>("MainToolbar")->widgetForAction(TheCommandRegistry().Action(id));
    ClickOnFrame(*button, button->rect().center());
}

void ClickPane(StatusPanes::Pane pane)
{
    const auto& bar = dynamic_cast<StatusPanes&>(*Frame().statusBar());
    ClickOnFrame(bar, bar.GetItemRect(pane).center());
}

void PressControl(Qt::Key key)
{
    QTest::keyClick(Frame().windowHandle(), key, Qt::ControlModifier);
}

void ClickEntry(QMenu& popup, CommandId id)
{
    const QPointer<QMenu> menu = &popup;
    const QList<QAction*> entries = menu->actions();
    const auto entry = std::ranges::find(entries, id, [](QAction* action) { return CommandRegistry::IdOf(*action); });
    if (entry != entries.end())
        QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(*entry).center());
    else
        ADD_FAILURE() << "the menu lacks " << id;
    if (menu)
        menu->close();
}

void ChooseInMainMenu(CommandId id)
{
    for (QObject* holder : TheCommandRegistry().Action(id)->associatedObjects()) {
        if (auto* menu = qobject_cast<QMenu*>(holder)) {
            menu->popup({});
            return ClickEntry(*menu, id);
        }
    }
    ADD_FAILURE() << "no menu has " << id;
}

void ChooseInContextMenu(QAbstractItemView& list, const QModelIndex& item, CommandId id)
{
    const QPoint place = list.visualRect(item).center();
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, place);
    // Some menus wait for the choice, others return at once.
    bool chosen = false;
    QTimer hand;
    hand.callOnTimeout([&] {
        if (auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget())) {
            hand.stop();
            chosen = true;
            ClickEntry(*menu, id);
        }
    });
    hand.start(1);
    QContextMenuEvent event(QContextMenuEvent::Mouse, place, list.viewport()->mapToGlobal(place));
    QApplication::sendEvent(list.viewport(), &event);
    EXPECT_TRUE(QTest::qWaitFor([&] { return chosen; }, Patience));
}

void DoubleClick(QAbstractItemView& list, const QModelIndex& item)
{
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.visualRect(item).center());
    QTest::mouseDClick(list.viewport(), Qt::LeftButton, {}, list.visualRect(item).center());
}

void DropFile(const QString& path)
{
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(path)});
    QDragEnterEvent enter({}, Qt::CopyAction, &files, Qt::LeftButton, {});
    QDropEvent drop({}, Qt::CopyAction, &files, Qt::LeftButton, {});
    QApplication::sendEvent(&Frame(), &enter);
    QApplication::sendEvent(&Frame(), &drop);
}

QModelIndex FirstRow(const QAbstractItemView& list, const QModelIndex& parent = {})
{
    return list.model()->index(0, 0, parent);
}

std::vector<XView*> OpenViews()
{
    std::vector<XView*> views = AllViews();
    std::erase_if(views, [](const XView* view) { return !OwnFrameOf(*view); });
    return views;
}

/// Whether the gesture brings up a dialog or a window, which is closed again.
bool OpensSomething(const std::function<void()>& gesture)
{
    bool opened = false;
    QTimer watch;
    watch.callOnTimeout([&] { opened |= QApplication::activeModalWidget() && DismissDialog(); });
    watch.start(1);
    const std::vector<XView*> before = OpenViews();
    gesture();
    QApplication::processEvents();
    for (XView* view : OpenViews()) {
        if (std::ranges::count(before, view) == 0) {
            opened = true;
            if (view->viewKind != WindowKind::Base)
                view->ParentFrame()->close();
        }
    }
    return opened;
}

// The administrator's part.

void SwitchAdministrationOn()
{
    DialogDriver user;
    user.OnDialog([](QWidget& sheet) {
            ASSERT_TRUE(GoToPage(sheet, "Admin"));
            Type(ActivePage(sheet), ConfigAdminPage::IdPassword, "BossWord1");
            Type(ActivePage(sheet), ConfigAdminPage::IdVerification, "BossWord1");
            Click(ActivePage(sheet), ConfigAdminPage::IdAutoLogout);
            Click(sheet, IdOk);
        })
        .OnDialog(AsAdministrator);
    ChooseInMainMenu(Cmd::ProgramSettings);
}

void AddAnna()
{
    DialogDriver user;
    user.OnDialog([&](QWidget& sheet) {
        user.OnDialog(PressButton("Change settings"));
        ASSERT_TRUE(GoToPage(sheet, "Users"));
        user.OnDialog(EnterText("Lab"));
        UseMenu(sheet, "Users", "Insert &Group...");
        user.OnDialog([](QWidget& dialog) {
            Type(dialog, DialogUserLoginSettings::IdLoginName, "Anna");
            TypeUserPassword(dialog, "AnnaWord1", "AnnaWord1");
            Click(dialog, DialogUserLoginSettings::IdAllProjects);
            Click(dialog, IdOk);
        });
        UseMenu(sheet, "Lab", "Insert &User...");
        TickRight(sheet, Right::LogEvent);
        TickRight(sheet, Right::LoadWindowLayout);
        Click(sheet, IdOk);
    });
    ChooseInMainMenu(Cmd::ProgramSettings);
}

void HandOver(const DialogDriver::Step& login)
{
    DialogDriver user;
    user.OnDialog(login);
    ChooseInMainMenu(Cmd::Logout);
    EXPECT_TRUE(QTest::qWaitFor([] { return !GetActiveProject()->run.jobs.Has(ProjectJob::RightsChanged); }, Patience));
}

struct Road {
    const char* name;
    std::function<void()> gesture;
};

/// The administrator shows that each road does lead somewhere.
void ExpectOnlyForAdministrator(const std::vector<Road>& roads)
{
    for (const bool administrator : {false, true}) {
        HandOver(administrator ? AsAdministrator : AsAnna);
        for (const Road& road : roads)
            EXPECT_EQ(OpensSomething(road.gesture), administrator) << road.name;
    }
}

void TryWindowsThatWereLeftOpen()
{
    SetDeviceIdentity(GetDevice(DeviceCount()), {DeviceType::W750, 1});
    SetDeviceCount(DeviceCount() + 1);
    MDIFrame& plcEditor = *OpenPLCEditorFrame({.deviceIndex = DeviceCount() - 1});
    WriteTestFile(GetProgramPath(ProgramPath::GlobalAlarmsFolder) + "/2026_01.alm", {});
    ChooseInMainMenu(Cmd::GlobalAlarmLog);
    const XView* pastAlarms = FindOpenView<AlarmHistoryView>();
    ASSERT_TRUE(pastAlarms);
    for (const CommandId id : {Cmd::DAManager, Cmd::DeviceConfiguration, Cmd::AlarmWindow, Cmd::AuditTrail})
        ChooseInMainMenu(id);
    ASSERT_TRUE(FindOpenView<AuditTrailView>());
    QAbstractItemView& projects = FindManagerWindow()->List();
    QAbstractItemView& devices = FindOpenView<DMView>()->List();
    XListCtrl& alarms = FindOpenView<AlarmOnlineView>()->List();
    ASSERT_TRUE(QTest::qWaitFor([&] { return alarms.GetItemCount() > 0; }, Patience));

    ExpectOnlyForAdministrator({
        {"options menu",
         [&] {
             TheMDIClient()->ActivateFrame(*FindManagerWindow()->ParentFrame());
             projects.selectAll();
             QMenu& menu = *dynamic_cast<MainMenu&>(*Frame().menuBar()).OptionsMenu();
             menu.popup({});
             ClickEntry(menu, DAView::RemoveProject);
         }},
        {"double click", [&] { DoubleClick(devices, FirstRow(devices)); }},
        {"alarm list",
         [&] { QTest::mouseClick(alarms.viewport(), Qt::LeftButton, {}, alarms.GetCellRect(0, 0).center()); }},
        {"upload to a controller",
         [&] { TheCommandRegistry().Execute(PLCEditorView::Upload, &plcEditor.View()->Commands()); }},
    });
    EXPECT_FALSE(FindOpenView<AuditTrailView>());
    HandOver(AsAnna);
    EXPECT_FALSE(pastAlarms->isEnabled());
    HandOver(AsAdministrator);
    EXPECT_TRUE(pastAlarms->isEnabled());
    pastAlarms->ParentFrame()->close();
    plcEditor.close();
}

void TryALayout(CProject& project)
{
    Connected<WindowLayouts>().AddLayout(&project, "With alarms");
    ChooseInMainMenu(Cmd::CloseAllWindows);
    HandOver(AsAnna);
    {
        DialogDriver user;
        user.OnDialog([](QWidget& dialog) {
            auto& names = *dialog.findChild<QAbstractItemView*>();
            names.setCurrentIndex(names.model()->match(FirstRow(names), Qt::DisplayRole, "With alarms").value(0));
            Click(dialog, IdOk);
        });
        ClickToolButton(Cmd::SelectWindowLayout);
    }
    EXPECT_TRUE(FindOpenView<DMView>()) << "it is that layout";
    EXPECT_FALSE(FindOpenView<AlarmOnlineView>());
    const XView* trend = FindViewOfKind(&project, WindowKind::Trend);
    EXPECT_TRUE(trend && !trend->isEnabled()) << "to be looked at only";
}

void TryTheMainWindow(const QString& otherProject)
{
    auto& explorer = Control<PVTree>(Frame(), ProjectView::IdTree);
    ExpectOnlyForAdministrator({
        {"menu", [] { ChooseInMainMenu(Cmd::Stop); }},
        {"toolbar", [] { ClickToolButton(Cmd::Stop); }},
        {"Ctrl+O", [] { PressControl(Qt::Key_O); }},
        {"Ctrl+K", [] { PressControl(Qt::Key_K); }},
        {"run pane", [] { ClickPane(StatusPanes::Run); }},
        {"alarm pane", [] { ClickPane(StatusPanes::Alarm); }},
        {"close box", [] { Frame().close(); }},
        {"context menu of the explorer",
         [&] { ChooseInContextMenu(explorer, FirstRow(explorer, FirstRow(explorer)), PVTree::ConfigureProject); }},
        {"drag and drop", [&] { DropFile(otherProject); }},
    });
}

void LogAnEventAsAnna()
{
    HandOver(AsAnna);
    DialogDriver user;
    user.OnDialog([](QWidget& sheet) {
        EXPECT_EQ(dynamic_cast<ConfigSheet&>(sheet).GetPageCount(), 1);
        EXPECT_FALSE(Control(sheet, ConfigUserPage::IdSettings).isVisible());
        Click(sheet, IdCancel);
    });
    ChooseInMainMenu(Cmd::ProgramSettings);
    user.OnDialog([](QWidget& dialog) {
        Type(dialog, DialogLogEvent::IdText, "Filter changed");
        Click(dialog, IdOk);
    });
    ChooseInMainMenu(Cmd::LogUserEvent);
}

/// Tries the main window at the moment of the start at which it is enabled and the login has not been asked for yet.
class Intruder {
public:
    Intruder()
    {
        m_timer.callOnTimeout([this] { Try(); });
        m_timer.start(0);
    }

    std::optional<bool> gotIn;

private:
    void Try()
    {
        // The start waits for queued commands; these name no project and do nothing.
        while (TheCommandQueue().Commands().size() < 3)
            PostCommand({.code = MF_CMD_CLOSE_PROJECT_WINDOWS});
        if (!TheToolkitContext().mainFrame || !GetActiveProject() || !IsEnabled(Cmd::DAManager) ||
            !Frame().menuBar()->isEnabled())
            return;
        m_timer.stop();
        EXPECT_TRUE(IsLoginRequired() && !QApplication::activeModalWidget());
        gotIn = OpensSomething([] { ClickPane(StatusPanes::Run); });
    }

    QTimer m_timer;
};

void RestartAsAnna(const QStringList& arguments)
{
    ChangeUsers([](UserAdministration& all) { all = {}; });
    CZelkApp program;
    {
        DialogDriver user;
        const Intruder intruder;
        user.OnDialog([](QWidget& dialog) {
                const std::size_t views = OpenViews().size();
                ClickPane(StatusPanes::Run);
                ClickToolButton(Cmd::ProjectConfiguration);
                PressControl(Qt::Key_D);
                EXPECT_EQ(OpenViews().size(), views) << "behind the login dialog";
                AsAnna(dialog);
            })
            .OnMessage("You do not have the access rights");
        EXPECT_TRUE(program.InitInstance(arguments));
        EXPECT_EQ(intruder.gotIn, false);
        WaitForQueuedWork();
    }
    EXPECT_TRUE(FindViewOfKind(GetActiveProject().get(), WindowKind::Bar)) << "the start layout follows the login";
    EXPECT_FALSE(FindLoadedProject(arguments.last()));
    EXPECT_FALSE(OpensSomething([] { ClickToolButton(Cmd::Stop); }));
    program.ExitInstance();
}

/// "user: action text" of every record in the files.
QStringList StoredAuditTrail()
{
    QStringList lines;
    const auto records = ReadAuditTrail(
        {TheAuditTrail().Folder(), GetLocalTimeSeconds() - SecondsPerDay, GetLocalTimeSeconds() + SecondsPerDay});
    for (const AuditRecord& record : records.value()) {
        EXPECT_FALSE(record.modified);
        lines += Format("%s: %d %s", record.texts.user, record.action, record.texts.text).trimmed();
    }
    return lines;
}

} // namespace

TEST(RestrictedUser, IsRefusedByEveryRoadAndTheAuditTrailTellsWhatWasDone)
{
    QStringList restart;
    {
        const RunningProgram program;
        const QString other = program.example.Path("Other.pro");
        restart = {"zelk", "--ini", program.example.keyFile, "-X", other};
        SaveProjectFileAs(*program.project, other);
        WaitForQueuedWork();
        SwitchAdministrationOn();
        ASSERT_TRUE(IsAdministrator());
        AddAnna();

        ASSERT_NO_FATAL_FAILURE(TryWindowsThatWereLeftOpen());
        FindManagerWindow()->ParentFrame()->close();
        TryALayout(*program.project);
        LogAnEventAsAnna();
        TryTheMainWindow(other);
        EXPECT_TRUE(program.project->IsMeasuring());
        ASSERT_TRUE(FindLoadedProject(other));
        CloseProject(*FindLoadedProject(other));
        WaitForQueuedWork();
    }
    RestartAsAnna(restart);

    const QStringList trail = StoredAuditTrail();
    EXPECT_THAT(trail, testing::IsSupersetOf(QStringList{": 52 Admininstrator password changed",
                                                         "Administrator: 52 (Users) User/group <Anna> added"}));
    QStringList ofAnna = trail.filter("Anna: ");
    EXPECT_EQ(ofAnna.removeAll("Anna: 0"), 6) << "logins";
    EXPECT_EQ(ofAnna.removeAll("Anna: 1"), 5) << "logouts";
    EXPECT_THAT(ofAnna, testing::ElementsAre("Anna: 31 Filter changed"));
}
