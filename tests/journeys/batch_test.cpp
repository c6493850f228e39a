// The batch manager in the whole program: through its windows, and as a service that is killed.

#include "app/core/shutdown.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/change/take_over.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/ui/batch_control_view.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/batch/ui/batch_export.h"
#include "features/batch/ui/batch_manager_sheet.h"
#include "features/batch/ui/dialog_batch_input.h"
#include "features/export/ui/export_dialog.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "support/child_process.h"
#include "support/logged_in_user.h"
#include "support/peers.h"
#include "support/saved_at_once.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/dialogs/input_window.h"
#include "toolkit/menus/command_ids.h"
#include "workbench/main/window_openers.h"

#include <QPushButton>
#include <QTabWidget>
#include <QTableWidget>
#include <QTest>
#include <QTreeView>

#include <gmock/gmock.h>
#include <modbus/modbus.h>

namespace {

using Bar = BatchControlView;
using Sheet = BatchManagerSheet;

/// The files are named by the test, and all other windows are real.
struct PromptsWithFiles : WindowPrompts {
    QStringList ChooseFiles(const FilePrompt&) override { return {files.takeFirst()}; }

    QStringList files;
    Connection<Prompts> connection{*this};
};

TEST(BatchJourney, AUserSetsUpASessionRunsABatchAndOpensItFromTheDatabase)
{
    const RunningProgram program;
    QMainWindow& frame = program.Frame();
    TheDAManager().RemoveProject(*program.project);
    DialogDriver user;
    PromptsWithFiles prompts;
    prompts.files = {program.example.Path("Demo.pro"), program.example.Path("plant.bms")};

    const QString database = program.example.Path("Line 2.1");
    user.OnDialog([&database](QWidget& sheet) {
        Type(sheet, Sheet::IdDatabase, database);
        Click(sheet, Sheet::IdAddUnit);
        Choose(sheet, Sheet::IdBarSide, "Bottom");
        Control<QTabWidget>(sheet, Sheet::IdTabs).setCurrentIndex(1);
        QTableWidget& fields = Control<QTableWidget>(sheet, Sheet::IdFields);
        fields.item(0, Sheet::FieldCaption)->setText("Flour");
        fields.item(0, Sheet::FieldRequired)->setCheckState(Qt::Checked);
        fields.item(0, Sheet::FieldChoices)->setText("Rye; Wheat");
        Click(sheet, Sheet::IdAddMask);
        EXPECT_EQ(fields.item(0, Sheet::FieldCaption)->text(), "");
        Click(sheet, IdOk);
    });
    ASSERT_TRUE(RunCommand(Cmd::NewSession));
    ASSERT_TRUE(RunCommand(Cmd::StartSession) && TheBatchManager().IsActive());
    EXPECT_TRUE(frame.windowTitle().contains("Batch session: plant"));
    EXPECT_EQ(frame.dockWidgetArea(&Control<QDockWidget>(frame, Bar::IdBar)), Qt::BottomDockWidgetArea);
    EXPECT_FALSE(Control(frame, Bar::ButtonId(0, Bar::StopColumn)).isEnabled());

    // A button of the unit's process screen leads to the same input.
    const SWActionInfo configure{static_cast<int>(SWButtonAction::ConfigBatch)};
    ReplaceScreens(*program.project, {{{.type = SWItemType::Button, .actions = {configure}}}, {}});
    Connected<StatusWindow>().OpenStatusBarLinks(*program.project);
    bool asked = false;
    user.OnDialog([&asked](QWidget& input) {
        asked = dynamic_cast<DialogBatchInput*>(&input) != nullptr;
        Click(input, IdCancel);
    });
    QTest::keyClick(TheStatusWindowBar().FirstShownProjectList()->commands.at(0).window.get(), Qt::Key_Space);
    EXPECT_TRUE(asked);

    user.OnDialog([](QWidget& input) {
            Type(input, DialogBatchInput::IdBatch, "Bread");
            Click(input, IdOk);
            Choose(input, DialogBatchInput::IdFirstField, "Rye");
            Click(input, IdOk);
        })
        .OnMessage("\"Flour\" is missing");
    Click(frame, Bar::ButtonId(0, Bar::PrepareColumn));
    Click(frame, Bar::ButtonId(0, Bar::StartButtonColumn));
    EXPECT_EQ(Control<QTableWidget>(frame, Bar::IdTable).item(0, Bar::BatchColumn)->text(), "Bread_1");
    EXPECT_FALSE(IsEnabled(Cmd::StopSession));
    ASSERT_TRUE(QTest::qWaitFor([&] { return program.project->run.scanCount > 10; }, 30000));
    EXPECT_TRUE(QTest::qWaitFor([&] { return frame.windowTitle().contains("!Demo Bread_1"); }, 5000))
        << qPrintable(frame.windowTitle());
    user.OnDialog([](QWidget& input) {
            Type(input, XSIDialog::IdEdit, "Add flour");
            Click(input, IdOk);
        })
        .OnMessage("None of the devices can show a message");
    Click(frame, Bar::ButtonId(0, Bar::MessageColumn));
    Click(frame, Bar::ButtonId(0, Bar::StopColumn));

    QTreeView& list = Control<QTreeView>(frame, BatchDatabaseView::IdList);
    ASSERT_TRUE(QTest::qWaitFor([&] { return list.model()->rowCount() == 1; }, 30000));
    EXPECT_TRUE(QFile::exists(database + ".bdb"));
    const QModelIndex row = list.model()->index(0, BatchListModel::InfoColumn);
    EXPECT_EQ(row.data(), "Flour: Rye");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !frame.windowTitle().contains("Bread_1"); }, 5000))
        << qPrintable(frame.windowTitle());
    emit list.doubleClicked(row);
    const std::shared_ptr<CProject> batch = ProjectDocuments().back();
    ASSERT_EQ(batch->settings.origin, ProjectOrigin::BatchFile);
    EXPECT_GT(batch->recorded.blockCount, 10);
    EXPECT_TRUE(FindViewOfKind(batch.get(), WindowKind::Graph));
    CloseProject(*batch);

    prompts.files = {TestFolder()};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, ExportDialog::IdCsv);
        Click(dialog, ExportDialog::IdBatchInfo);
        Click(dialog, IdOk);
    });
    WriteTestFile(TestPath("Bread_1.csv"), "yesterday's batch");
    ExportBatches({static_cast<BatchListModel*>(list.model())->Record(0)});
    EXPECT_EQ(ReadTestFile(TestPath("Bread_1.csv")), "yesterday's batch");
    const QByteArray exported = ReadTestFile(TestPath("Bread_1[2].csv"));
    EXPECT_TRUE(exported.startsWith("Batch name;Bread_1\r\n") && exported.contains("Flour;\"Rye\""))
        << exported.constData();
    EXPECT_GT(exported.count("\r\n"), batch->recorded.blockCount);

    user.OnMessage("stop and close the batch manager");
    ASSERT_TRUE(RunCommand(Cmd::StopSession));
    EXPECT_FALSE(Control(frame, Bar::IdBar).isVisible());

    LogInWith({});
    user.OnMessage("access rights");
    emit list.doubleClicked(list.model()->index(0, 0));
    EXPECT_THAT(ProjectDocuments(), testing::IsEmpty());
}

