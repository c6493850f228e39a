#include "app/commands/commands.h"
#include "app/core/main_window.h"
#include "app/frame/status_panes.h"
#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/settings/program/settings.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/main_menu.h"
#include "workbench/main/window_openers.h"

#include <QMenu>
#include <QToolBar>

#include <gmock/gmock.h>

namespace {

void RegisterPlainWindows(std::initializer_list<WindowKind> kinds)
{
    for (const WindowKind kind : kinds) {
        TheWindowRegistry().Register(kind, [](const WindowRequest& request) {
            auto view = std::make_unique<XView>(request.kind);
            view->SetProject(request.project);
            auto frame = std::make_unique<MDIFrame>();
            frame->SetView(std::move(view));
            return frame;
        });
    }
    HandleFeatureCommands();
}

class MainFrame : public testing::Test {
protected:
    bool IsOpen(WindowKind kind) const { return FindViewOfKind(program.project.get(), kind) != nullptr; }

    bool IsInMenu(TopMenu top, CommandId id) const
    {
        const QMenu* popup = dynamic_cast<MainMenu&>(*program.Frame().menuBar()).Popup(top);
        return popup && popup->actions().contains(TheCommandRegistry().Action(id));
    }

    RunningProgram program;
    CProject& project = *program.project;
    ScriptedPrompts user;
};

} // namespace

TEST_F(MainFrame, NamesTheMeasuringProjectAndFitsItsMenuToTheOperation)
{
    EXPECT_TRUE(program.Frame().isVisible());
    EXPECT_THAT(program.Frame().windowTitle().toStdString(), testing::MatchesRegex("ZELK 9.0 .*Project: !Demo.?"));
    EXPECT_TRUE(IsInMenu(TopMenu::Project, Cmd::SmartQuit));
    EXPECT_FALSE(IsInMenu(TopMenu::Project, Cmd::StartupSnapshot));
    EXPECT_FALSE(IsInMenu(TopMenu::BatchManager, Cmd::NewSession));

    ChangeSettings([](BaseConfigInfo& settings) {
        settings.general.operationMode = OperationMode::Client;
        settings.batch.managerMenu = true;
    });
    Connected<ProjectViews>().AddRecentFile("/plant/R&D.pro");
    EXPECT_FALSE(IsInMenu(TopMenu::Project, Cmd::SmartQuit));
    EXPECT_TRUE(IsInMenu(TopMenu::BatchManager, Cmd::NewSession));
    EXPECT_FALSE(IsInMenu(TopMenu::BatchManager, Cmd::StartSession));
    EXPECT_TRUE(IsInMenu(TopMenu::Project, Cmd::FirstRecentFile));
    EXPECT_EQ(TheCommandRegistry().Action(Cmd::FirstRecentFile)->text(), "&1 /plant/R&&D.pro");
}

TEST_F(MainFrame, DocksItsToolBarInFrontOfThoseThatComeAndGoWithTheWindows)
{
    QMainWindow& frame = program.Frame();
    QToolBar viewBar("View");
    viewBar.addAction("Zoom");
    Connected<FrameHost>().AddViewToolBar(&viewBar, {WindowKind::Numeric});
    viewBar.show();
    auto& main = *frame.findChild<QToolBar*>("MainToolbar");
    frame.addToolBar(Qt::TopToolBarArea, &main); // as dropping it behind the others does
    emit main.topLevelChanged(false);
    EXPECT_TRUE(QTest::qWaitFor([&] { return main.x() < viewBar.x(); }));
}

TEST_F(MainFrame, OpensTheMessageWindowWithinASmallScreen)
{
    program.Frame().resize(700, 500);
    ASSERT_TRUE(QTest::qWaitFor([] { return TheMDIClient()->viewport()->width() < 700; }));
    ASSERT_TRUE(RunCommand(Cmd::MessageWindow));
    const XView* view = FindViewOfKind(nullptr, WindowKind::Messages);
    ASSERT_TRUE(view);
    EXPECT_TRUE(TheMDIClient()->viewport()->rect().contains(view->ParentFrame()->geometry()));
}

TEST_F(MainFrame, ClosesWindowsByWhatTheyShow)
{
    using enum WindowKind;
    const auto kinds = {Base, Trend, Graph, ThermalAlarm, AlarmHistory};
    RegisterPlainWindows(kinds);
    for (const WindowKind kind : kinds)
        OpenProjectWindow(project, kind, WindowReuse::BringBack);
    EXPECT_EQ(OpenProjectWindow(project, Trend, WindowReuse::BringBack),
              FindViewOfKind(&project, Trend)->ParentFrame());
    // A trend inside another window is no window of its own.
    auto* embedded = new XView(Trend, FindViewOfKind(&project, AlarmHistory));
    embedded->SetProject(program.project);
    ASSERT_TRUE(RunCommand(Cmd::GlobalAlarmLog));
    ProjectViews& views = Connected<ProjectViews>();
    EXPECT_EQ(views.ActiveProject(), program.project);

    views.CloseLiveViews(project);
    EXPECT_FALSE(IsOpen(Trend));
    EXPECT_EQ(views.CountViews(project), 4);
    views.CloseDataViews(project);
    EXPECT_TRUE(IsOpen(AlarmHistory));
    EXPECT_EQ(views.CountViews(project), 2);

    ASSERT_TRUE(RunCommand(Cmd::CloseAllWindows));
    EXPECT_EQ(FindViewOfKind(nullptr, AlarmHistory), nullptr);
    EXPECT_TRUE(IsOpen(Base));
    EXPECT_EQ(views.CountViews(project), 1);
}

TEST_F(MainFrame, OpensTheConfigurationOnceAndNotWhileSomebodyElseHoldsIt)
{
    RegisterPlainWindows({WindowKind::Configuration});
    project.edit.configOpenTime = GetPerformanceSeconds();
    EXPECT_FALSE(Connected<MainWindow>().OpenConfigurationView(project));
    EXPECT_EQ(user.shown, QStringList{"Project is currently in use / modified by another system!"});

    project.edit.configOpenTime -= 1000; // a remote client that was lost
    EXPECT_TRUE(Connected<MainWindow>().OpenConfigurationView(project));
    EXPECT_TRUE(Connected<MainWindow>().OpenConfigurationView(project));
    EXPECT_EQ(FindViews(&project, WindowKind::Configuration).size(), 1U);
    EXPECT_EQ(Connected<MainWindow>().FindOpenEditor(), OpenEditor::Configuration);
}

TEST(StatusPanes, SumUpTheDownloadsAndNameTheOneThatRuns)
{
    DeviceInterfaceData& first = GetDevice(AddTestDevice(1));
    DeviceInterfaceData& second = GetDevice(AddTestDevice(1, {DeviceType::MODBUS, 2}));
    EXPECT_EQ(GetDownloadStatusText(100), "");
    first.gapCount = 2;
    first.firstGapTime = 160;
    second.gapCount = 1;
    second.firstGapTime = 130.5;
    EXPECT_EQ(GetDownloadStatusText(100), "Downloads: 3 (Start in 30s)");
    EXPECT_EQ(GetDownloadStatusText(200), "Downloads: 3 (Start in 0s)");
    second.downloadProgress = 40;
    EXPECT_EQ(GetDownloadStatusText(100), "MODBUS - 2-Downloading...40%   1/3");
}
