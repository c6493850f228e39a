#pragma once

#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/change/take_over.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/daf/daf_list.h"
#include "engine/project/file/project_file.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/interfaces/project_views.h"
#include "features/consumption/definitions.h"
#include "features/screens/design_editor.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "features/value_windows/ui/bar/bar_view.h"
#include "features/value_windows/ui/solo/solo_view.h"
#include "features/value_windows/ui/text/text_view.h"
#include "support/modbus_server.h"
#include "support/ui/printouts.h"
#include "support/ui/running_program.h"
#include "workbench/main/graph_window_options.h"
#include "workbench/main/window_openers.h"

#include <gmock/gmock.h>

/// The whole program inside the test's process, with a project of three channels that deliver 11, 22 and 33. Everything
/// that can name a channel names the second one.
class FullProject {
public:
    explicit FullProject(ModbusServer& meter)
        : program("0.05", {"--modbus", QString::number(meter.Port()), "--channels", "3"})
    {
        meter.SetHolding(0, {11, 22, 33});
        ChangeProject();
    }

    /// Starts it again in the folder where it was made.
    explicit FullProject(const ExampleFolder& folder) : program(folder) {}

    static bool Soon(const std::function<bool()>& condition) { return QTest::qWaitFor(condition, 60000); }

    void Record(int scans)
    {
        ASSERT_TRUE(Soon([&] { return project.run.scanCount > scans; }));
        Stop();
    }

    void Stop()
    {
        TheDAManager().RemoveProject(project);
        ASSERT_TRUE(Soon([this] { return !project.IsMeasuring(); }));
    }

    void Start()
    {
        ASSERT_EQ(TheDAManager().Start({.project = &project, .unattended = true}), StartResult::Started);
        ASSERT_TRUE(Soon([this] { return project.run.scanCount > 0; }));
    }

    void OpenWindows()
    {
        BarViewSettings bars;
        bars.items = {{.channel = 2}};
        const WindowHeadlines headlines{"Now $M(2)", {"Gas: $M(2)"}};
        OpenProjectWindow(project, WindowKind::Bar, WindowReuse::AlwaysNew,
                          LiveWindowOptions<BarViewSettings>{bars, headlines});
        const GraphSettings trend{.title = headlines.title, .infoBar = headlines.infoBar};
        OpenProjectWindow(project, WindowKind::Trend, WindowReuse::AlwaysNew, GraphWindowOptions{.settings = trend});
        SoloViewSettings solo;
        solo.channel = 1;
        solo.tiles = {1};
        OpenProjectWindow(project, WindowKind::Solo, WindowReuse::AlwaysNew,
                          LiveWindowOptions<SoloViewSettings>{solo, {}});
        TextViewSettings text;
        text.groupSelection = {1};
        text.groupSelectionValid = true;
        OpenProjectWindow(project, WindowKind::Text, WindowReuse::AlwaysNew,
                          LiveWindowOptions<TextViewSettings>{text, {}});
    }

    template <class View>
    const View& ViewOf(WindowKind kind)
    {
        const auto* view = dynamic_cast<const View*>(FindViewOfKind(&project, kind));
        return view ? *view : throw std::runtime_error("no such window");
    }

    template <class View>
    auto SettingsOf(WindowKind kind)
    {
        return ViewOf<View>(kind).CurrentSettings();
    }

    void ExpectWindowsOn(int number)
    {
        const QString value = QStringLiteral("$M(%1)").arg(number);
        const WindowHeadlines& bars = ViewOf<BarView>(WindowKind::Bar).Headlines();
        const auto& trend = ViewOf<GraphView>(WindowKind::Trend);
        for (const QString& title : {bars.title, trend.Frame()->customTitle})
            EXPECT_EQ(title, "Now " + value);
        for (const QString& text : {bars.infoBar.text, trend.State().infoBar.text})
            EXPECT_EQ(text, "Gas: " + value);
        EXPECT_EQ(SettingsOf<BarView>(WindowKind::Bar).items.at(0).channel, number);
        EXPECT_EQ(SettingsOf<SoloView>(WindowKind::Solo).tiles, std::vector{number - 1});
        EXPECT_EQ(SettingsOf<TextView>(WindowKind::Text).groupSelection, std::vector{number - 1});
    }

