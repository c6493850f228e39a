#include "engine/project/daf/daf_file.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/state/auto_file_state.h"
#include "features/trend/ui/dialogs/channel_event_dialog.h"
#include "features/trend/ui/dialogs/compare_dialog.h"
#include "features/trend/ui/dialogs/daf_dialog.h"
#include "features/trend/ui/dialogs/graph_property_sheet.h"
#include "support/audit_lines.h"
#include "trend_window_fixture.h"

namespace {

using TrendDialogs = TrendWindowFixture;
using Events = ChannelEventDialog;

TEST_F(TrendDialogs, EventsAreUndoneByCancelAndAuditedWhenACursorIsSet)
{
    RecordRun(1000);
    AddChannelEvent(ChannelAt(0), {Start + 700, "Valve", 0, 0, {}, {}});
    const ChannelEventCopy before = CopyChannelEvents(*project);
    OpenWindow();
    Run(GraphCmd::XAutoScale);
    Drag(At(100, 50), At(300, 50), Qt::ControlModifier);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, Events::IdRemove);
        Click(dialog, Events::IdAddAtCursor1);
        Click(dialog, IdCancel);
    });
    Run(GraphCmd::ChannelEvents);
    EXPECT_EQ(CopyChannelEvents(*project), before);

    const QString inTheWay = GetChannelEventFileName(*project);
    user.OnDialog([&](QWidget& dialog) {
            Control<QPlainTextEdit>(dialog, Events::IdText).setPlainText("Typed");
            ASSERT_TRUE(QDir().mkdir(inTheWay));
            Click(dialog, IdOk);
        })
        .OnMessage("Operation failed")
        .OnDialog([&](QWidget& dialog) {
            EXPECT_EQ(TextOf(dialog, Events::IdText), "Typed");
            ASSERT_TRUE(QDir().rmdir(inTheWay));
            Click(dialog, IdCancel);
        });
    Run(GraphCmd::ChannelEvents);
    EXPECT_EQ(CopyChannelEvents(*project), before);

    TheAuditTrail().SetFolder(TestPath("audit"));
    TheAuditTrail().SetActive(true);
    const int scan = ScanOfCursor(1);
    user.OnDialog([&](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Events::IdText).isEnabled()) << "electronic records keep their events";
            EXPECT_FALSE(ChannelEventEdit::Begin(*project));
            Click(dialog, Events::IdAddAtCursor2);
            EXPECT_FALSE(Control(dialog, Events::IdRemove).isEnabled());
            Control<QPlainTextEdit>(dialog, Events::IdText).setPlainText("Sample");
            Type(dialog, Events::IdScans, "5");
            Click(dialog, Events::IdSetCursor1);
        })
        .OnMessage("in use by another user");
    Run(GraphCmd::ChannelEvents);
    EXPECT_EQ(AuditLines(AuditAction::ChannelEvent).size(), 1);
    EXPECT_EQ(ScanOfCursor(0), scan);
    EXPECT_EQ(FirstScanShown(), scan - 10);
    ClearChannelEvents(*project);
    ReadChannelEvents(*project);
    ASSERT_EQ(ChannelAt(0).events.size(), 2);
    EXPECT_EQ(ChannelAt(0).events[0].text, "Sample");

    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, Events::IdText), "Sample");
        EXPECT_FALSE(Control(dialog, Events::IdText).isEnabled());
        Click(dialog, IdCancel);
    });
    const Rect box = Shown().curveRecords[0]->notes.front().box;
    QTest::mouseDClick(&View(), Qt::LeftButton, {}, box.ToQRect().center());
}

