// Every command that a menu offers is given once, and whatever it opens is cancelled or closed again.

#include "app/commands/rules/rules.h"
#include "app/core/documents.h"
#include "app/core/shutdown.h"
#include "common/connector.h"
#include "common/system/program_folders.h"
#include "drivers/ir_demo/ir_demo_driver.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/queues/command_queue.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/config_commit.h"
#include "support/child_process.h"
#include "support/ui/impatient_user.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/main_menu.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"

#include <QClipboard>
#include <QDialog>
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

bool OpensWindow(CommandId id)
{
    const CommandId openers[] = {Cmd::ProjectConfiguration, Cmd::RecordedText,    Cmd::StandardTrend,
                                 Cmd::AnalogDigitalTrend,   Cmd::EventLog,        Cmd::ProjectAlarmLog,
                                 Cmd::GlobalAlarmLog,       Cmd::AlarmActionLog,  Cmd::AdministratorLog,
                                 Cmd::TextWindow,           Cmd::TrendWindow,     Cmd::LongTermTrendWindow,
                                 Cmd::SoloWindow,           Cmd::BarWindow,       Cmd::DAManager,
                                 Cmd::AlarmWindow,          Cmd::MessageWindow,   Cmd::Statistics,
                                 Cmd::DeviceConfiguration,  Cmd::PlcEditor,       Cmd::ImageWindow,
                                 Cmd::RecordedImage,        Cmd::ProfileWindow,   Cmd::RecordedProfile,
                                 Cmd::ResourceAnalyzer,     Cmd::ResourceReporter};
    return std::ranges::count(openers, id) > 0;
}

