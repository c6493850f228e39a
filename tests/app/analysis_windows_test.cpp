#include "common/numbers/bit_buffer.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/program/settings.h"
#include "features/value_windows/paint/numeric/num_records.h"
#include "features/value_windows/paint/statistics/statistic_table.h"
#include "features/value_windows/ui/statistics/statistic_options_dialog.h"
#include "features/value_windows/ui/statistics/statistic_view.h"
#include "features/value_windows/ui/time_measurement/time_measurement_dialog.h"
#include "features/value_windows/ui/time_measurement/time_measurement_windows.h"
#include "features/window_layouts/ui/layout_dialogs.h"
#include "support/audit_lines.h"
#include "support/logged_in_user.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "workbench/groups/group_manager.h"
#include "workbench/main/window_openers.h"
#include "workbench/main/window_requests.h"
#include "workbench/windows/report_window.h"

#include <QDir>
#include <QPdfWriter>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

class AnalysisWindows : public testing::Test {
protected:
    /// Stopping puts them on the disk at once.
    void RecordSomeScans()
    {
        ASSERT_TRUE(QTest::qWaitFor([this] { return project.run.scanCount >= 4; }, 60000));
        const ScriptedPrompts user;
        TheDAManager().RemoveProject(project);
        ASSERT_TRUE(QTest::qWaitFor(
            [this] {
                UpdateDataFileInfo(project);
                return project.recorded.blockCount >= 3;
            },
            60000));
    }

    StatisticView* Statistics() const
    {
        return dynamic_cast<StatisticView*>(FindViewOfKind(&project, WindowKind::Statistics));
    }

    void OpenStatistics()
    {
        RecordSomeScans();
        DialogDriver user;
        user.OnDialog([](QWidget& timeRange) { Click(timeRange, IdOk); });
        ASSERT_TRUE(RunCommand(Cmd::Statistics));
    }

    RunningProgram program;
    CProject& project = *program.project;
};

} // namespace

TEST_F(AnalysisWindows, ASavedLayoutBringsBackTheStatisticsWindow)
{
    project.settings.groups = ChannelGroup{.name = "All", .guid = {}, .members = {}, .children = {}};
    project.settings.groups->children.push_back({"Oven", QUuid::createUuid(), {0b0110}, {}});
    OpenStatistics();
    ASSERT_TRUE(Statistics());
    const MultiFramePrintJob before = Statistics()->Job();
    EXPECT_GE(before.scanCount, 3);
    EXPECT_EQ(project.statistics.holders[0].scanCount, before.scanCount);
    ASSERT_TRUE(RunCommand(StatisticView::ShowGroups));
    ASSERT_TRUE(Control<GroupManager>(*Statistics(), StatisticView::IdGroupTree).SelectItemByPath("Oven"));
    Statistics()->ParentFrame()->Place({20, 30, 400, 200});
    const QRect place = Statistics()->ParentFrame()->geometry();
    {
        DialogDriver user;
        user.OnDialog([](QWidget& dialog) {
            Type(dialog, DialogAddPWMLayout::IdName, "Shift");
            Click(dialog, IdOk);
        });
        ASSERT_TRUE(RunCommand(Cmd::SaveWindowLayout));
    }
    ASSERT_TRUE(RunCommand(Cmd::CloseAllWindows));
    ASSERT_FALSE(Statistics());

    const ScriptedPrompts user; // The live windows of the layout need a measurement.
    Connected<WindowLayouts>().LoadWindowLayouts(project);
    Connected<WindowLayouts>().ShowLayoutByName(&project, "Shift");
    ASSERT_TRUE(Statistics());
    EXPECT_EQ(Statistics()->ParentFrame()->geometry(), place);
    EXPECT_EQ(Statistics()->Job().scanCount, before.scanCount);
    EXPECT_EQ(Statistics()->Job().results[0].mean, before.results[0].mean);
    const StatViewSettings settings = Statistics()->CurrentSettings();
    EXPECT_TRUE(settings.groupManagerShown);
    EXPECT_EQ(settings.groupPath, "Oven");
    EXPECT_THAT(settings.channels, ElementsAre(1, 2));
}

