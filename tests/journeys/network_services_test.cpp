// SQL logging, cloud upload, external control and the central server in the whole program, with their threads.

#include "app/core/shutdown.h"
#include "app/engine/engine_services.h"
#include "common/connector.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/hooks/data_logging.h"
#include "engine/hooks/external_control.h"
#include "engine/hooks/krs_client.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/scheduled_jobs.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/batch/session/batch_manager.h"
#include "features/sql_logging/sql_statements.h"
#include "platform/io/tcp_socket.h"
#include "platform/stop_signal.h"
#include "support/central_server.h"
#include "support/cloud_service.h"
#include "support/scripted_prompts.h"
#include "support/sql_server.h"
#include "support/test_users.h"
#include "support/ui/running_program.h"
#include "support/ui/script_steps.h"

#include <gmock/gmock.h>

#include <csignal>

using namespace std::chrono_literals;

namespace {

bool Comes(const std::function<bool()>& condition)
{
    return QTest::qWaitFor(condition, 60'000);
}

class NetworkServices : public testing::Test {
protected:
    NetworkServices()
    {
        TheDAManager().RemoveProject(project);
        ChangeStartupSettings([](StartupSettings& settings) { settings.publicListenAddress = "127.0.0.1"; });
        ChangeSettings([this](BaseConfigInfo& settings) { settings.ecs.port = port; });
        Connected<ExternalControlServer>().Start();
    }

    /// Writes the values, or without any reads one.
    QByteArray Mbpoll(int address, const QStringList& values = {}, const QString& table = "4") const
    {
        ChildProcess poll("mbpoll", QStringList{"-0", "-1", "-o", "10", "-t", table, "-p", QString::number(port), "-r",
                                                QString::number(address), "127.0.0.1"} +
                                        values);
        poll.Process().waitForFinished(-1);
        EXPECT_EQ(poll.Process().exitCode(), 0);
        return poll.Process().readAll().simplified().split(' ').last();
    }

    const RunningProgram program;
    CProject& project = *program.project;
    const int port = FreePort();
};

TEST_F(NetworkServices, AControllerStartsAProjectThatLogsToADatabaseAndTheCloud)
{
    SqlServer database(SqlServer::PostgreSql);
    const CloudService cloud;
    EXPECT_EQ(Connected<SqlLogging>().TestConnection(database.ConnectionString()), std::nullopt);
    EXPECT_THAT(Connected<SqlLogging>().TestConnection("DSN=none").value_or("").toStdString(),
                testing::HasSubstr("not found"));
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.sqlConnections[0] = {true, database.ConnectionString()};
        settings.cloudConnections[0] = {true, cloud.Url()};
    });
    project.settings.sqlConnection = project.settings.cloudConnection = 0;
    project.channels[0].settings.sqlColumnName = "first";

    Mbpoll(0, {"1"});
    EXPECT_TRUE(std::ranges::none_of(TheCommandQueue().Commands(), [](const auto& command) {
        return command.code == MF_CMD_START_PROJECT;
    })) << "no name, no project";
    Mbpoll(0, {"1", "0", "0", "0x454D"});
    ASSERT_TRUE(Comes([&] { return project.run.scanCount > 2 && project.IsMeasuring(); }));
    project.run.serviceJobs.Set({ServiceJob::SqlRowDue, ServiceJob::CloudValuesDue});
    EXPECT_TRUE(Comes([&] { return cloud.Messages().size() == 2; }));
    EXPECT_TRUE(Comes([&] { return !database.Ask("select first from zelk_demo where first < 1e30").isEmpty(); }));
    Mbpoll(0, {"2"});
    EXPECT_TRUE(Comes([&] { return !project.IsMeasuring(); }));
}