    void ExpectProjectOn(int number)
    {
        const ProjectSettings& settings = project.settings;
        EXPECT_EQ(settings.analyses.at(0).channels.positions, std::vector{number - 1});
        EXPECT_EQ(settings.reports.at(0).items.at(0).channels.positions, std::vector{number - 1});
        EXPECT_EQ(settings.tripLines.at(0).reference, number);
        EXPECT_EQ(settings.triggers.at(0).channelNumber, number);
        EXPECT_EQ(GetGroupChannels(project, {}), std::vector{number - 1});
        const AutomationSettings& automation = settings.automation;
        for (const std::vector<int>& channels : {automation.scheduledStatisticPrints[0].options.channels,
                                                 automation.alarmPrints[PrintAtStop].options.channels,
                                                 automation.scheduledAlarmPrints[0].options.channels})
            EXPECT_EQ(channels, std::vector{number});
        EXPECT_THAT(automation.graphicPrints[PrintAtStop].channels, testing::ElementsAre(number));
        for (const int item : {0, 1}) {
            const auto shown = [item] { return TheStatusWindowBar().FirstShownProjectList()->commands.at(item).text; };
            EXPECT_TRUE(Soon([&] { return shown().toDouble() == 22; })) << qPrintable(shown());
        }
        EXPECT_TRUE(Soon([&] { return project.channels.Find(number + 2)->run.current.value == 2200; }));
    }

    const RunningProgram program;
    CProject& project = *program.project;
    PdfPrinters printers;

private:
    void ChangeProject()
    {
        // The band of the dynamic alarm ends with this recording, and the test must be there by then.
        Record(300);
        ProjectSettings& settings = project.settings;
        ChangeMathString(project.channels[3], "X2*100");
        SetGroupChannels(project, {}, std::vector{1});
        StoreAnalysis(project, {}, {.name = "Gas", .channels = {{1}}});
        StoreReport(project, {}, {.name = "Week", .items = {{.channels = {{1}}}}});
        settings.tripLines = {{.reference = 2}};
        settings.triggers = {{.channelNumber = 2, .threshold = 1000, .kind = TriggerKind::Stop}};
        settings.automation.flags = AUTOMATION_STATISTIC_AT_STOP;
        settings.automation.statisticPrints[PrintAtStop] = {.selectedChannels = true, .channels = {2}};
        settings.automation.scheduledStatisticPrints[0].options = {.selectedChannels = true, .channels = {2}};
        settings.automation.graphicPrints[PrintAtStop] = {
            .channels = {2}, .channelSelection = GraphicPrintOptions::ChannelSelection::Listed};
        settings.automation.alarmPrints[PrintAtStop].options = {.selectedChannels = true, .channels = {2}};
        settings.automation.scheduledAlarmPrints[0].options = {.selectedChannels = true, .channels = {2}};
        SWItemInfo text = MakeNewItem(SWItemType::Text, {10, 10, 100, 20}, 0);
        text.mode = static_cast<int>(SWTextSource::Channel);
        text.channel = 2;
        SWItemInfo token = MakeNewItem(SWItemType::Text, {10, 40, 100, 20}, 0);
        token.text = "$M(2)";
        settings.screens = {{text, token}, {}};

        ASSERT_EQ(CreateDAFEntry(project, "Cure", DAFReference::OneFile, {project.files.dataFile}), 0);
        settings.dynamicAlarmFiles[0].zones.at(0).channels = {{}, {.checked = true, .percent = {}}};
        ASSERT_TRUE(SaveDAF(project, 0));
        settings.alarms.useDynamicAlarmFile = true;
        ASSERT_EQ(SaveProjectFile(project), SaveResult::Saved);
    }
};
