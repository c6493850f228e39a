#include "drivers/kit/management/device_editing.h"

#include "common/connector.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/scan/scan_devices.h"
#include "support/logged_messages.h"
#include "support/test_engine.h"

#include <gmock/gmock.h>

#include <thread>

namespace {

/// Two meters in one project, of which the user changes the first while it is measured.
class ChangedChannels : public testing::Test {
protected:
    ChangedChannels()
    {
        AddDeviceChannels(*project, other.Index());
        meter.SetValues({1, 2});
        EXPECT_EQ(engine.Start(*project), StartResult::Started);
        engine.Run(1);
    }

    /// What the channels of the first meter have from the last scan. 0 without a value.
    std::vector<float> Values() const
    {
        std::vector<float> values;
        for (int channel : {0, 1}) {
            const ScanChannelInfo value = project->channels[channel].run.current;
            values.push_back(value.IsValid() ? value.value : 0);
        }
        return values;
    }

    TestEngine engine;
    ScriptedDevice& meter = engine.devices.AddScripted(2);
    ScriptedDevice& other = engine.devices.AddScripted();
    const std::shared_ptr<CProject> project = engine.MakeProject(meter.Index());
};

TEST_F(ChangedChannels, GetNoValueOfAnotherOneInTheScanUnderWay)
{
    other.SetPoll(ScriptedPoll::Hang);
    engine.Run(1);
    meter.On(DEV_CMD_GET_DEVICE_INFO, [](const DriverCall& call) {
        std::ranges::reverse(call.own.channelInfo);
        return DEV_STATUS_CONTINUE;
    });
    QueryDeviceInfo(meter.Index());
    meter.SetValues({2, 1});
    other.SetPoll(ScriptedPoll::Deliver);
    engine.Pass();
    EXPECT_THAT(Values(), testing::ElementsAre(0, 0));
    engine.Run(1);
    EXPECT_THAT(Values(), testing::ElementsAre(1, 2));
}

TEST_F(ChangedChannels, AreNotPolledBeforeTheirTableIsComplete)
{
    meter.On(DEV_CMD_GET_DEVICE_INFO, [this](const DriverCall& call) {
        call.own.channelInfo.clear();
        const int polls = meter.Count(DEV_CMD_GET_DATA);
        engine.Run(3);
        EXPECT_EQ(meter.Count(DEV_CMD_GET_DATA), polls);
        return DEV_STATUS_ERROR;
    });
    QueryDeviceInfo(meter.Index());
    EXPECT_EQ(meter.Record().channelInfo.size(), 2U);
}

TEST_F(ChangedChannels, AreAskedForInTheBackgroundWithoutAMessageThatWaitsForTheUser)
{
    std::vector<bool> quiet;
    meter.On(DEV_CMD_GET_DEVICE_INFO, [&quiet](const DriverCall& call) {
        quiet.push_back(call.block.quiet);
        return DEV_STATUS_ERROR;
    });
    std::thread([this] { QueryDeviceInfo(meter.Index()); }).join();
    EXPECT_THAT(quiet, testing::ElementsAre(true, true));
}

TEST_F(ChangedChannels, HaveNoValuesUntilTheirScaleIsKnown)
{
    meter.Answer(DEV_CMD_GET_DEVICE_INFO, DEV_STATUS_ERROR);
    for (int attempt = 0; attempt < 2; ++attempt) {
        QueryDeviceInfo(meter.Index());
        engine.Run(1);
        EXPECT_THAT(Values(), testing::ElementsAre(0, 0));
    }
    EXPECT_EQ(std::ranges::count(LoggedMessageKinds(), MessageKind::DeviceConfigurationReadError), 1);
    meter.Answer(DEV_CMD_GET_DEVICE_INFO, NotHandled);
    QueryDeviceInfo(meter.Index());
    engine.Run(1);
    EXPECT_THAT(Values(), testing::ElementsAre(1, 2));
}

TEST(ProjectsOfADevice, FollowItsName)
{
    TestEngine engine;
    const int first = engine.devices.AddScripted().Index();
    const int second = engine.devices.AddScripted().Index();
    InitScanDevices(*engine.MakeProject(first, "Plant"));
    std::swap(GetDevice(first).specifier, GetDevice(second).specifier);
    EXPECT_EQ(CollectProjectsUsingDevices({first}).size(), 1);
    EXPECT_EQ(CollectProjectsUsingDevices({second}).value(1), "Plant");
}

TEST(ProjectsOfADevice, AreNotThoseOfAnotherOneInTheTableOfAServer)
{
    struct Server : RemoteClient {
        int ProjectServerConnection() override { return 0; }
        std::optional<QByteArray> ZClientSendCommand(int, ZServCommand, const RemotePayload&) override { return reply; }

        QByteArray reply;
        const Connection<RemoteClient> connection{*this};
    };
    TestEngine engine;
    const int index = engine.devices.AddScripted().Index();
    InitScanDevices(*engine.MakeProject(index, "Own"));
    Server server;
    for (const auto& [reply, expected] : {std::pair("ADC - 1:\nRemote\n", "Remote"), {"GX10 - 1:\nRemote\n", "Own"}}) {
        server.reply = reply;
        EXPECT_EQ(FindProjectsUsingDevices({index}).mid(0, 2), QStringList({"ADC - 1:", expected}));
    }
}

} // namespace
