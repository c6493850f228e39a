#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/script_host.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_access.h"
#include "features/batch/session/batch_manager.h"
#include "features/external_control/ecs_server.h"
#include "platform/stop_signal.h"
#include "support/batch_rig.h"
#include "support/logged_messages.h"
#include "support/peers.h"
#include "support/test_users.h"

#include <modbus/modbus.h>

#include <csignal>

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class Controller {
public:
    explicit Controller(int port)
    {
        m_socket.Create();
        m_socket.BeginConnect("127.0.0.1", port);
        EXPECT_EQ(m_socket.WaitConnected(30s), platform::ConnectProgress::Connected);
    }

    void Send(const QByteArray& bytes) { m_socket.Write(bytes, 30s); }

    /// Less when the connection ends.
    QByteArray Receive(qsizetype count)
    {
        std::vector<std::uint8_t> bytes(count);
        std::size_t filled = 0;
        while (const std::size_t more =
                   filled < bytes.size() ? m_socket.Read(std::span(bytes).subspan(filled), 30s).value_or(0) : 0)
            filled += more;
        return QByteArrayView(bytes.data(), filled).toByteArray();
    }

private:
    platform::TcpSocket m_socket;
};

class Ecs : public BatchRig {
protected:
    void Listen(EcsSettings ecs = {}, int port = 0)
    {
        ecs.port = port;
        ChangeStartupSettings([](StartupSettings& settings) { settings.publicListenAddress = "127.0.0.1"; });
        ChangeSettings([&](BaseConfigInfo& settings) { settings.ecs = ecs; });
        server.Start();
    }

    static MainFrameCommandInfo NextCommand(MainFrameCommand code)
    {
        MainFrameCommandInfo found;
        EXPECT_TRUE(Eventually([&] {
            return TheCommandQueue().Withdraw([&](const MainFrameCommandInfo& command) {
                return found.code != code && (found = command).code == code;
            });
        }));
        return found;
    }

    ECS server;
};

TEST_F(Ecs, AnswersEveryFrameAndRefusesBadOnes)
{
    Listen();
    Controller controller(server.Port());
    const std::pair<const char*, const char*> exchanges[] = {
        {"1234 0000 000b 01 10 001c 0002 04 4142 4344", "1234 0000 0006 01 10 001c 0002"},
        {"ffff 0000 0006 01 03 001c 0002", "ffff 0000 0007 01 03 04 4142 0000"}, // the password begins at 29
        {"0001 0000 0006 02 04 001c 0001", "0001 0000 0005 02 04 02 0000"},
        {"0001 0000 0006 01 06 09c3 0007", "0001 0000 0006 01 06 09c3 0007"},
        {"0001 0000 0008 01 0f 0002 0003 01 05", "0001 0000 0006 01 0f 0002 0003"},
        {"0001 0000 0006 01 06 09c4 0007", "0001 0000 0003 01 86 02"},
        {"0001 0000 0006 01 03 09c3 0002", "0001 0000 0003 01 83 02"},
        {"0001 0000 0006 01 03 0000 ffff", "0001 0000 0003 01 83 02"},
        {"0001 0000 0006 01 01 031f 0002", "0001 0000 0003 01 81 02"},
        {"0001 0000 000b 01 10 09c3 0002 04 0001 0002", "0001 0000 0003 01 90 02"},
        {"0001 0000 0009 01 10 0000 0005 0a 0001", "0001 0000 0003 01 90 03"},
        {"0001 0000 0002 01 03", "0001 0000 0003 01 83 03"},
        {"0001 0000 0006 01 05 0000 ff00", "0001 0000 0003 01 85 01"},
    };
    for (const auto& [request, answer] : exchanges) {
        controller.Send(QByteArray::fromHex(request));
        const QByteArray expected = QByteArray::fromHex(answer);
        EXPECT_EQ(controller.Receive(expected.size()).toHex(), expected.toHex()) << request;
    }

    for (int first = 0; first < 70'000; first += 500) {
        QByteArray requests, answers;
        for (int number = first; number < first + 500; ++number) {
            const QByteArray id = QByteArray(1, char(number >> 8)) + char(number);
            requests += id + QByteArray::fromHex("0000 0006 01 03 09c3 0001");
            answers += id + QByteArray::fromHex("0000 0005 01 03 02 0007");
        }
        controller.Send(requests);
        ASSERT_TRUE(controller.Receive(answers.size()) == answers) << first;
    }

    controller.Send(QByteArray(1000, 'x'));
    EXPECT_EQ(controller.Receive(1), "") << "closed";
}

