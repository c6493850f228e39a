#include "common/time/clock.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "features/consumption/costs.h"
#include "features/consumption/definitions.h"
#include "features/consumption/ui/manager_view.h"
#include "features/consumption/ui/ra_view.h"
#include "features/window_layouts/ui/layout_dialogs.h"
#include "support/child_process.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/dialogs/request_dialog.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/lists/x_list_view.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"

#include <QDirIterator>

#include <gmock/gmock.h>

namespace {

constexpr int LongWait = 120'000;

} // namespace

TEST(ExportJourney, TheServiceExportsEveryScanWhenItStops)
{
    const ExampleFolder example("0.01");
    const std::shared_ptr<CProject> project = MakeProject();
    ASSERT_EQ(OpenProject(*project, example.Path("Demo.pro")), ProjectOpenResult::Opened);
    project->settings.automation.flags = AUTOMATION_EXPORT_AT_STOP;
    ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);

    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    ASSERT_TRUE(Eventually([&] { return !example.Data().isEmpty(); }));
    ASSERT_EQ(service.Terminate(), 0);

    QDirIterator files(example.folder, {"Demo_*.xls"}, QDir::Files, QDirIterator::Subdirectories);
    ASSERT_TRUE(files.hasNext());
    constexpr int HeaderLines = 2;
    EXPECT_EQ(ReadTestFile(files.next()).count("\r\n"), std::ssize(example.Recorded().blocks) + HeaderLines);
}

TEST(ExportJourney, AnalysesAndReportsOpenFromTheMenuAndAReportWritesItself)
{
    RunningProgram program;
    ScriptedPrompts user;
    CProject& project = *program.project;
    ASSERT_TRUE(QTest::qWaitFor([&] { return !program.example.Data().isEmpty(); }, LongWait));
    SetConsumptionCosts({"EUR", {{"Power", "", {{0, {{{true, 2, 0}, {}}}}}}}});
    StoreAnalysis(project, {}, {.name = "Gas", .range = RARange::Hour, .unit = RAUnit::Minutes});
    StoreReport(project, {},
                {.name = "Week",
                 .title = "Site",
                 .items = {{.text = "Hall", .formula = "21;50", .costType = "Power", .distributionGroup = 1},
                           {.channels = {{1}},
                            .text = "Laboratory",
                            .unit = "kWh",
                            .formula = "7",
                            .costType = "Power",
                            .distributionGroup = 1}},
                 .automatic = true,
                 .writeFile = true,
                 .exportFile = TestPath("week.csv")});

    ASSERT_TRUE(RunCommand(Cmd::ResourceAnalyzer));
    Click(*FindViewOfKind(&project, WindowKind::AnalysisManager), DefinitionListView::IdRun);
    ASSERT_TRUE(RunCommand(RAView::Earlier));
    ASSERT_TRUE(RunCommand(RAView::LockWindow));
    const auto monitor = [&] { return dynamic_cast<RAView*>(FindViewOfKind(&project, WindowKind::ResourceAnalysis)); };
    const TimeRange earlier = monitor()->Chart().period.range;
    const auto saveLayout = [&](const char* name, int answerWhetherTimesAreKept) {
        DialogDriver dialogs;
        dialogs
            .OnDialog([&](QWidget& dialog) {
                Type(dialog, DialogAddPWMLayout::IdName, name);
                Click(dialog, IdOk);
            })
            .OnMessage("resource analyzers", answerWhetherTimesAreKept);
        return RunCommand(Cmd::SaveWindowLayout);
    };
    ASSERT_TRUE(saveLayout("Cancelled", IdCancel) && saveLayout("Past", XReqDialog::IdFirst) &&
                saveLayout("Present", XReqDialog::IdSecond));
    Connected<WindowLayouts>().LoadWindowLayouts(project);
    EXPECT_FALSE(Connected<WindowLayouts>().LayoutNames(&project).contains("Cancelled"));
    for (const char* name : {"Past", "Present"}) {
        CloseViewsIf(&project, [](WindowKind kind) { return kind != WindowKind::Base; });
        ASSERT_TRUE(Connected<WindowLayouts>().ShowLayoutByName(&project, name));
        ASSERT_TRUE(monitor() && FindViewOfKind(&project, WindowKind::AnalysisManager));
        EXPECT_TRUE(monitor()->CurrentSettings().locked);
        EXPECT_EQ(monitor()->Chart().period.range.first == earlier.first, name == QString("Past"));
    }

    ASSERT_TRUE(RunCommand(Cmd::ResourceReporter));
    user.timeRanges = {{GetLocalTimeSeconds() - SecondsPerHour, GetLocalTimeSeconds()}};
    Click(*FindViewOfKind(&project, WindowKind::ReportManager), DefinitionListView::IdRun);
    auto* report = dynamic_cast<XListView*>(FindViewOfKind(&project, WindowKind::Report));
    ASSERT_TRUE(report);
    EXPECT_EQ(WithoutAlignMarks(report->List().GetCellText(0, 3)), "50 EUR");

    {
        const std::scoped_lock lock(project.history.lock);
        ScheduleInfo& schedule = project.settings.reports[0].schedule;
        schedule.intervalOn = true;
        schedule.Reset(GetLocalTimeSeconds() - SecondsPerHour);
        schedule.watchedSince = schedule.lastRun; // or it would pass over this hour
    }
    ASSERT_TRUE(QTest::qWaitFor([] { return QFile::exists(TestPath("week.csv")); }, LongWait));
    EXPECT_THAT(ReadTestFile(TestPath("week.csv")).toStdString(), testing::HasSubstr(";;50 EUR;"));
}
