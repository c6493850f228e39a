// An operator who may do little runs a batch at the process screen, a colleague who may do nothing is refused
// everywhere, and the audit trail knows who did what.

#include "engine/project/model/open_projects.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/saving/save_manager.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/batch/ui/dialog_batch_input.h"
#include "features/consumption/ui/manager_view.h"
#include "features/printing/ui/layout_selection.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "support/ui/batch_plant.h"
#include "support/ui/login_steps.h"
#include "toolkit/frames/view_commands.h"
#include "workbench/main/window_openers.h"
#include "workbench/windows/report_window.h"

#include <QTreeView>

namespace {

bool Soon(const std::function<bool()>& condition)
{
    return QTest::qWaitFor(condition, 60000);
}

class Operator : public testing::Test, protected BatchPlant {
protected:
    static void LogInAs(const QString& name, const QString& userId, const QString& password)
    {
        DialogDriver user;
        user.OnDialog(LogIn(name, userId, password));
        ASSERT_TRUE(RunCommand(Cmd::Logout));
        ASSERT_TRUE(Soon([] { return !GetActiveProject()->run.jobs.Has(ProjectJob::RightsChanged); }));
    }

    static QWidget& ScreenButton(int index)
    {
        return *TheStatusWindowBar().FirstShownProjectList()->commands.at(index).window;
    }

    static void Push(int index) { QTest::mouseClick(&ScreenButton(index), Qt::LeftButton); }
};

TEST_F(Operator, RunsABatchAcknowledgesItsAlarmAndPrintsAReport)
{
    LogInAs("Anna", "7", "Secret1");
    DialogDriver user;
    user.OnDialog([](QWidget& input) {
        Type(input, DialogBatchInput::IdBatch, "Bread");
        Click(input, IdOk);
    });
    Push(Prepare);
    Push(Start);
    ASSERT_TRUE(Soon([this] { return TheBatchManager().RunningBatchCount() == 1 && project.run.scanCount > 10; }));

    plant.SetHolding(0, {7});
    ASSERT_TRUE(RunCommand(Cmd::AlarmWindow));
    XListCtrl& alarms = FindOpenView<AlarmOnlineView>()->List();
    ASSERT_TRUE(Soon([&] { return alarms.GetItemCount() == 1; }));
    user.OnDialog(EnterText("Valve shut"));
    QTest::mouseClick(alarms.viewport(), Qt::LeftButton, {}, alarms.GetCellRect(0, 0).center());

    ASSERT_TRUE(RunCommand(Cmd::ResourceReporter));
    user.OnDialog([](QWidget& range) { Click(range, IdOk); });
    Click(*FindViewOfKind(&project, WindowKind::ReportManager), DefinitionListView::IdRun);
    user.OnDialog([](QWidget& layouts) {
            Click(layouts, SelectLayout::IdDefault);
            Click(layouts, IdOk);
        })
        .OnDialog([](QWidget& print) { static_cast<QDialog&>(print).accept(); });
    ASSERT_TRUE(RunCommand(ReportView::PrintReport));
    ASSERT_EQ(printers.documents.size(), 1u);
    EXPECT_THAT(ReadBook(printers.documents[0].file).toStdString(), testing::HasSubstr("Boiler"));

    Push(Stop);
    QTreeView& list = Control<QTreeView>(program->Frame(), BatchDatabaseView::IdList);
    ASSERT_TRUE(Soon([&] { return list.model()->rowCount() == 1; }));
    emit list.doubleClicked(list.model()->index(0, 0));
    const std::shared_ptr<CProject> batch = ProjectDocuments().back();
    EXPECT_EQ(batch->settings.origin, ProjectOrigin::BatchFile);
    EXPECT_GT(batch->recorded.blockCount, 10);
    const std::vector<std::string> told{"Anna: Login  ", "Anna: Data acquisition started Oven: Bread ",
                                        "Anna: Alarm acknowledged Channel: 1  Level: 1  Valve shut",
                                        "Anna: Data acquisition stopped Oven: Bread ",
                                        "Anna: Project opened Batch file "};
    TheSaveManager().Drain();
    EXPECT_THAT(StoredAuditTrail(), testing::IsSupersetOf(told));
}

TEST_F(Operator, WhoeverIsRefusedAtTheDeskIsRefusedAtTheScreenAndInTheBrowserToo)
{
    LogInAs("Ben", "8", "Secret2");
    for (const CommandId id : {Cmd::Stop, Cmd::AlarmWindow, Cmd::ResourceReporter, Cmd::ProjectConfiguration})
        EXPECT_FALSE(IsEnabled(id)) << id;
    {
        const DialogDriver nobody;
        for (const int button : {Prepare, Start, Stop, Heat, Service}) {
            EXPECT_FALSE(ScreenButton(button).isEnabled()) << button;
            Push(button);
        }
        EXPECT_EQ(LogInAtBrowser("Ben", "8", "Secret2"), "zelk_login.htm");
        ToggleInBrowser();
    }
    EXPECT_EQ(TheBatchManager().RunningBatchCount(), 0);
    EXPECT_FALSE(plant.Coil(0));

    LogInAs("Anna", "7", "Secret1");
    EXPECT_FALSE(IsEnabled(Cmd::ProjectConfiguration) || ScreenButton(Service).isEnabled());
    Push(Heat);
    EXPECT_TRUE(Soon([this] { return plant.Coil(0); }));
    EXPECT_EQ(LogInAtBrowser("Anna", "7", "Secret1"), "index.asp");
    ToggleInBrowser();
    EXPECT_TRUE(Soon([this] { return !plant.Coil(0); }));
}

} // namespace