TEST_F(Ecs, TextCommandsStartTheScriptWhoseReplyReachesItsOwnConnection)
{
    struct Host : ScriptHost {
        bool HasScriptEngine() override { return true; }
        Connection<ScriptHost> connection{*this};
    } host;
    Listen({.protocol = EcsProtocol::Both,
            .commandEnd = EcsCommandEnd::Character,
            .endCharacter = ';',
            .runScript = true,
            .script = "ecs.vbs"});
    Controller asking(server.Port());
    asking.Send("ab;c");
    const MainFrameCommandInfo command = NextCommand(MF_CMD_START_SCRIPT);
    EXPECT_EQ(command.text1 + ' ' + command.text2 + ' ' + command.text4, "ecs.vbs ab; 127.0.0.1");
    EXPECT_EQ(command.value, 245);

    Controller(server.Port()).Send(QByteArray::fromHex("4142 0000 000b 03 10 001c 0002 04 0102 7077"));
    EXPECT_EQ(NextCommand(MF_CMD_START_SCRIPT).text2, "ECS\nSlave:3\nAddr:28\nData:258,0\n");
    TheScriptQueue().EnqueueScript({.context = {.projectGuid = command.projectGuid}});
    TheScriptQueue().RunNext([](ScriptInfo&) { Connected<ExternalControlServer>().ECSReply("done"); });
    EXPECT_EQ(asking.Receive(4), "done");

    ChangeSettings([](BaseConfigInfo& settings) {
        settings.ecs.commandEnd = EcsCommandEnd::FixedLength;
        settings.ecs.commandLength = 4;
    });
    asking.Send("de");
    asking.Send("fg");
    EXPECT_EQ(NextCommand(MF_CMD_START_SCRIPT).text2, "cdef");
    server.Stop();
    EXPECT_EQ(asking.Receive(1), "");
}

TEST_F(Ecs, AFloodOfTextCommandsHoldsUpNoModbusAndLosesNone)
{
    Listen({.protocol = EcsProtocol::Both,
            .commandEnd = EcsCommandEnd::Character,
            .endCharacter = ';',
            .runScript = true,
            .script = "ecs.vbs"});
    constexpr int CommandCount = 1000;
    QByteArray flood;
    for (int number = 0; number < CommandCount; ++number)
        flood += QByteArray::number(number) + ';';
    Controller(server.Port()).Send(flood);
    EXPECT_TRUE(Eventually([] { return TheCommandQueue().Commands().size() >= 200; }));

    Controller modbus(server.Port());
    modbus.Send(QByteArray::fromHex("0001 0000 0006 01 03 09c3 0001"));
    EXPECT_EQ(modbus.Receive(11).toHex(), "0001000000050103020000");
    for (int number = 0; number < CommandCount; ++number)
        ASSERT_EQ(NextCommand(MF_CMD_START_SCRIPT).text2, QString::number(number) + ';');
}

TEST_F(Ecs, AControllerStartsTheProjectThatHasTheWholeName)
{
    engine.MakeProject(meter.Index(), "Oven 2");
    const auto oven = engine.MakeProject(meter.Index(), "Oven");
    std::vector<std::uint16_t> order{1, 0, 0, 'o' << 8 | 'v', 'e' << 8 | 'n', 0, 0};
    for (const int word : {1, 2, 1}) { // the stop takes the first start back
        order[0] = word;
        EcsUnits().WriteRegisters(0, 0, order);
    }
    EXPECT_EQ(TheCommandQueue().Commands().front().code, MF_CMD_REMOTE_STOP);
    const MainFrameCommandInfo command = NextCommand(MF_CMD_START_PROJECT);
    EXPECT_EQ(command.projectGuid, oven->settings.guid);
    meter.Answer(DEV_CMD_TEST_DEVICE, DEV_STATUS_ERROR);
    EXPECT_EQ(engine.Start(*oven, StartOptions::FromRaw(command.param2)), StartResult::Started) << "without a question";
}

TEST_F(Ecs, APortThatIsTakenIsLogged)
{
    const TcpPeer other;
    Listen({}, other.Port());
    EXPECT_EQ(server.Port(), 0);
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(MessageKind::SystemInformation));
}

