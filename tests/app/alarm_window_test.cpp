#include "alarms/alarm_file_reader.h"
#include "alarms/ui/online/alarm_online_view.h"
#include "support/scripted_prompts.h"
#include "support/ui/running_program.h"
#include "ui/toolkit/frames/view_commands.h"

#include <QHeaderView>

#include <gtest/gtest.h>

namespace {

constexpr int Patience = 30000;

class AlarmWindow : public testing::Test {
protected:
    static AlarmOnlineView& Open()
    {
        if (!RunCommand(Cmd::AlarmWindow) || !FindOpenView<AlarmOnlineView>())
            throw std::runtime_error("no alarm window");
        return *FindOpenView<AlarmOnlineView>();
    }

    /// As the window's toolbar does, whichever window is active.
    static bool PressButton(CommandId id)
    {
        return TheCommandRegistry().Execute(id, &FindOpenView<AlarmOnlineView>()->Commands());
    }

    RunningProgram program;
    ScriptedPrompts user;
};

} // namespace

TEST_F(AlarmWindow, ShowsTheExamplesAlarmAndAcknowledgesItWithAComment)
{
    XListCtrl& list = Open().List();
    ASSERT_TRUE(QTest::qWaitFor([&] { return list.GetItemCount() == 1; }, Patience));
    EXPECT_EQ(list.GetCellText(0, 2), "Demo");
    EXPECT_EQ(list.GetCellText(0, 7), "Too high");

    user.inputs = {"Valve shut"};
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.GetCellRect(0, 0).center());
    EXPECT_EQ(user.inputPrompts.size(), 1);
    const auto isLogged = [&] {
        AlarmHistory history;
        ReadAlarmFile(program.example.Path("Demo.alm"), history, 0, 0, true);
        return !history.empty() && history.front().ackTime != 0 && history.front().comment == "Valve shut";
    };
    EXPECT_TRUE(QTest::qWaitFor(isLogged, Patience));

    ASSERT_TRUE(PressButton(AlarmOnlineView::ShowIndividual));
    EXPECT_TRUE(list.GetCellText(list.GetItemCount() - 1, 0).endsWith("+Ack"));
}

TEST_F(AlarmWindow, OpensOnceAndComesBackAsItWasLeft)
{
    AlarmOnlineView& view = Open();
    EXPECT_EQ(&Open(), &view);
    ASSERT_EQ(view.List().GetColumnCount(), 10);
    view.List().horizontalHeader()->moveSection(9, 1);
    view.List().horizontalHeader()->moveSection(5, 0);
    view.List().setColumnWidth(2, 33);
    ASSERT_TRUE(PressButton(AlarmOnlineView::ShowChannels));
    view.ParentFrame()->Place({50, 50, 400, 200});
    const QSize size = view.ParentFrame()->size();
    view.ParentFrame()->close();

    const XListCtrl& list = Open().List();
    EXPECT_EQ(list.GetColumnHeading(list.horizontalHeader()->logicalIndex(0)), "Tag");
    EXPECT_EQ(list.GetColumnHeading(list.horizontalHeader()->logicalIndex(2)), "Info");
    EXPECT_EQ(list.columnWidth(2), 33);
    EXPECT_EQ(list.GetItemCount(), 12);
    QCoreApplication::processEvents();
    EXPECT_EQ(Open().ParentFrame()->geometry(), QRect({}, size));
}

TEST_F(AlarmWindow, AServerAddsItsColumnsAndTheSelectionFollowsItsAlarm)
{
    struct Server : ServerAlarms {
        std::vector<ServerAlarmList> Lists() override { return lists; }
        std::vector<ServerAlarmList> lists;
        Connection<ServerAlarms> connection{*this};
    } server;
    AlarmOnlineView& view = Open();
    XListCtrl& list = view.List();
    ASSERT_TRUE(PressButton(AlarmOnlineView::ShowChannels));
    list.SelectRow(11);

    AlarmMessageInfo alarm;
    alarm.projectName = "Annealer";
    alarm.batchName = "B7";
    alarm.infoLink = "file:///manual.html";
    server.lists = {{0, "Hall", {alarm}}};
    view.UpdateItems();

    ASSERT_EQ(list.GetColumnCount(), 13);
    EXPECT_EQ(list.GetCellText(0, 2), "Hall");
    EXPECT_EQ(list.GetColumnHeading(9), "Batch");
    EXPECT_EQ(list.GetCellText(0, 9), "B7");
    EXPECT_EQ(list.GetCellText(12, 5), "Double");
    EXPECT_EQ(list.GetSelectedRows(), std::vector{12});
    list.scrollTo(list.model()->index(0, 12));
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.GetCellRect(0, 12).center());
    EXPECT_EQ(user.opened, QStringList{"file:///manual.html"});
}