/// A choice that is made, or a view that is current and not zoomed. "Zoom" waits for the mouse, and the PLC editor has
/// no help of its own.
bool IsAlreadySo(const Offer& item)
{
    return TheCommandRegistry().State(item.id).checked.value_or(false) ||
           QStringList{"Update data", "Reset", "Zoom", "New plc program"}.contains(item.path.section(" > ", -1)) ||
           item.path.endsWith("PLC editor... > Help");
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
        program.project.reset();
        Arrange();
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
        if (TheCommandRegistry().State(Cmd::LockMainFrame).checked.value_or(false))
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
        out << user.responses << TheCommandRegistry().State(id).checked.value_or(false) << program.Frame().windowTitle()
            << QGuiApplication::clipboard()->text() << QGuiApplication::clipboard()->image().size()
            << TheMDIClient()->activeSubWindow();
        for (const std::shared_ptr<CProject>& project : ProjectDocuments())
            out << project->run.state.Has(RunState::Measuring) << project->run.state.Has(RunState::Polling);
        for (const QWidget* widget : QApplication::allWidgets()) {
            const bool isPart = qobject_cast<const QMdiSubWindow*>(widget) || qobject_cast<const QToolBar*>(widget);
            if (widget->isVisible() && (widget->isWindow() || isPart) && !qobject_cast<const QMenu*>(widget))
                out << static_cast<const void*>(widget) << widget->geometry();
        }
        return scene;
    }

    static QImage ActivePicture()
    {
        QWidget* frame = TheMDIClient()->currentSubWindow();
        return frame ? frame->grab().toImage() : QImage();
    }

    void Give(const Offer& item, bool inWindow = false)
    {
        std::cout << qPrintable(item.path) << std::endl; // so that a crash or a hang names its command
        PrepareFor(item);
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

    /// What a right click can meet in the active window.
    static std::vector<QWidget*> ContextTargets()
    {
        std::vector<QWidget*> targets;
        if (XView* view = ActiveXView()) {
            targets.push_back(view);
            for (auto* list : view->findChildren<QAbstractItemView*>()) {
                if (list->isVisible())
                    targets.push_back(list->viewport());
            }
        }
        return targets;
    }

    /// Gives the entry of that number in the widget's context menu. False when there is none.
    bool GiveContextEntry(QWidget& target, std::size_t number, const QString& path)
    {
        bool exists = false;
        user.onMenu = [&](QMenu& menu) {
            const std::vector<QAction*> entries = EntriesOf(menu);
            exists = number < entries.size();
            if (!exists || !entries[number]->isEnabled())
                return;
            QAction& entry = *entries[number];
            const Offer item{CommandRegistry::IdOf(entry), path + " > " + entry.text().remove(u'&')};
            std::cout << qPrintable(item.path) << std::endl;
            const bool mayLeaveAllAsItIs =
                entry.isChecked() || IsAlreadySo(item) || item.path.endsWith("Restore toolbar");
            QGuiApplication::clipboard()->clear();
            const QString scene = Scene(item.id);
            const QImage picture = ActivePicture();
            entry.trigger();
            EXPECT_TRUE(
                mayLeaveAllAsItIs ||
                QTest::qWaitFor([&] { return Scene(item.id) != scene || ActivePicture() != picture; }, Patience / 4))
                << qPrintable(item.path) << " does nothing";
        };
        const QPoint place = target.rect().center();
        QContextMenuEvent event(QContextMenuEvent::Mouse, place, target.mapToGlobal(place));
        QApplication::sendEvent(&target, &event);
        if (QApplication::activePopupWidget())
            EXPECT_TRUE(QTest::qWaitFor([] { return !QApplication::activePopupWidget(); }, Patience));
        user.onMenu = {};
        Settle();
        return exists;
    }

    MainMenu& MenuBar() const { return static_cast<MainMenu&>(*program.Frame().menuBar()); }

    std::vector<Offer> MainMenuItems() const
    {
        std::vector<Offer> items;
        for (const QAction* popup : MenuBar().actions()) {
            if (popup->menu() != MenuBar().OptionsMenu())
                Collect(*popup->menu(), popup->text().remove(u'&'), items);
        }
        return items;
    }

    /// Commands that tidy up need some disorder.
    void PrepareFor(const Offer& item)
    {
        if (item.id == Cmd::Cascade || item.id == Cmd::Tile || item.id == Cmd::CloseAllWindows) {
            RunCommand(Cmd::DeviceConfiguration);
            TheMDIClient()->currentSubWindow()->setGeometry(77, 55, 333, 222);
        } else if (item.path.contains(QRegularExpression("Restore.* toolbar"))) {
            for (QToolBar* bar : program.Frame().findChildren<QToolBar*>())
                bar->hide();
        }
        Settle();
    }

    RunningProgram program;
    const QString path = program.example.Path("Demo.pro");
    ImpatientUser user;
    std::set<CommandId> given;
};

TEST_P(EveryCommand, OfTheMainMenuDoesSomething)
{
    for (const Offer& item : MainMenuItems()) {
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
        const auto open = [&] {
            user.confirmsOnce = true;
            RunCommand(opener.id);
            Settle();
            user.confirmsOnce = false;
        };
        if (!OpensWindow(opener.id) || !IsEnabled(opener.id))
            continue;
        open();
        std::vector<Offer> items;
        if (const QMenu* options = MenuBar().OptionsMenu())
            Collect(*options, opener.path, items);
        given.clear();
        for (const Offer& item : items) {
            if (!MenuBar().OptionsMenu())
                open();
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
            user.confirmsOnce = true;
            RunCommand(opener.id);
            Settle();
            user.confirmsOnce = false;
            return ActiveXView() ? ActiveXView()->viewKind : WindowKind::Base;
        };
        const WindowKind kind = open();
        if (kind == WindowKind::Base)
            continue;
        const auto targets = [&] {
            if (!ActiveXView() || ActiveXView()->viewKind != kind)
                open();
            return ContextTargets();
        };
        for (std::size_t target = 0; target < targets().size(); ++target) {
            std::size_t entry = 0;
            while (target < targets().size() && GiveContextEntry(*targets()[target], entry, opener.path))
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

INSTANTIATE_TEST_SUITE_P(With, EveryCommand,
                         testing::Values(Situation::NoProject, Situation::Stopped, Situation::Running),
                         testing::PrintToStringParamName());

} // namespace