/// A session of two units, and libmodbus as the controller of the second.
class EcsSession : public Ecs {
protected:
    EcsSession()
    {
        BatchSessionInfo session;
        session.file = TestPath("plant.bms");
        session.database = database;
        session.folder = folder;
        BatchInputMask& mask = session.masks.emplace_back();
        mask.presetText = "Bread";
        mask.numbering.used = mask.allFieldsRequired = true;
        mask.fields[0].used = mask.fields[1].used = mask.fields[1].numeric = true;
        mask.fields[0].caption = QString(50, 'c');
        mask.fields[1].lastValue = "12";
        session.masks.emplace_back().presetText = "Cake";
        for (const QString name : {"Mixer", "Oven"}) {
            const auto project = engine.MakeProject(meter.Index(), name);
            InitScanDevices(*project);
            session.units.emplace_back().projectName = project->files.path;
        }
        EXPECT_TRUE(manager.Adopt(session) && manager.StartSession());
        Listen();
        client.reset(modbus_new_tcp("127.0.0.1", server.Port()));
        modbus_set_slave(client.get(), 2);
        modbus_set_response_timeout(client.get(), 30, 0);
        EXPECT_EQ(modbus_connect(client.get()), 0);
    }

    ~EcsSession() override { modbus_close(client.get()); }

    void Write(int first, const std::vector<std::uint16_t>& values)
    {
        ASSERT_GT(modbus_write_registers(client.get(), first, int(values.size()), values.data()), 0);
    }

    void WriteText(int first, const QByteArray& text)
    {
        const QByteArray padded = text.leftJustified(20, ' ');
        std::vector<std::uint16_t> values(11);
        for (int index = 0; index < 10; ++index)
            values[index] = std::uint16_t(padded[2 * index] << 8 | padded[2 * index + 1]);
        values.resize(first < 100 ? 10 : 11);
        Write(first, values);
    }

    std::vector<std::uint16_t> Read(int first, int count = 1)
    {
        std::vector<std::uint16_t> values(count);
        EXPECT_EQ(modbus_read_registers(client.get(), first, count, values.data()), count);
        return values;
    }

    QByteArray ReadText(int first)
    {
        QByteArray text;
        for (const std::uint16_t value : Read(first, 20))
            text += QByteArray(1, char(value >> 8)) + char(value);
        return QByteArray(text.constData()).trimmed();
    }

    bool Coil(int number)
    {
        std::uint8_t on = 0;
        EXPECT_EQ(modbus_read_bits(client.get(), number, 1, &on), 1);
        return on != 0;
    }

    BatchInfo StartBatch()
    {
        Write(1, {1});
        EXPECT_TRUE(Coil(0));
        manager.StartRequestedBatch({.unit = NextCommand(MF_CMD_BATCH_START).param4});
        engine.Run(2);
        const auto session = manager.Snapshot();
        const BatchInfo* batch = session->Batch(session->GetRunningBatchOfUnit(1));
        return batch ? *batch : BatchInfo();
    }

    void StopBatch()
    {
        Write(1, {2});
        manager.StopRequestedBatch({.unit = NextCommand(MF_CMD_BATCH_STOP).param4});
        EXPECT_FALSE(Coil(0));
    }

    BatchInfo FillInAndStart()
    {
        for (const int text : {120, 160, 220}) {
            WriteText(text, "7");
            ReadText(text);
        }
        return StartBatch();
    }

    /// The order waits in the queue meanwhile.
    void StopAfter(double seconds)
    {
        Write(1, {2});
        engine.Run(seconds);
        TheCommandQueue().RunNext(GetLocalTimeSeconds(), [this](MainFrameCommandInfo& command) {
            manager.StopRequestedBatch({.unit = command.param4, .texts = {command.text1}});
            return CommandOutcome::Done;
        });
    }

    BatchManager& manager = TheBatchManager();
    std::unique_ptr<modbus_t, void (*)(modbus_t*)> client{nullptr, modbus_free};
};

TEST_F(EcsSession, AControllerFillsInABatchAndStartsIt)
{
    EXPECT_EQ(ReadText(100) + ReadText(120) + ReadText(160), "BatchBread1");
    EXPECT_EQ(ReadText(200), QByteArray(39, 'c'));
    EXPECT_THAT(Read(260), ElementsAre(12));
    WriteText(120, "Rye");
    EXPECT_EQ(ReadText(120), "Rye");
    Write(1, {1});
    EXPECT_THAT(Read(91), ElementsAre(2)) << "an input is empty";
    EXPECT_FALSE(Coil(0));

    Write(8, {1});
    const auto requested = Read(8);
    engine.clock.Advance(5);
    Write(8, {1});
    EXPECT_EQ(Read(8), requested);

    WriteText(220, "Ann");
    const BatchInfo first = StartBatch();
    EXPECT_EQ(first.batchText + first.lotNumber + first.fields[0].value + first.fields[1].value, "Rye1Ann12");
    EXPECT_THAT(Read(91), ElementsAre(1));
    EXPECT_EQ(ReadText(120) + ReadText(160), "Bread2") << "the defaults of the next batch";
    StopBatch();

    Write(1, {0x100});
    WriteText(160, "77");
    Write(1, {0x103});
    const MainFrameCommandInfo prepare = NextCommand(MF_CMD_BATCH_PREPARE);
    manager.PrepareWaitingBatch(prepare.value, {}, {});
    EXPECT_EQ(StartBatch().mask, 1);
}

