// An operator who may do little runs a batch at the process screen, a colleague who may do nothing is refused
// everywhere, and the audit trail knows who did what.

#include "drivers/modbus/modbus_driver.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/audit/audit_reader.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/change/take_over.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/batch/ui/dialog_batch_input.h"
#include "features/consumption/definitions.h"
#include "features/consumption/ui/manager_view.h"
#include "features/printing/paint/layout_file.h"
#include "features/printing/ui/layout_selection.h"
#include "features/screens/design_editor.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "support/modbus_server.h"
#include "support/ui/browser.h"
#include "support/ui/login_steps.h"
#include "support/ui/printouts.h"
#include "support/ui/running_program.h"
#include "support/ui/user_pages.h"
#include "toolkit/frames/view_commands.h"
#include "workbench/main/window_openers.h"
#include "workbench/windows/report_window.h"

#include <QTreeView>

#include <gmock/gmock.h>

namespace {

bool Soon(const std::function<bool()>& condition)
{
    return QTest::qWaitFor(condition, 60000);
}

class Operator : public testing::Test {
protected:
    Operator()
    {
        TheDAManager().RemoveProject(project);
        TheAuditTrail().SetActive(true);
        ModbusDriver::SettingsOf(GetDevice(0)).writeList = {{.address = 1, .outputKind = ModbusOutputKind::Coil}};
        InitDeviceIoLists();
        project.settings.defaultPrintLayouts.fill(TestPath("book.ply"));
        EXPECT_TRUE(SaveLayout(TestPath("book.ply"), BookLayout()));
        StoreReport(project, {}, {.name = "Shift", .title = "Steam", .items = {{.text = "Boiler"}}});
        ServePages();
        RunSession();
        WriteTestUsers({MakeTestUser("Anna", "7", "Secret1",
                                     {Right::SetupBatch, Right::StartBatch, Right::StopBatch, Right::LoadBatchFile,
                                      Right::OpenAlarmWindow, Right::AcknowledgeAlarm, Right::ResourceAnalysisReport,
                                      Right::WebServer, AccessGroupRight(0)}),
                        MakeTestUser("Ben", "8", "Secret2", {Right::LogEvent})},
                       [](UserAdministration& all) {
                           for (UserInfo& user : all.users)
                               user.securityLevel = SecurityLevel::SECURITY_ALL_PROJECTS;
                       });
        SetLoginSession({.loggedIn = true, .administratorSlot = 0});
    }

    void ServePages() const
    {
        ChangeStartupSettings([](StartupSettings& settings) { settings.publicListenAddress = "127.0.0.1"; });
        ChangeSettings([this](BaseConfigInfo& settings) {
            settings.web.active = settings.web.showLogin = true;
            settings.web.port = webPort.toInt();
        });
        for (const char* page : {"zelk_login.htm", "zelk.css", "index.asp"})
            QFile::copy(ProgramFolderOfBuild() + "/web/" + page, Settings()->web.rootFolder + '/' + page);
        Connected<WebNotifications>().StartWebServer();
    }

    static SWItemInfo ButtonItem(int place, SWButtonAction kind, const QStringList& names = {}, int accessGroups = 1)
    {
        SWItemInfo item = MakeNewItem(SWItemType::Button, {10 + 110 * place, 10, 100, 30}, 0);
        item.accessGroups = accessGroups;
        item.actions = {{static_cast<int>(kind), names}};
        return item;
    }

    void RunSession()
    {
        BatchSessionInfo session;
        session.file = program.example.Path("plant.bms");
        session.database = program.example.Path("all.bdb");
        session.folder = program.example.Path("batches");
        session.units.emplace_back().name = "Oven";
        session.units[0].projectName = project.files.path;
        session.masks.emplace_back();
        ASSERT_TRUE(TheBatchManager().Adopt(session) && TheBatchManager().StartSession());
        const QStringList coil{GetDevice(0).name + ": DO1"};
        ReplaceScreens(
            project,
            {{ButtonItem(Prepare, SWButtonAction::ConfigBatch), ButtonItem(Start, SWButtonAction::StartProject),
              ButtonItem(Stop, SWButtonAction::StopProject), ButtonItem(Heat, SWButtonAction::SetOutputs, coil),
              ButtonItem(Service, SWButtonAction::SetOutputs, coil, 2)},
             {}});
        Connected<ProjectViews>().OpenStatusBarLinks(project);
    }

