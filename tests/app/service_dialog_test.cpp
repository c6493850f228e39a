#include "app/service/service_dialog.h"
#include "common/format.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/external_control.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/program/settings.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"

#include <QFile>

#include <gtest/gtest.h>

namespace {

/// Runs against a script in place of systemctl, which fails for the command named in the file "fail".
class ServiceDialog : public testing::Test {
protected:
    ServiceDialog()
    {
        WriteTestFile(systemctl,
                      "#!/bin/sh\ncd \"$(dirname \"$0\")\"\necho \"$*\" >> calls\n"
                      "[ \"$2\" = \"$(cat fail)\" ] && exit 5\n"
                      "case $2 in start|restart) echo active > state;; stop) echo deactivating > state;;\n"
                      "is-enabled) cat enabled;; disable) rm -f enabled;; is-active) cat state;; esac\nexit 0\n");
        QFile::setPermissions(systemctl, QFile::ReadOwner | QFile::ExeOwner);
        WriteTestFile(TestPath("fail"), "");
        WriteTestFile(TestPath("state"), "inactive");
        ProgramFolders folders;
        folders.work = TestFolder();
        SetProgramFolders(folders);
        TheAuditTrail().SetActive(true);
    }

    static std::vector<AuditAction> Audited()
    {
        std::vector<AuditAction> actions;
        for (const AuditRecord& record : TheAuditTrail().RecentRecords())
            actions.push_back(record.action);
        return actions;
    }

    /// The service needs its port.
    struct Controllers : ExternalControlServer {
        void Start() override { listens = true; }
        void Stop() override { listens = false; }

        bool listens = true;
        Connection<ExternalControlServer> connection{*this};
    } controllers;

    struct Client : RemoteClient {
        void SetProjectServerConnection(std::optional<int> connection) override { projectServer = connection; }

        std::optional<int> projectServer = LocalServiceConnection;
        Connection<RemoteClient> connection{*this};
    } client;