TEST_F(NetworkServices, AControllerLogsAUserInAndRunsABatch)
{
    BatchSessionInfo session;
    session.file = program.example.Path("plant.bms");
    session.database = program.example.Path("all.bdb");
    session.folder = program.example.Path("batches");
    session.masks.emplace_back().presetText = "Bread";
    session.units.emplace_back().projectName = project.files.path;
    ASSERT_TRUE(TheBatchManager().Adopt(session) && TheBatchManager().StartSession());
    ChangeUsers([](UserAdministration& all) {
        all.users = {MakeTestUser("Al", "7", "pw", {Right::StartBatch, Right::StopBatch})};
    });

    Mbpoll(9, {"0x416C"});
    Mbpoll(19, {"0x3700"});
    Mbpoll(29, {"0x7077"});
    Mbpoll(44, {"3"});
    Mbpoll(39, {"1"});
    EXPECT_EQ(Mbpoll(90), "1");
    EXPECT_EQ(Mbpoll(1, {}, "0"), "1");
    Mbpoll(1, {"1"});
    ASSERT_TRUE(Comes([&] { return TheBatchManager().RunningBatchCount() == 1 && project.run.scanCount > 2; }));
    EXPECT_EQ(Mbpoll(0, {}, "0"), "1");
    Mbpoll(1, {"2"});
    EXPECT_TRUE(Comes([] { return !TheBatchManager().HasBatches(); }));
    TheBatchManager().Stop({}, {});
}

TEST_F(NetworkServices, AScriptAndThePluginAnswerATextCommandOverItsOwnConnection)
{
    ChangeStartupSettings([](StartupSettings& settings) { settings.customLibrary = STANDIN_DIR + "/libcustom.so"; });
    Connected<PluginHooks>().LoadLibraries();
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.ecs.protocol = EcsProtocol::Ascii;
        settings.ecs.commandEnd = EcsCommandEnd::Character;
        settings.ecs.endCharacter = ';';
        settings.ecs.runScript = true;
        settings.ecs.script = WriteScript("ecs.zbs", "ECSReply \"<\" & GetScriptData() & GetScriptType() & \">\", 0");
    });
    platform::TcpSocket asking;
    asking.Create();
    asking.BeginConnect("127.0.0.1", port);
    ASSERT_EQ(asking.WaitConnected(30s), platform::ConnectProgress::Connected);
    asking.Write("level;", 30s);
    QByteArray answer;
    EXPECT_TRUE(Comes([&] {
        std::array<std::uint8_t, 100> bytes;
        answer += QByteArrayView(bytes.data(), asking.Read(bytes, 1ms).value_or(0));
        return answer.size() >= 17;
    }));
    EXPECT_EQ(answer, "level;<level;245>") << "first the plug-in, then the script";

    Connected<ExternalControlServer>().Stop();
    EXPECT_EQ(ReadTestFile(program.example.Path("calls.txt")), "Shutdown\n");
}

TEST(CentralServerJourney, AUserFileThatChangesThereIsReadAgain)
{
    const RunningProgram program;
    CentralServer server;
    server.Up();
    ASSERT_TRUE(Connected<KRSClient>().Connect());
    // Without an administrator's password, so that nobody has to log in.
    WriteTestUsers({MakeTestUser("Al", "7", "pw")}, [](UserAdministration& all) { all.settings.administrators = {}; });
    ChangeUsers([](UserAdministration& all) { all.users.clear(); });
    EXPECT_TRUE(Comes([] { return Users()->UserNamed("Al") != nullptr; }));
}

struct LoggingEnd {
    const char* name;
    void (*end)(CProject& project);
};

class SqlLoggingEnds : public testing::TestWithParam<LoggingEnd> {};

bool HasQuit()
{
    return TheApp().Closing().IsFinished();
}