    static void LogInAs(const QString& name, const QString& userId, const QString& password)
    {
        DialogDriver user;
        user.OnDialog(LogIn(name, userId, password));
        ASSERT_TRUE(RunCommand(Cmd::Logout));
        ASSERT_TRUE(Soon([] { return !GetActiveProject()->run.jobs.Has(ProjectJob::RightsChanged); }));
    }

    /// The page that the browser is sent to.
    QByteArray LogInAtBrowser(const QString& name, const QString& userId, const QString& password) const
    {
        Curl({"--cookie-jar", TestPath("session"), site});
        const QString form = "LOGIN=%1&USERID=%2&PASSWORD=%3";
        return Curl({"--cookie", TestPath("session"), "--data",
                     form.arg(Scrambled(name), Scrambled(userId), Scrambled(password)), site + "zelk_login.asp"});
    }

    /// As the login page does it: three digits for each character, behind a key that is 0 here.
    static QString Scrambled(const QString& text)
    {
        QString digits = "000000";
        for (int place = 0; place < text.size(); ++place)
            digits += QString("%1").arg(text[place].unicode() + (place % 2 != 0 ? place : -place), 3, 10, QChar('0'));
        return digits;
    }

    void ToggleInBrowser() const
    {
        Curl({"--cookie", TestPath("session"),
              site + "index.asp?TDO:" + QUrl::toPercentEncoding(GetDevice(0).name + ": DO1")});
    }

    enum {
        Prepare,
        Start,
        Stop,
        Heat,
        Service
    };

    static QWidget& ScreenButton(int index)
    {
        return *TheStatusWindowBar().FirstShownProjectList()->commands.at(index).window;
    }

    static void Push(int index) { QTest::mouseClick(&ScreenButton(index), Qt::LeftButton); }

    ModbusServer plant;
    const QString webPort = QString::number(FreePort());
    const QString site = "http://127.0.0.1:" + webPort + '/';
    const RunningProgram program{"0.05", {"--modbus", QString::number(plant.Port())}};
    CProject& project = *program.project;
    PdfPrinters printers;
};

/// "user: action text" of every record in the files.
std::vector<std::string> StoredAuditTrail()
{
    std::vector<std::string> lines;
    const auto records = ReadAuditTrail(
        {TheAuditTrail().Folder(), GetLocalTimeSeconds() - SecondsPerDay, GetLocalTimeSeconds() + SecondsPerDay});
    for (const AuditRecord& record : records.value())
        lines.push_back(record.texts.user.toStdString() + ": " + AuditActionText(record.action).toStdString() + ' ' +
                        record.texts.text.toStdString() + ' ' + record.texts.comment.toStdString());
    return lines;
}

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
    QTreeView& list = Control<QTreeView>(program.Frame(), BatchDatabaseView::IdList);
    ASSERT_TRUE(Soon([&] { return list.model()->rowCount() == 1; }));
    emit list.doubleClicked(list.model()->index(0, 0));
    const std::shared_ptr<CProject> batch = ProjectDocuments().back();
    EXPECT_EQ(batch->settings.origin, ProjectOrigin::BatchFile);
    EXPECT_GT(batch->recorded.blockCount, 10);
    const std::vector<std::string> told{"Anna: Login  ", "Anna: Data acquisition started Oven: Bread ",
                                        "Anna: Alarm acknowledged Channel: 1  Level: 1  Valve shut",
                                        "Anna: Data acquisition stopped Oven: Bread "};
    EXPECT_THAT(StoredAuditTrail(), testing::IsSupersetOf(told));
}

TEST_F(Operator, WhoeverIsRefusedAtTheDeskIsRefusedAtTheScreenAndInTheBrowserToo)
{
    LogInAs("Ben", "8", "Secret2");
    for (const CommandId id : {Cmd::Stop, Cmd::AlarmWindow, Cmd::ResourceReporter, Cmd::ProjectConfiguration})
        EXPECT_FALSE(IsEnabled(id)) << id;
    for (const int button : {Prepare, Start, Stop, Heat, Service}) {
        EXPECT_FALSE(ScreenButton(button).isEnabled()) << button;
        Push(button);
    }
    EXPECT_EQ(LogInAtBrowser("Ben", "8", "Secret2"), "zelk_login.htm");
    ToggleInBrowser();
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