void WriteSessionOf(const ExampleFolder& example)
{
    WriteTestFile(example.Path("plant.bms"), "ZELK Batch session file\nSESSION:Plant\t" +
                                                 example.Path("all.bdb").toUtf8() + '\t' +
                                                 example.Path("Batches").toUtf8() + "\nUNIT:Oven\t" +
                                                 example.Path("Demo.pro").toUtf8() + "\nMASK:Standard\nEND:\n");
}

/// Whether a batch runs on the first unit, as its controller hears it; nothing while the program is busy.
std::optional<bool> AskAsController(int port)
{
    const std::unique_ptr<modbus_t, void (*)(modbus_t*)> client{modbus_new_tcp("127.0.0.1", port), modbus_free};
    modbus_set_slave(client.get(), 1);
    modbus_set_response_timeout(client.get(), 30, 0);
    EXPECT_EQ(modbus_connect(client.get()), 0);
    std::uint8_t runs = 0;
    const int count = modbus_read_bits(client.get(), 0, 1, &runs);
    EXPECT_TRUE(count == 1 || errno == EMBXSBUSY) << modbus_strerror(errno);
    modbus_close(client.get());
    return count == 1 ? std::optional(runs != 0) : std::nullopt;
}

TEST(BatchJourney, NoControllerTakesAUnitForFreeWhileTheQuestionBeforeTheAutostartStands)
{
    const ExampleFolder example("0.01");
    QByteArray keys = ReadTestFile(example.keyFile) + "#LISTEN:\r\n127.0.0.1\r\n";
    WriteTestFile(example.keyFile, keys.replace("#AUTOSTARTQUESTION:\r\n0", "#AUTOSTARTQUESTION:\r\n30"));
    QFile::remove(example.Path("Demo.prl"));
    WriteSessionOf(example);
    const int port = FreePort();
    {
        CZelkApp app;
        ASSERT_TRUE(app.InitInstance({"zelk", "--ini", example.keyFile}));
        ChangeSettings([port](BaseConfigInfo& settings) {
            settings.batch.managerMenu = settings.start.autostart = settings.ecs.active = true;
            settings.ecs.port = port;
        });
        ASSERT_TRUE(SaveBaseConfig());
        BatchManager& manager = TheBatchManager();
        ASSERT_TRUE(manager.Load(example.Path("plant.bms")) && manager.StartSession());
        ASSERT_TRUE(manager.StartBatch(0, BatchTrigger::Automatic));
        manager.KeepForNextStart();
        app.ExitInstance();
    }
    // As in a new process.
    TheBatchManager().Unload();
    TheStartState() = {};
    while (TheCommandQueue().Withdraw([](const MainFrameCommandInfo&) { return true; })) {
    }

    DialogDriver user;
    user.OnDialog([port](QWidget& question) {
        EXPECT_EQ(AskAsController(port), std::nullopt);
        question.findChild<QPushButton*>()->click();
    });
    CZelkApp app;
    ASSERT_TRUE(app.InitInstance({"zelk", "--ini", example.keyFile}));
    EXPECT_EQ(AskAsController(port), true);
    TheBatchManager().KeepForNextStart();
    app.ExitInstance();
}