INSTANTIATE_TEST_SUITE_P(All, SqlLoggingEnds,
                         testing::Values(LoggingEnd{"Close",
                                                    [](CProject& project) {
                                                        TheDAManager().RemoveProject(project);
                                                        CloseProject(project);
                                                    }},
                                         LoggingEnd{"Quit",
                                                    [](CProject& project) {
                                                        TheDAManager().RemoveProject(project);
                                                        RunCommand(Cmd::Quit);
                                                        EXPECT_TRUE(Comes(HasQuit));
                                                    }},
                                         LoggingEnd{"SmartQuit",
                                                    [](CProject&) {
                                                        RunCommand(Cmd::SmartQuit);
                                                        EXPECT_TRUE(Comes(HasQuit));
                                                    }},
                                         LoggingEnd{"Sigterm",
                                                    [](CProject&) {
                                                        std::raise(SIGTERM);
                                                        EXPECT_TRUE(Comes(HasQuit));
                                                    }}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(SqlLoggingEnds, TheLastScansStillGetToTheDatabase)
{
    SqlServer database(SqlServer::PostgreSql);
    platform::CatchStopSignals();
    const RunningProgram program;
    ScriptedPrompts user;
    user.answers = {REQ_CONFIRMED};
    CProject& project = *program.project;
    ChangeSettings([&](BaseConfigInfo& settings) { settings.sqlConnections[0] = {true, database.ConnectionString()}; });
    project.settings.sqlConnection = 0;
    project.channels[0].settings.sqlColumnName = "first";
    InitSqlLogging(project);
    project.run.lastSqlTime = 0;
    const auto rows = [&] { return database.Ask("select scantime from zelk_demo").size(); };
    ASSERT_TRUE(Comes([&] { return rows() > 0; }));
    const qsizetype before = rows();
    // Right behind a row, the next is the furthest away.
    ASSERT_TRUE(Comes([&] { return rows() > before; }));
    const int scans = project.run.scanCount;
    ASSERT_TRUE(Comes([&] { return project.run.scanCount > scans + 2; }));
    GetParam().end(project);

    const QString last =
        SqlStatements(SqlDialect::PostgreSql).TimeField({}, project.run.loggedScanTime, true).value.text;
    EXPECT_TRUE(Comes([&] {
        return database.Ask("select max(scantime) = " + last + " from zelk_demo") == QStringList("t");
    })) << last.toStdString()
        << database.Ask("select max(scantime) from zelk_demo").join(' ').toStdString();
}

/// Waits long enough for a real service under a sanitizer.
template <typename Condition>
bool HappensInService(Condition condition)
{
    return QTest::qWaitFor(condition, 120'000);
}

} // namespace

TEST(ServiceNetworkServices, AllOfThemServeWithoutADesktop)
{
    const ExampleFolder example("0.1");
    const int port = FreePort();
    const CloudService cloud;
    CentralServer central;
    central.Up();
    SqlServer database(SqlServer::MariaDb);
    WriteTestFile(example.keyFile, ReadTestFile(example.keyFile) + "#LISTEN:\r\n127.0.0.1\r\n");
    {
        const UserFileSettings atServer = Settings()->userFile;
        LoadStartupSettings({.arguments = {"--ini", example.keyFile}});
        const EngineServices engine;
        ASSERT_TRUE(LoadBaseConfig());
        WriteTestUsers({MakeTestUser("Al", "7", "pw")});
        central.Store("user.inf", ReadTestFile(UserFilePath()));
        ASSERT_TRUE(QFile::remove(UserFilePath()));
        ChangeSettings([&](BaseConfigInfo& settings) {
            settings.userFile = atServer;
            settings.ecs = {.active = true, .port = port};
            settings.sqlConnections[0] = {true, database.ConnectionString()};
            settings.cloudConnections[0] = {true, cloud.Url()};
        });
        ASSERT_TRUE(SaveBaseConfig());
        const std::shared_ptr<CProject> project = MakeProject();
        ASSERT_EQ(OpenProject(*project, example.Path("Demo.pro")), ProjectOpenResult::Opened);
        project->settings.sqlConnection = project->settings.cloudConnection = 0;
        project->channels[0].settings.sqlColumnName = "first";
        ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);
    }

    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    EXPECT_TRUE(
        HappensInService([&] { return !database.Ask("select first from zelk_demo where first < 1e30").isEmpty(); }));
    EXPECT_TRUE(HappensInService([&] { return !cloud.Messages().isEmpty(); }));
    EXPECT_TRUE(HappensInService([&] { return !central.Received().filter("4 ").isEmpty(); })) << "the audit trail";

    ChildProcess poll("mbpoll", {"-0", "-1", "-o", "10", "-p", QString::number(port), "-r", "0", "127.0.0.1", "2", "0",
                                 "0", "0x4465"});
    EXPECT_TRUE(poll.Process().waitForFinished(-1) && poll.Process().exitCode() == 0);
    EXPECT_TRUE(HappensInService([&] {
        const qsizetype size = example.Data().size();
        QTest::qWait(1000);
        return example.Data().size() == size;
    })) << "the controller has stopped the project";
    EXPECT_EQ(service.Terminate(), 0);
}
