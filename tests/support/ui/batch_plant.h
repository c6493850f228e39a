#pragma once

#include "drivers/modbus/modbus_driver.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/audit/audit_reader.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/change/take_over.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/batch/session/batch_manager.h"
#include "features/consumption/definitions.h"
#include "features/printing/paint/layout_file.h"
#include "features/screens/design_editor.h"
#include "support/modbus_server.h"
#include "support/ui/browser.h"
#include "support/ui/printouts.h"
#include "support/ui/running_program.h"
#include "support/ui/user_pages.h"

/// The whole program inside the test's process, with a batch session, a process screen, a web page and two users: Anna
/// may run batches, Ben may do nothing.
class BatchPlant {
public:
    BatchPlant()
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
        item.text = QString("Button %1").arg(place);
        item.accessGroups = accessGroups;
        item.actions = {{static_cast<int>(kind), names}};
        return item;
    }

    void RunSession()
    {
        BatchSessionInfo session;
        session.file = program->example.Path("plant.bms");
        session.database = program->example.Path("all.bdb");
        session.folder = program->example.Path("Batches");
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
        Connected<StatusWindow>().OpenStatusBarLinks(project);
    }

    /// Leaves all to another process. Only the instrument and the folder remain.
    ExampleFolder LeaveProgram()
    {
        const ExampleFolder folder = program->example;
        ChangeSettings([&](BaseConfigInfo& settings) {
            settings.start.loadProjectList = false;
            settings.batch.managerMenu = true;
            settings.batch.sessionFile = folder.Path("plant.bms");
            settings.batch.loadSessionAtStart = settings.batch.startSession = true;
        });
        EXPECT_TRUE(SaveBaseConfig() && SaveCfgFile());
        EXPECT_EQ(SaveProjectFile(project), SaveResult::Saved);
        TheBatchManager().Stop({}, {});
        program.reset();
        WriteTestFile(folder.keyFile, ReadTestFile(folder.keyFile) + "#LISTEN:\r\n127.0.0.1\r\n");
        return folder;
    }

    /// The page that the browser is sent to.
    QByteArray LogInAtBrowser(const QString& name, const QString& userId, const QString& password) const
    {
        Curl({"--cookie-jar", TestPath("session"), site});
        const QString form = "LOGIN=%1&USERID=%2&PASSWORD=%3";
        return Curl({"--cookie", TestPath("session"), "--cookie-jar", TestPath("session"), "--data",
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

    ModbusServer plant;
    const QString webPort = QString::number(FreePort());
    const QString site = "http://127.0.0.1:" + webPort + '/';
    std::optional<RunningProgram> program{std::in_place, "0.05",
                                          QStringList{"--modbus", QString::number(plant.Port())}};
    CProject& project = *program->project;
    PdfPrinters printers;
};

/// "user: action text" of every record in the files.
inline std::vector<std::string> StoredAuditTrail()
{
    std::vector<std::string> lines;
    const auto records = ReadAuditTrail(
        {TheAuditTrail().Folder(), GetLocalTimeSeconds() - SecondsPerDay, GetLocalTimeSeconds() + SecondsPerDay});
    for (const AuditRecord& record : records.value())
        lines.push_back(record.texts.user.toStdString() + ": " + AuditActionText(record.action).toStdString() + ' ' +
                        record.texts.text.toStdString() + ' ' + record.texts.comment.toStdString());
    return lines;
}