TEST_F(TrendDialogs, ZoneOffsetsGoToTheChannelShownAndNeverIntoARunningMeasurement)
{
    Prepare();
    DAFInfo& file = project->settings.dynamicAlarmFiles.emplace_back();
    file.name = "Run";
    for (const double start : {0, 100, 200})
        file.zones.push_back({start, start + 100, std::vector<DAFChannelInfo>(3)});
    const auto edit = [&] { return DAFDialog(*project, 0, 0, {2, 3}, [] {}).DoModal(); };
    DialogDriver user;
    const auto removeZone = [&](int endButton) {
        user.OnDialog([endButton](QWidget& dialog) {
                Click(dialog, DAFDialog::IdRemoveZone);
                Type(dialog, DAFDialog::IdHighOffset, "10%");
                Control<QComboBox>(dialog, DAFDialog::IdChannel).setCurrentIndex(1);
                Type(dialog, DAFDialog::IdLowOffset, "%10");
                Click(dialog, endButton);
            })
            .OnMessage("Remove current time zone");
        edit();
    };
    removeZone(IdCancel);
    ASSERT_EQ(file.zones.size(), 3);
    removeZone(IdOk);
    ASSERT_TRUE(LoadDAF(*project, 0));
    ASSERT_EQ(file.zones.size(), 2);
    EXPECT_EQ(file.zones[0].start, 0);
    EXPECT_EQ(file.zones[0].end, 200);
    const std::vector<DAFChannelInfo> channels = file.zones[0].channels;
    EXPECT_EQ(channels[0].highOffset, 1);
    EXPECT_EQ(channels[1].highOffset, 10);
    EXPECT_EQ(channels[1].percent, DAFPercent::High);
    EXPECT_EQ(channels[2].lowOffset, 0);
    EXPECT_EQ(channels[2].percent, DAFPercent::Low);

    user.OnDialog([&](QWidget& dialog) {
            Type(dialog, DAFDialog::IdHighOffset, "5");
            project->channels[0].settings.uniqueId = 77; // somebody inserts a channel
            Click(dialog, IdOk);
            EXPECT_EQ(file.zones[0].channels[1].highOffset, 10);
            Click(dialog, IdCancel);
        })
        .OnMessage("Operation failed");
    edit();

    project->settings.alarms.useDynamicAlarmFile = true;
    project->run.state.Set(RunState::Measuring);
    user.OnDialog([&](QWidget& dialog) {
        Control<QLineEdit>(dialog, DAFDialog::IdHighOffset).setText("77");
        Control<QComboBox>(dialog, DAFDialog::IdZone).setCurrentIndex(1);
        EXPECT_EQ(file.zones[0].channels[1].highOffset, 10);
        EXPECT_FALSE(Control(dialog, IdOk).isEnabled());
        Click(dialog, IdCancel);
    });
    edit();
}

TEST_F(TrendDialogs, TheComparisonKeepsChoicesWhileItsRowsScroll)
{
    RecordRun(1500, 100);
    GraphWindowOptions options{.windowKind = GraphWindowKind::Comparison};
    for (const AFInfo& file : project->autoFiles.list)
        options.compareFiles << file.path;
    OpenWindow(options);
    Drag(At(20, 50) - QPoint(1, 0), At(40, 50), Qt::ControlModifier);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, CompareDialog::IdDisplay + 1);
        QTest::keyClick(&Control(dialog, CompareDialog::IdScrollBar), Qt::Key_End);
        Click(dialog, CompareDialog::IdCursor + 9);
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(Run(GraphCmd::CompareSettings));
    EXPECT_FALSE(Shown().compareFiles[1].shown);
    EXPECT_EQ(Shown().compareCursorFile, 14);
    EXPECT_EQ(Shown().cursors[0].value, Recorded(1420));
}

TEST_F(TrendDialogs, PropertiesChangeScreensAndAxes)
{
    ChannelAt(2).settings.display.Set(DisplayFlag::Digital);
    RecordRun(100);
    OpenWindow();
    DialogDriver user;
    user.OnDialog([](QWidget& sheet) {
        EXPECT_FALSE(Control(sheet, GraphPropertySheet::IdDigital[1]).isVisible());
        Click(sheet, GraphPropertySheet::IdOneScreen + 2);
        Click(sheet, GraphPropertySheet::IdDigital[1]);
        Choose(sheet, GraphPropertySheet::IdLineCount, "5");
        Click(sheet, IdOk);
    });
    Run(GraphCmd::Properties);
    EXPECT_EQ(Shown().screenCount, 3);
    EXPECT_EQ(Shown().screens[1].chart.curves.size(), 1);
    EXPECT_EQ(Shown().screens[2].chart.curves.front().divisions, 5);
}

} // namespace