TEST_F(AnalysisWindows, StatisticOptionsBecomeTheDefaultsAndShapeExportAndPrintout)
{
    OpenStatistics();
    {
        DialogDriver user;
        user.OnDialog([](QWidget& dialog) {
            Click(dialog, DialogStatisticOptions::IdMinimum);
            Choose(dialog, DialogStatisticOptions::IdDecimals, "1");
            Click(dialog, IdOk);
        });
        ASSERT_TRUE(RunCommand(StatisticView::EditOptions));
    }
    EXPECT_FALSE(GetStatisticDefaults().minimum);
    EXPECT_EQ(GetStatisticDefaults().decimals, 2);

    ScriptedPrompts user;
    user.files = {{TestPath("out.xls")}};
    ASSERT_TRUE(RunCommand(StatisticView::Export));
    const QByteArray exported = ReadTestFile(TestPath("out.xls"));
    EXPECT_EQ(exported.count('\n'), 2 + 12);
    EXPECT_TRUE(exported.contains("Time of maximum") && !exported.contains("Time of minimum"));

    MultiFramePrintJob job = Statistics()->Job();
    const auto pagesOf = [&](int channels) {
        while (project.channels.Count() < channels)
            project.channels.Append({});
        job.channelSelection.assign(channels, true);
        QPdfWriter pdf(TestPath("out.pdf"));
        StatisticPrintout printout(project, job);
        EXPECT_TRUE(PrintPages(pdf, printout));
        return ReadTestFile(TestPath("out.pdf")).count("/Type /Page\n");
    };
    EXPECT_EQ(pagesOf(12), 1);
    EXPECT_EQ(pagesOf(120), 2);
}

TEST_F(AnalysisWindows, StatisticResultsStayWithTheirChannelsAndTheWindowObeysTheRights)
{
    OpenStatistics();
    const std::vector<ChannelStatistic> before = Statistics()->Job().results;
    std::vector<std::uint8_t> marks(project.channels.Count());
    marks[10] = 1;
    RemoveMarkedChannels(project, marks);
    project.channels[1].settings.formula = "X2*7";
    Statistics()->CallUpdate(ProjectViewHint::SettingsChanged);
    const MultiFramePrintJob& job = Statistics()->Job();
    EXPECT_EQ(job.ResultOf(project.channels[10]).mean, before[11].mean);
    EXPECT_EQ(job.ResultOf(project.channels[2]).mean, before[2].mean);
    EXPECT_EQ(job.ResultOf(project.channels[1]).count, 0);

    LogInWith({Right::Statistic});
    EXPECT_FALSE(IsEnabled(StatisticView::Export) || IsEnabled(StatisticView::Print));
    EXPECT_TRUE(Statistics()->ParentFrame()->Locks().IsEmpty());
    LogInWith({Right::ExportPrint});
    EXPECT_TRUE(IsEnabled(StatisticView::Export));
    EXPECT_TRUE(Statistics()->ParentFrame()->Locks().Has(FrameLock::Move));
}

TEST_F(AnalysisWindows, StatisticsOfChosenChannelsGoOnWithTheseWhenAnotherIsInserted)
{
    Channel& math = project.channels[11];
    math.settings.options.Set(ChannelOption::MathOn);
    ChangeMathString(math, "X2*2");
    RecordSomeScans();
    OpenProjectWindow(project, WindowKind::Statistics, WindowReuse::AlwaysNew,
                      StatisticsRequest{.range = project.recorded.totalRange, .settings = {.channels = {1, 11}}});
    ASSERT_TRUE(Statistics());
    const std::vector<ChannelStatistic> before = Statistics()->Job().results;
    ASSERT_GT(before[11].count, 0);

    InsertProjectChannels(project, 0, 1, [](int) { return Channel(); });
    project.channels[0].settings.uniqueId = GetNextChannelId(project);
    Statistics()->CallUpdate(ProjectViewHint::SettingsChanged);
    EXPECT_THAT(Statistics()->CurrentSettings().channels, ElementsAre(2, 12));
    EXPECT_EQ(Statistics()->Job().ResultOf(project.channels[12]).mean, before[11].mean);
}

