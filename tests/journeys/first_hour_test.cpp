// A new user starts with nothing, measures with a Modbus device, and looks at the data after a restart.

#include "app/core/shutdown.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/state/recorded_data.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/alarms/ui/settings/alarm_dialog.h"
#include "features/alarms/ui/settings/channel_alarm_dialog.h"
#include "features/project_editor/ui/grid/config_commands.h"
#include "features/value_windows/ui/numeric/num_view.h"
#include "features/value_windows/ui/statistics/statistic_view.h"
#include "support/earlier_run.h"
#include "support/modbus_server.h"
#include "support/ui/modbus_steps.h"
#include "toolkit/paint/qt_geometry.h"
#include "workbench/main/window_openers.h"

#include <gmock/gmock.h>

namespace {

constexpr int Patience = 60000;
constexpr int Normal = 20;
constexpr int TooHot = 90;
constexpr int Constant = 50;

class FirstHour : public testing::Test {
protected:
    FirstHour() { WriteTestFile(keyFile, "#WORKDIR:\r\n" + TestPath("work").toUtf8() + "\r\n"); }

    const QString keyFile = TestPath("#zelk.ini");
    const QString path = TestPath("work/Boiler.pro");
};

void TakeScans(const CProject& project, int count)
{
    const int wanted = project.run.scanCount + count;
    ASSERT_TRUE(QTest::qWaitFor([&] { return project.run.scanCount >= wanted; }, Patience));
}

bool ShowsCurveOf(QWidget& trend, const Channel& channel)
{
    const QImage picture = trend.grab().toImage();
    const QRgb colour = ToQColor(channel.prepared.displayColor).rgb();
    // Right of the axis, which has that colour too.
    for (int x = picture.width() / 6; x < picture.width(); ++x) {
        for (int y = 0; y < picture.height(); ++y) {
            if (picture.pixel(x, y) == colour)
                return true;
        }
    }
    return false;
}

void SetHighAlarm(DialogDriver& user, const QString& limit)
{
    ASSERT_TRUE(RunCommand(Cmd::ProjectConfiguration));
    QApplication::processEvents();
    ConfigView& view = dynamic_cast<ConfigView&>(*ActiveXView());
    ScriptedPrompts answers;
    answers.inputs = {"Too hot"};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, AlarmDialog::IdAddMessage);
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(RunCommand(ConfigCmd::AlarmSettings));
    user.OnDialog([limit](QWidget& dialog) {
        Click(dialog, ChannelAlarmDialog::IdOn[0]);
        Type(dialog, IdLevelValue[0], limit);
        Click(dialog, ChannelAlarmDialog::IdActions[0]);
        Click(dialog, IdOk);
    });
    user.OnDialog([](QWidget& dialog) {
        Choose(dialog, IdSlotAction[0], Control<QComboBox>(dialog, IdSlotAction[0]).itemText(1));
        Click(dialog, IdOk);
    });
    ClickCell(view.Grid(), 1, ConfigColumn::Alarm);
    Click(view, ConfigView::IdSave);
}

void AcknowledgeTheAlarm(DialogDriver& user)
{
    ASSERT_TRUE(RunCommand(Cmd::AlarmWindow));
    XListCtrl& alarms = FindOpenView<AlarmOnlineView>()->List();
    ASSERT_TRUE(QTest::qWaitFor([&] { return alarms.GetItemCount() == 1; }, Patience));
    EXPECT_EQ(alarms.GetCellText(0, 2) + ": " + alarms.GetCellText(0, 7), "Boiler: Too hot");
    user.OnMessage("Acknowledge alarm?");
    QTest::mouseClick(alarms.viewport(), Qt::LeftButton, {}, alarms.GetCellRect(0, 0).center());
    EXPECT_TRUE(QTest::qWaitFor([&] { return alarms.GetCellText(0, 0).contains("Ack"); }, Patience));
}

void Measure(const QString& keyFile, const QString& path)
{
    ModbusServer instrument;
    instrument.SetHolding(0, {Normal, Constant});
    CZelkApp program;
    ASSERT_TRUE(program.InitInstance({"zelk", "--ini", keyFile}));
    ASSERT_FALSE(GetActiveProject());
    DialogDriver user;
    user.OnMessage("no administrator has been defined yet");
    QApplication::processEvents();
    const int device = AddModbusDevice(user, instrument.Port(), {.count = 2});
    const std::shared_ptr<CProject> project = StartProjectWith(user, device, path);

    XView* trend = FindViewOfKind(project.get(), WindowKind::Trend);
    ASSERT_TRUE(trend);
    EXPECT_TRUE(QTest::qWaitFor([&] { return ShowsCurveOf(*trend, project->channels[1]); }, Patience));

    ASSERT_NO_FATAL_FAILURE(SetHighAlarm(user, "80"));
    instrument.SetHolding(0, {TooHot});
    ASSERT_NO_FATAL_FAILURE(AcknowledgeTheAlarm(user));
    TakeScans(*project, 3);

    ScriptedPrompts answers;
    answers.answers = {REQ_CONFIRMED, REQ_CONFIRMED};
    ASSERT_TRUE(RunCommand(Cmd::Stop));
    ASSERT_TRUE(QTest::qWaitFor([] { return RunCommand(Cmd::Quit); }, Patience));
    EXPECT_TRUE(QTest::qWaitFor([&] { return program.Closing().IsFinished(); }, Patience));
    program.ExitInstance();
}

TEST_F(FirstHour, FromAnEmptyFolderToTheStatisticsOfARecording)
{
    ASSERT_TRUE(InEarlierRun([this] { Measure(keyFile, path); }));

    std::vector<double> valid;
    const DecodedFile file = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("work/Boiler.dat")));
    ASSERT_EQ(file.fault, "");
    for (const DecodedBlock& block : file.blocks) {
        if (IsStatusValid(block.values[0]->status))
            valid.push_back(block.values[0]->value);
    }
    ASSERT_THAT(valid, testing::AllOf(testing::Contains(Normal), testing::Contains(TooHot)));

    CZelkApp program;
    DialogDriver user;
    user.OnMessage("File not found:\n" + TestPath("work/Gone.pro"));
    ASSERT_TRUE(program.InitInstance({"zelk", "--ini", keyFile, TestPath("work/Gone.pro")}));
    EXPECT_EQ(GetDevice(DeviceCount() - 1).type, DeviceType::MODBUS);
    ASSERT_TRUE(RunCommand(Cmd::FirstRecentFile));
    const std::shared_ptr<CProject> project = GetActiveProject();
    ASSERT_TRUE(project && !project->IsMeasuring());

    ASSERT_TRUE(RunCommand(Cmd::RecordedText));
    const auto& table = dynamic_cast<NumView&>(*ActiveXView());
    EXPECT_EQ(project->recorded.blockCount, std::ssize(file.blocks));
    EXPECT_FALSE(table.Page().rows.empty());

    user.OnDialog([](QWidget& timeRange) { Click(timeRange, IdOk); });
    ASSERT_TRUE(RunCommand(Cmd::Statistics));
    const MultiFramePrintJob& statistics = dynamic_cast<StatisticView&>(*ActiveXView()).Job();
    EXPECT_EQ(statistics.scanCount, std::ssize(file.blocks));
    EXPECT_EQ(statistics.results[0].minimum, Normal);
    EXPECT_EQ(statistics.results[0].maximum, TooHot);
    EXPECT_NEAR(statistics.results[0].mean, std::accumulate(valid.begin(), valid.end(), 0.0) / valid.size(), 1e-4);
    EXPECT_EQ(statistics.results[1].mean, Constant);
    program.ExitInstance();
}

} // namespace