    const QString systemctl = TestPath("systemctl");
    const QString unitFile = TestPath("units/ZELK-Service.service");
    /// The service ends while the dialog waits for that.
    struct : ScriptedPrompts {
        PumpResult PumpEvents() override
        {
            if (ReadTestFile(TestPath("state")) == "deactivating\n") {
                EXPECT_FALSE(IsServiceClient()) << "the main tick would connect to it again";
                WriteTestFile(TestPath("state"), "inactive");
            }
            return {};
        }
    } prompts;
    TestClock clock;
    bool ownsFolder = true;
    ServiceOperations operations{{systemctl, TestPath("units"), true}, [this](bool owner) {
                                     ownsFolder = owner;
                                     EXPECT_TRUE(owner || !controllers.listens);
                                     return true;
                                 }};
};

TEST_F(ServiceDialog, InstallsAndUninstallsAndLeavesNoUnitAfterAFailure)
{
    DialogZELKService dialog(operations);
    dialog.show();
    WriteTestFile(TestPath("fail"), "enable");
    Click(dialog, DialogZELKService::IdInstall);
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_FALSE(QFile::exists(unitFile));

    WriteTestFile(TestPath("fail"), "");
    Click(dialog, DialogZELKService::IdInstall);
    EXPECT_FALSE(dialog.isVisible());
    EXPECT_TRUE(ReadTestFile(unitFile).contains("\" \"-SERVICE\"\n"));
    EXPECT_TRUE(ReadTestFile(TestPath("calls")).contains("--user enable ZELK-Service.service\n"));
    EXPECT_GT(prompts.paintCount, 0) << "systemd may take long";

    dialog.show();
    Click(dialog, DialogZELKService::IdUninstall);
    EXPECT_FALSE(QFile::exists(unitFile));
    EXPECT_EQ(Audited(), (std::vector{AuditAction::ServiceInstalled, AuditAction::ServiceRemoved}));
}

TEST_F(ServiceDialog, OnlyWhatHappenedIsAudited)
{
    ASSERT_TRUE(operations.Install());
    ChangeSettings([](BaseConfigInfo& settings) { settings.ecs.active = true; });
    EXPECT_FALSE(operations.Start()) << "the service publishes no status";
    EXPECT_TRUE(ownsFolder && controllers.listens);

    SetServiceMode(true);
    CreateServiceConnection();
    SetServiceMode(false);
    EXPECT_TRUE(operations.Start());
    EXPECT_FALSE(ownsFolder);
    EXPECT_FALSE(operations.Uninstall());

    WriteTestFile(TestPath("fail"), "stop");
    EXPECT_FALSE(operations.Stop());
    EXPECT_EQ(GetProgramMode(), ProgramMode::ServiceClient);

    WriteTestFile(TestPath("fail"), "");
    CloseServiceConnection();
    EXPECT_TRUE(operations.Stop());
    EXPECT_EQ(GetProgramMode(), ProgramMode::Config);
    EXPECT_FALSE(client.projectServer) << "projects are not made there any more";
    EXPECT_EQ(Audited(),
              (std::vector{AuditAction::ServiceInstalled, AuditAction::ServiceStarted, AuditAction::ServiceStopped}));
    EXPECT_FALSE(controllers.listens);
    EXPECT_TRUE(operations.Uninstall());
    EXPECT_TRUE(controllers.listens) << "this program measures again";
}

TEST_F(ServiceDialog, TakesTheUnitThatWasEnabledByHandForItsOwn)
{
    EXPECT_FALSE(operations.Unit().IsServiceInstalled());
    WriteTestFile(TestPath("enabled"), "enabled\n");
    EXPECT_EQ(operations.Unit().QueryServiceState(), ServiceUnit::State::Stopped);
    EXPECT_TRUE(operations.Install());
    EXPECT_FALSE(QFile::exists(unitFile));
    EXPECT_TRUE(operations.Uninstall());
    EXPECT_FALSE(operations.Unit().IsServiceInstalled());
}

TEST_F(ServiceDialog, TellsARestartFromAStop)
{
    const char job[] = "JOB UNIT                 TYPE    STATE\n21  ZELK-Service.service %s running";
    for (const auto& [question, answer, startsAgain] : {
             std::tuple("--user list-jobs ZELK-Service.service", Format(job, "restart"), true),
             {"--user list-jobs ZELK-Service.service", Format(job, "stop   "), false},
             {"--user is-system-running", "stopping", true},
             {"is-system-running", "stopping", true}, // under a unit of the system with "User="
         }) {
        WriteTestFile(systemctl, Format("#!/bin/sh\n[ \"$*\" = \"%s\" ] && echo '%s'\n", question, answer).toUtf8());
        EXPECT_EQ(operations.Unit().WillStartAgain(), startsAgain) << question << answer.toStdString();
    }
}

/// A stop would end for good what users had started.
TEST_F(ServiceDialog, RestartsTheServiceInOneStep)
{
    ASSERT_TRUE(operations.Install());
    WriteTestFile(TestPath("state"), "active");
    SetServiceMode(true);
    CreateServiceConnection();
    SetServiceMode(false);
    EXPECT_TRUE(operations.Restart());
    const QByteArray calls = ReadTestFile(TestPath("calls"));
    EXPECT_TRUE(calls.contains("--user restart ") && !calls.contains("--user stop ")) << calls.toStdString();
    EXPECT_TRUE(IsServiceClient());

    CloseServiceConnection();
    EXPECT_FALSE(operations.Restart()) << "it does not come back";
    EXPECT_EQ(Audited(), (std::vector{AuditAction::ServiceInstalled, AuditAction::ServiceStopped,
                                      AuditAction::ServiceStarted, AuditAction::ServiceStopped}));
}

TEST_F(ServiceDialog, PathsCannotChangeTheUnit)
{
    ASSERT_TRUE(operations.Unit().Install({"/opt/a b/zelk", "50%$HOME\"\nUser=root"}));
    EXPECT_TRUE(ReadTestFile(unitFile).contains(R"(ExecStart="/opt/a b/zelk" "50%%$$HOME\"\nUser=root")"));
}

} // namespace