TEST(BatchJourney, ABatchGoesOnAfterAKillAndAfterAStopOfTheServiceAndOfTheDesktopProgram)
{
    const ExampleFolder example("0.01");
    WriteTestFile(example.keyFile, ReadTestFile(example.keyFile) + "#AUTOSTARTQUESTION:\r\n0\r\n");
    QFile::remove(example.Path("Demo.prl"));
    ASSERT_NO_FATAL_FAILURE(SaveEachScanAtOnce(example.Path("Demo.pro")));
    WriteSessionOf(example);
    const auto ended = [&](const std::function<void()>& work) {
        CZelkApp app;
        ASSERT_TRUE(app.InitInstance({"zelk", "--ini", example.keyFile}));
        work();
        app.ExitInstance();
    };
    // The first run leaves the session with a running batch, as "Smart quit" does.
    ended([&] {
        ChangeSettings([](BaseConfigInfo& settings) { settings.batch.managerMenu = settings.start.autostart = true; });
        ASSERT_TRUE(SaveBaseConfig());
        BatchManager& manager = TheBatchManager();
        ASSERT_TRUE(manager.Load(example.Path("plant.bms")) && manager.StartSession());
        ASSERT_EQ(manager.PrepareBatch(0, {.silent = true}, "Bread"), BatchPrepareResult::Prepared);
        ASSERT_TRUE(manager.StartBatch(0, BatchTrigger::Automatic));
        manager.KeepForNextStart();
    });

    // At the next start the session's drive is not there yet, and the user quits to try once more.
    ASSERT_TRUE(QFile::rename(example.Path("plant.bms"), TestPath("away")));
    DialogDriver windows;
    windows.OnDialog([](QWidget& dialog) { dialog.findChild<QPushButton*>()->click(); });
    ended([] {
        ScriptedPrompts user;
        user.answers = {REQ_CONFIRMED};
        ASSERT_TRUE(RunCommand(Cmd::Quit));
        EXPECT_TRUE(QTest::qWaitFor([] { return TheApp().Closing().IsFinished(); }, 40000));
    });
    ASSERT_TRUE(QFile::rename(TestPath("away"), example.Path("plant.bms")));

    struct Run {
        bool isService;
        bool kill;
    };
    QByteArray recorded;
    for (const auto& [isService, kill] :
         {Run{false, false}, Run{false, true}, Run{true, true}, Run{true, false}, Run{true, true}}) {
        ChildProcess program(ProgramFolderOfBuild() + "/zelk",
                             QStringList{"--ini", example.keyFile} + QStringList(isService, "-SERVICE"));
        const auto data = [&] { return ReadTestFile(example.Path("Demo~Bread.dat")); };
        // A kill can tear the last block, which the next start cuts off.
        constexpr int BlockLength = 61;
        recorded = data();
        recorded.chop(recorded.size() % BlockLength);
        ASSERT_TRUE(Eventually([&] { return data().size() > recorded.size() + 200; }));
        if (kill)
            program.Kill();
        else
            EXPECT_EQ(program.Terminate(), 0);
        EXPECT_TRUE(data().startsWith(recorded));
        EXPECT_THAT(QDir(example.Path("Batches")).entryList(QDir::Files), testing::IsEmpty());
    }
    EXPECT_THAT(QDir(example.folder).entryList({"*.dat"}).filter("~"), testing::ElementsAre("Demo~Bread.dat"));
    EXPECT_TRUE(ReadTestFile(example.Path("#bm_autostart.inf")).startsWith("#ZELK BM AUTOSTART FILE"));
}

} // namespace
