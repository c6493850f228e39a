#include "features/remote/server/push_pass.h"

#include "engine/project/model/project.h"
#include "features/remote/server/zserv_connection_info.h"
#include "support/recording_plant.h"

namespace {

class PushedLevels : public RecordingPlant {
protected:
    void Watch() { SetConnectInfo(*project, {.clientId = client.id, .initialFill = true, .active = true}); }

    /// The channels whose levels go to the client with the next scan.
    std::vector<int> SentWithNextScan()
    {
        Scan(1);
        std::vector<int> channels;
        for (const PushedFrame& frame : pass.Run()) {
            if (frame.header.code == static_cast<std::uint32_t>(ZCLIENT_MSG_ALARM_STATES)) {
                for (const ZServAlarmInfo& info : DecodeAlarmInfos(frame.payload))
                    channels.push_back(info.channel);
            }
        }
        return channels;
    }

    ZServConnectionInfo client{1, true};
    PushPass pass{client};
};

} // namespace

TEST_F(PushedLevels, GoOutAtFirstWhenTheyHaveChangedAndNowAndThen)
{
    const std::vector<int> none;
    const std::vector<int> all{1, 2};
    for (Channel& channel : project->channels)
        SetTestAlarm(channel, 0, ALARM_TYPE_H, "1000");
    Start();
    Watch();
    EXPECT_EQ(SentWithNextScan(), all);
    EXPECT_EQ(SentWithNextScan(), none);
    SetTestAlarm(project->channels[1], 0, ALARM_TYPE_H, "2000");
    EXPECT_EQ(SentWithNextScan(), std::vector{2});
    EXPECT_EQ(SentWithNextScan(), none);
    Watch();
    EXPECT_EQ(SentWithNextScan(), all) << "a new watch";
    EXPECT_EQ(SentWithNextScan(), none);
    Scan(10);
    EXPECT_EQ(SentWithNextScan(), all);
    EXPECT_EQ(SentWithNextScan(), none);
}

TEST_F(PushedLevels, ARegisterThatWasSetGoesOutBeforeTheNextScan)
{
    struct Server : RemoteServer {
        void MarkNewData(const CProject&) override { connection->dataPending = true; }
        ProjectConnectInfo* connection = nullptr;
    } server;
    Start();
    Watch();
    SentWithNextScan();
    SentWithNextScan();
    server.connection = &project->remote.connections.front();
    const Connection<RemoteServer> connected(server);
    project->math.running.registers.resize(1);
    EXPECT_TRUE(pass.Run().empty());
    SetRegister(*project, 0, 5);
    const PushedFrames frames = pass.Run();
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].payload, QByteArray::fromHex("0000000000001440"));
}