TEST_F(EcsSession, WhatAControllerWritesBeforeItReadsOutlivesTheDefaults)
{
    WriteText(120, "Rye");
    WriteText(220, "Ann");
    EXPECT_EQ(ReadText(120) + ReadText(220), "RyeAnn");
    WriteText(160, "7");
    const BatchInfo batch = StartBatch();
    EXPECT_EQ(batch.batchText + batch.lotNumber + batch.fields[0].value + batch.fields[1].value, "Rye7Ann12");
}

TEST_F(EcsSession, WhatAControllerWritesOnceItsStartIsAcceptedIsForTheNextBatch)
{
    const auto inputs = [this] { return ReadText(120) + ReadText(160) + ReadText(220); };
    const auto start = [this] { manager.StartRequestedBatch({.unit = NextCommand(MF_CMD_BATCH_START).param4}); };
    const auto running = [this] {
        const BatchInfo batch = *manager.Snapshot()->Batch(manager.Snapshot()->GetRunningBatchOfUnit(1));
        return batch.batchText + batch.lotNumber + batch.fields[0].value;
    };
    EXPECT_EQ(inputs(), "Bread1");
    WriteText(120, "Rye");
    WriteText(220, "Ann");
    Write(1, {1});
    engine.clock.Advance(1);
    WriteText(120, "Oat");
    EXPECT_EQ(ReadText(160), "") << "it is not known yet";
    WriteText(220, "Bob");
    start();
    EXPECT_EQ(running(), "Rye1Ann");
    EXPECT_EQ(inputs(), "Oat2Bob");
    StopBatch();
    Write(1, {1});
    EXPECT_EQ(inputs(), "OatBob") << "not what the batch before had";
    engine.clock.Advance(1);
    WriteText(120, "Nut");
    start();
    EXPECT_EQ(running(), "Oat2Bob");
    EXPECT_EQ(inputs(), "Nut3Bob");
    StopBatch();
    Write(1, {1});
    start();
    EXPECT_EQ(running(), "Nut3Bob");
}

TEST_F(EcsSession, AStartThatIsRefusedIsToldAndDoesNotHappenLater)
{
    manager.Stop({}, {});
    Write(1, {1});
    EXPECT_THAT(Read(91), ElementsAre(2)) << "there is no session yet";
    ASSERT_TRUE(manager.StartSession());
    WriteText(220, "Ann");
    EXPECT_FALSE(Coil(0));

    WriteTestUsers({MakeTestUser("Ann", "7", "Secret1", {Right::StopBatch})});
    manager.ChangeUnit(1, [](BatchUnitInfo& unit) { unit.request.userName = "Ann"; });
    for (const int defaults : {120, 160, 220})
        Read(defaults);
    Write(1, {1});
    manager.StartRequestedBatch({.unit = 1, .client = 0, .texts = {"Ann"}});
    EXPECT_THAT(Read(91), ElementsAre(1)) << "only a client's start was refused";
    manager.StartRequestedBatch({.unit = 1, .texts = {NextCommand(MF_CMD_BATCH_START).text1}});
    EXPECT_THAT(Read(91), ElementsAre(2)) << "she may not";
}

TEST_F(EcsSession, AnOrderedEndCountsFromTheOrderHoweverLateItIsCarriedOut)
{
    constexpr double LateSeconds = 10;
    WriteTestUsers({MakeTestUser("Ann", "7", "Secret1", {Right::StartBatch})});
    FillInAndStart();
    manager.ChangeUnit(1, [](BatchUnitInfo& unit) { unit.request.userName = "Ann"; });
    StopAfter(LateSeconds);
    EXPECT_TRUE(Coil(0)) << "she may not";
    manager.ChangeUnit(1, [](BatchUnitInfo& unit) { unit.request.userName.clear(); });
    StopAfter(LateSeconds);
    const BatchFileInfo batch = Listed().at(0);
    EXPECT_NEAR(batch.endTime - batch.startTime, 2 + LateSeconds, 0.5);
    EXPECT_EQ(ValuesIn(batch.path).size(), 2 + LateSeconds + 1) << "one a second, with both ends";
}

