// What a user does at the windows of the built program, and what it leaves in its files.

#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/ui/dialog_batch_input.h"
#include "features/consumption/ui/manager_view.h"
#include "features/printing/ui/layout_selection.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/user_admin/ui/login/login_dialog.h"
#include "support/batch_file_decoder.h"
#include "support/ui/batch_plant.h"
#include "support/ui/desk.h"
#include "support/ui/full_project.h"
#include "toolkit/dialogs/input_window.h"
#include "workbench/main/view_closing.h"

namespace {

TEST(DeskJourney, AnInsertedChannelMovesWhateverNamesTheOthers)
{
    ModbusServer meter;
    std::optional<FullProject> full(std::in_place, meter);
    full->Start();
    full->OpenWindows();
    Connected<WindowLayouts>().AddLayout(&full->project, "Shift");
    full->Stop();
    CloseProject(full->project);
    ASSERT_TRUE(FullProject::Soon([] { return ProjectDocuments().empty(); }));
    const ExampleFolder folder = full->program.example;
    full.reset();

    meter.SetHolding(0, {1}); // no alarm that would have to be acknowledged
    Desk user(folder.keyFile);
    user.Choose(Cmd::ProjectConfiguration);
    user.Click("Project configuration", ConfigView::IdAddSeveral);
    user.Type("Number of new channels", XSIDialog::IdEdit, "1");
    user.Click("Number of new channels", IdOk);
    user.Click("ZELK Message", "Top");
    user.Click("Project configuration", ConfigView::IdSave);
    user.Choose(Cmd::Stop);
    user.Click("Stop data", IdOk);
    user.Await(Cmd::Start);
    user.Choose(Cmd::Quit);
    user.Click("Quit ZELK?", IdOk);
    EXPECT_EQ(user.WaitForEnd(), 0);

    full.emplace(folder);
    ASSERT_EQ(full->project.channels.Count(), 6);
    full->ExpectProjectOn(3);
    CloseViewsIf(&full->project, [](WindowKind kind) { return kind != WindowKind::Base; });
    Connected<WindowLayouts>().LoadWindowLayouts(full->project);
    ASSERT_TRUE(Connected<WindowLayouts>().ShowLayoutByName(&full->project, "Shift"));
    full->ExpectWindowsOn(3);
    const DAFZoneInfo& band = full->project.settings.dynamicAlarmFiles.at(0).zones.at(0);
    EXPECT_TRUE(band.channels.at(2).checked && !band.channels.at(1).checked);
    full->Stop();
    ASSERT_TRUE(FullProject::Soon([&] { return full->printers.documents.size() == 1; }));
    EXPECT_THAT(PdfPages(full->printers.documents[0].file).join(' ').toStdString(),
                testing::HasSubstr("003 Signal 1.2"));
}

TEST(DeskJourney, ARestrictedUserRunsABatchAndAnotherIsRefusedEverywhere)
{
    std::atomic<int> scans = 0;
    BatchPlant plant;
    const ExampleFolder folder = plant.LeaveProgram();
    Desk user(folder.keyFile);
    const auto logIn = [&](const QString& name, const QString& userId, const QString& password) {
        user.Type("ZELK Login", LoginDialog::IdUserName, name);
        user.Type("ZELK Login", LoginDialog::IdUserId, userId);
        user.Type("ZELK Login", LoginDialog::IdPassword, password);
        user.Click("ZELK Login", IdOk);
    };
    const auto button = [](int index) { return QString("Button %1").arg(index); };

    logIn("Anna", "7", "Secret1");
    user.Click("ZELK 9", button(BatchPlant::Prepare));
    user.Type("Batch input", DialogBatchInput::IdBatch, "Bread");
    user.Click("Batch input", IdOk);
    user.Click("ZELK 9", button(BatchPlant::Start));
    // The start forgets alarms from before it.
    const auto isStarted = [] {
        return std::ranges::count(StoredAuditTrail(), "Anna: Data acquisition started Oven: Bread ") > 0;
    };
    ASSERT_TRUE(FullProject::Soon(isStarted));

    plant.plant.SetHolding(0, {7});
    user.Choose(Cmd::AlarmWindow);
    user.Click("Online alarm display", "Active");
    user.Type("Enter comment", XSIDialog::IdEdit, "Valve shut");
    user.Click("Enter comment", IdOk);

    // A report needs a range of whole seconds.
    plant.plant.AfterEachReply([&](modbus_mapping_t&) { ++scans; });
    ASSERT_TRUE(FullProject::Soon([&] { return scans > 60; }));
    user.Choose(Cmd::ResourceReporter);
    user.Click("Consumption report", DefinitionListView::IdRun);
    user.Click("Time input", IdOk);
    user.Click("Steam", "Print");
    user.Click("Select layout", SelectLayout::IdDefault);
    user.Click("Select layout", IdOk);
    user.Type("Print", "filename", TestPath("report.pdf"));
    user.Click("Print", "Print");

    user.Click("ZELK 9", button(BatchPlant::Stop));
    BatchDBManager database(folder.Path("all.bdb"));
    ASSERT_TRUE(FullProject::Soon([&] { return database.FindBatchByName("Bread").has_value(); }));
    user.DoubleClick("Batch data base", "Bread");
    user.ExpectRefused("Batch file: Bread", "Stop"); // all is recorded

    user.Choose(Cmd::Logout);
    logIn("Ben", "8", "Secret2");
    for (const CommandId id : {Cmd::AlarmWindow, Cmd::ResourceReporter, Cmd::ProjectConfiguration})
        user.ExpectRefused(id);
    for (const int index : {BatchPlant::Prepare, BatchPlant::Start, BatchPlant::Heat})
        user.ExpectRefused("ZELK 9", button(index));
    EXPECT_EQ(plant.LogInAtBrowser("Ben", "8", "Secret2"), "zelk_login.htm");
    plant.ToggleInBrowser();
    EXPECT_EQ(user.Terminate(), 0);

    EXPECT_FALSE(plant.plant.Coil(0));
    const DecodedBatchFile batch = DecodeBatchFile(ReadTestFile(database.FindBatchByName("Bread")->path));
    EXPECT_EQ(batch.fault, "");
    EXPECT_TRUE(batch.members.contains("data"));
    EXPECT_THAT(ReadBook(TestPath("report.pdf")).toStdString(), testing::HasSubstr("Boiler"));
    const std::vector<std::string> told{"Anna: Login  ", "Anna: Data acquisition started Oven: Bread ",
                                        "Anna: Alarm acknowledged Channel: 1  Level: 1  Valve shut",
                                        "Anna: Data acquisition stopped Oven: Bread ", "Ben: Login  "};
    EXPECT_THAT(StoredAuditTrail(), testing::IsSupersetOf(told));
}

} // namespace
