// What the recorders of one protocol have in common on every kind of link.

#include "../dx/dx_rig.h"
#include "../ur_recorder/ur_rig.h"
#include "../xl100/xl_rig.h"
#include "engine/devices/config/config_text.h"
#include "support/gpib_bus.h"
#include "support/outage.h"

namespace {

template <class Rig>
class RecorderLinks : public Rig {
};

using Rigs = testing::Types<DXRig, URRig, XLRig>;
TYPED_TEST_SUITE(RecorderLinks, Rigs);

TYPED_TEST(RecorderLinks, ARecorderThatIsSwitchedOffCostsTheOthersNothing)
{
    for (const bool serial : {false, true}) {
        SCOPED_TRACE(serial);
        if (serial)
            this->line = std::make_unique<PtyPeer>(this->ComNumber);
        this->Connect();
        this->device().timeout = 1;
        this->device().retries = this->device().errorMode = 0;
        // As after a restart of the program.
        ASSERT_TRUE(ApplyDeviceConfiguration(FormatDeviceConfiguration(), {}));
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, this->index);
        this->recorder.answers["FR 125ms"] = "E1 300 Too fast\r\n";
        const Outage outage(this->engine, this->index, [this](bool isPresent) { this->SetPresent(isPresent); });
        EXPECT_GT(outage.lastValue, 0);
        EXPECT_GE(outage.missedScans, 10);
        EXPECT_EQ(outage.scansLostByOthers, 0);
        this->peer.StopServing();
    }
}

/// On the bus a recorder need not answer a setting.
TYPED_TEST(RecorderLinks, OnTheBusOneThatAnswersOnlyQueriesIsMeasuredToo)
{
    std::atomic<bool> isPresent = true;
    const GpibBus bus([&](const QByteArray& command) {
        const QByteArray answer = isPresent ? this->recorder.Respond(command) : "";
        return answer == "E0\r\n" ? QByteArray() : answer;
    });
    this->line = std::make_unique<PtyPeer>(this->ComNumber);
    this->Connect();
    WireToCom(this->index, 5, InterfaceType::GPIB);
    this->device().retries = this->device().errorMode = 0;
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, this->index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, this->index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, this->index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(PollDevice(this->index), DEV_STATUS_DONE);

    isPresent = false;
    EXPECT_EQ(PollDevice(this->index), DEV_STATUS_ERROR);
    isPresent = true;
    EXPECT_TRUE(Eventually([this] {
        this->engine.clock.Advance(6);
        return PollDevice(this->index) == DEV_STATUS_DONE;
    }));
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, this->index);
}

} // namespace