TEST_F(EcsSession, ABatchIsListedWithItsLastScanThoughTheClockWasSetBack)
{
    const TimeValue startTime = FillInAndStart().startTime;
    engine.clock.Set(startTime + 1);
    StopAfter(0);
    EXPECT_EQ(Listed().at(0).endTime, startTime + 2);
}

TEST_F(Ecs, BeforeTheLastRunsSessionIsRestoredAndAtTheEndControllersHearBusy)
{
    engine.MakeProject(meter.Index(), "Oven");
    Listen();
    Controller controller(server.Port());
    const auto answerTo = [&](const char* request, int length) {
        controller.Send(QByteArray::fromHex(request));
        return controller.Receive(length).toHex();
    };
    TheBatchManager().SetStartPending(true);
    EXPECT_EQ(answerTo("0001 0000 0006 01 01 0000 0001", 9), "000100000003018106") << "does a batch run?";
    EXPECT_EQ(answerTo("0001 0000 0006 01 03 0078 0001", 9), "000100000003018306");
    EXPECT_EQ(answerTo("0001 0000 0006 01 06 0001 0001", 9), "000100000003018606") << "start the batch";
    EXPECT_EQ(answerTo("0001 0000 0006 01 06 0078 4142", 9), "000100000003018606") << "its name";
    answerTo("0001 0000 0015 01 10 0000 0007 0e 0001 0000 0000 6f76 656e 0000 0000", 12);
    EXPECT_EQ(NextCommand(MF_CMD_START_PROJECT).code, MF_CMD_START_PROJECT);

    TheBatchManager().SetStartPending(false);
    EXPECT_EQ(answerTo("0001 0000 0006 01 01 0000 0001", 10), "00010000000401010100");
    platform::CatchStopSignals();
    std::raise(SIGTERM);
    EXPECT_EQ(answerTo("0001 0000 0006 01 06 0001 0001", 9), "000100000003018606") << "it would be lost";
}

TEST_F(EcsSession, ALoginNeedsThePasswordAndTheRightsThatAreAskedFor)
{
    WriteTestUsers({MakeTestUser("Ann", "7", "Secret1", {Right::StartBatch})});
    const auto logIn = [this](const QByteArray& password, std::uint16_t rights, const QByteArray& name = "Ann",
                              const QByteArray& userId = "7") {
        WriteText(9, name);
        WriteText(19, userId);
        Write(44, {rights});
        WriteText(29, password);
        Write(39, {0b10});
        return std::pair(int{Read(90)[0]}, Coil(1));
    };
    EXPECT_EQ(logIn("wrong", 1), std::pair(2, false));
    EXPECT_EQ(logIn("Secret1", 1), std::pair(1, true));
    for (int attempt = 0; attempt < 3; ++attempt)
        EXPECT_EQ(logIn("wrong", 1), std::pair(2, false));
    EXPECT_EQ(logIn("Secret1", 1), std::pair(2, false)) << "nobody is heard after three wrong ones";
    engine.clock.Advance(4);
    EXPECT_EQ(logIn("Secret1", 1), std::pair(1, true));
    Write(1, {2});
    EXPECT_EQ(NextCommand(MF_CMD_BATCH_STOP).text1, "Ann");
    EXPECT_EQ(logIn("Secret1", 3), std::pair(2, false));

    EXPECT_EQ(logIn("Boss1", 7, "administrator", "A1"), std::pair(1, true));
    Write(1, {2});
    EXPECT_TRUE(CheckUserRight(Right::StopBatch, nullptr, NextCommand(MF_CMD_BATCH_STOP).text1));
    EXPECT_EQ(logIn("wrong", 7, "administrator", "A1"), std::pair(2, false));

    ChangeUsers([](UserAdministration& users) {
        users.settings.loginOptions.Set(LoginOption::LOGIN_LDAP);
        users.settings.ldapServer = "127.0.0.1";
        users.settings.ldapPort = 1;
        users.settings.administrators[1] = {{}, "A2", "chief"};
    });
    const QString asKept = GetAdministratorLoginName(1);
    manager.ChangeUnit(1, [&](BatchUnitInfo& unit) { unit.request.userName = asKept; });
    EXPECT_EQ(logIn("wrong", 7, "chief", "A2"), std::pair(2, false)) << "logs out whom the directory knows so";
    WriteTestUsers({MakeTestUser("Ann", "7", "Secret1", {Right::StartBatch})});

    logIn("Secret1", 1);
    Write(39, {0b10});
    EXPECT_THAT(Read(90), ElementsAre(2)) << "the password is used up";
}

} // namespace