TEST_F(AnalysisWindows, TheAlarmLogColoursTheRecordsThatWereInAlarm)
{
    constexpr double ExampleLimit = 3;
    ASSERT_TRUE(QTest::qWaitFor([this] { return project.run.scanCount >= 50; }, 60000));
    RecordSomeScans();
    ChangeSettings([](BaseConfigInfo& config) { config.display.alarmColorMode = AlarmColorMode::FromAlarmLog; });
    const auto marksAlarms = [this] {
        const auto rows = NumRecords(project, {.file = project.files.dataFile}).ReadRows({0, 50}, std::array{0});
        const auto colouredAround = [&rows](double value) {
            const auto row = std::ranges::find_if(
                *rows, [value](const NumRow& each) { return each.cells[0].text.toDouble() > value; });
            return row != rows->end() && row->cells[0].alarmColor;
        };
        return rows && !colouredAround(0) && colouredAround(ExampleLimit + 0.3);
    };
    EXPECT_TRUE(QTest::qWaitFor(marksAlarms, 30000));
}

TEST_F(AnalysisWindows, ATimeMeasurementIsAuditedOnlyOnceItIsSavedAndThenRuns)
{
    using Dialog = TimeMeasurementDialog;
    using enum Dialog::Column;
    const QString path = TestPath("later/heat.tmf");
    RecordSomeScans();
    TheAuditTrail().SetActive(true);
    TimeMeasurementDialog dialog;
    ScriptedPrompts user;
    dialog.show();
    Click(dialog, Dialog::IdOf(1, Active));
    Choose(dialog, Dialog::IdOf(1, StartOperator), "<");
    Type(dialog, Dialog::IdOf(1, StartValue), "-1e30,");
    Click(dialog, Dialog::IdSave);
    EXPECT_THAT(user.shown, ElementsAre("Row 2: Syntax error!"));

    Type(dialog, Dialog::IdOf(1, StartValue), "-9999,5");
    user.files = {{path}};
    Click(dialog, Dialog::IdSaveAs);
    Click(dialog, Dialog::IdSave);
    EXPECT_EQ(user.shown.filter("Operation failed!").size(), 2);
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_THAT(AuditLines(AuditAction::TimeMeasurementFileSaved), testing::IsEmpty());

    QDir(TestFolder()).mkdir("later");
    Click(dialog, Dialog::IdSave);
    EXPECT_FALSE(dialog.isVisible());
    EXPECT_THAT(AuditLines(AuditAction::TimeMeasurementFileSaved), ElementsAre(path));
    EXPECT_TRUE(ReadTestFile(path).contains("\r\n1,X1,5,-9999.5,X1,1,1,,0,0\r\n"));

    user.files = {{path}};
    ASSERT_TRUE(RunCommand(Cmd::RunTimeMeasurement));
    EXPECT_EQ(ActiveXView()->ParentFrame()->windowTitle(), "Time measurement results: Demo-heat");
    EXPECT_EQ(Control<QListWidget>(*ActiveXView(), IdTMResultList).item(0)->text(), "02: Timer not started! ");

    TimeMeasurementDialog again;
    again.show();
    user.files = {{path}};
    Click(again, Dialog::IdLoad);
    EXPECT_EQ(TextOf(again, Dialog::IdOf(1, StartValue)), "-9999.5");
}

TEST_F(AnalysisWindows, AReportShowsItsCellsAndBars)
{
    MDIFrame* frame = OpenReportWindow({.headers = {"Twenty characters...", "B", "C"},
                                        .rows = {"a\tlonger\t1\tno column", "b\t\t2"},
                                        .barCells = {"1;2;75.0;ff", "1;2;10;0", "0;0;50;ff", "0;1;broken"}});
    const XListCtrl& list = dynamic_cast<ReportView&>(*frame->View()).List();
    EXPECT_EQ(std::tuple(list.GetColumnCount(), list.columnWidth(0), list.columnWidth(1)), std::tuple(3, 130, 46));
    ASSERT_TRUE(list.GetCellInfo(1, 2)->progress);
    EXPECT_EQ(list.GetCellInfo(1, 2)->progress->progressValue, 75);
    EXPECT_FALSE(list.GetCellInfo(0, 0)->progress || list.GetCellInfo(0, 1)->progress);
    EXPECT_TRUE(IsEnabled(ReportView::ExportReport));

    const MDIFrame* wide = OpenReportWindow({.size = {9999, 300}});
    EXPECT_TRUE(TheMDIClient()->viewport()->rect().contains(wide->geometry()));
    EXPECT_FALSE(IsEnabled(ReportView::ExportReport) || IsEnabled(ReportView::PrintReport));
}
