#include "engine/devices/connection/device_suspension.h"

#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_client.h"
#include "support/scripted_prompts.h"
#include "wired_devices.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class DeviceChecks : public testing::Test {
protected:
    ScriptedPrompts user;
    TestDevices devices;
    ScriptedDevice& device = devices.AddScripted(1, DeviceType::HR2300);
};

TEST_F(DeviceChecks, ASilentInstrumentIsProbedWithAllRetries)
{
    PtyPeer line(3);
    WireToCom(0, 3);
    device.Record().retries = 2;
    device.Record().timeout = ShortTimeout;
    EXPECT_FALSE(CheckDeviceCommunication(0, TestReport::OnFailure));
    EXPECT_EQ(line.Read(12), "\033S\r\n\033S\r\n\033S\r\n");

    line.Serve([](const QByteArray&) { return "ER00\r\n"; });
    device.Record().timeout = LongTimeout;
    EXPECT_TRUE(CheckDeviceCommunication(0, TestReport::OnFailure));
    EXPECT_TRUE(CheckDeviceCommunication(0, TestReport::Always));
    EXPECT_THAT(user.shown, ElementsAre("HR2300 - 1:\nTest connection failed!\nTimeout error!",
                                        "HR2300 - 1:\nConnection to device is OK!\n"));
}

TEST_F(DeviceChecks, WhileAnInstrumentIsSilentTheWindowsStayPaintedAndTheUserCanCancel)
{
    const PtyPeer line(3);
    WireToCom(0, 3);
    device.Record().retries = 2;
    user.cancelAtPercent = 0;
    const double start = GetPerformanceSeconds();
    EXPECT_FALSE(CheckDeviceCommunication(0));
    EXPECT_LT(GetPerformanceSeconds() - start, LongTimeout / 2);
    EXPECT_GT(user.paintCount, 10);
    EXPECT_THAT(user.progressCaptions, ElementsAre("HR2300 - 1: Testing device connection..."));
}

TEST_F(DeviceChecks, ARefusalIsNotRetriedAndAnExceptionIsNoSuccess)
{
    device.Answer(DEV_CMD_TEST_DEVICE, DEV_STATUS_REFUSED);
    EXPECT_FALSE(CheckDeviceCommunication(0));
    EXPECT_EQ(device.Count(DEV_CMD_TEST_DEVICE), 1);
    device.On(DEV_CMD_TEST_DEVICE, [](const DriverCall&) -> DriverAnswer { throw std::bad_alloc(); });
    EXPECT_FALSE(CheckDeviceCommunication(0));
}

TEST_F(DeviceChecks, EachChangeOfTheSuspensionIsAuditedOnce)
{
    TheAuditTrail().SetActive(true);
    TheAuditTrail().DisableFileLogging();
    for (const SuspendMode mode :
         {SuspendMode::Skipped, SuspendMode::Skipped, SuspendMode::Running, SuspendMode::Running}) {
        EXPECT_TRUE(SuspendDevice(0, mode));
        EXPECT_EQ(device.Record().suspendAtStart, mode);
    }
    device.Record().suspendSupported = false;
    EXPECT_FALSE(SuspendDevice(0, SuspendMode::Skipped));
    const std::vector<AuditRecord> records = TheAuditTrail().RecentRecords();
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[0].texts.text, "HR2300 - 1: On(Off)");
    EXPECT_EQ(records[1].texts.text, "HR2300 - 1: Off(On)");
}

TEST_F(DeviceChecks, InAMeasurementADeviceResumesOnlyAfterItsTestAndItsProjectsCheck)
{
    struct Measurement : DeviceMeasurementHooks {
        bool PrepareResumedDevice(int) override { return channelsFit; }
        bool channelsFit = false;
    } measurement;
    const Connection<DeviceMeasurementHooks> connection(measurement);
    DeviceInterfaceData& record = device.Record();
    record.engineRunMark = PollState::Ready;
    EXPECT_TRUE(SuspendDevice(0, SuspendMode::Suspended));
    EXPECT_EQ(record.suspendAtStart, SuspendMode::Running) << "the measurement applies it";
    record.suspendAtStart = record.suspend.exchange(SuspendMode::NoChange);

    EXPECT_FALSE(SuspendDevice(0, SuspendMode::Running));
    measurement.channelsFit = true;
    device.Answer(DEV_CMD_TEST_DEVICE, DEV_STATUS_ERROR);
    EXPECT_FALSE(SuspendDevice(0, SuspendMode::Running, {.quietTest = true}));
    EXPECT_EQ(record.EffectiveSuspendMode(), SuspendMode::Suspended);
    device.Answer(DEV_CMD_TEST_DEVICE, DEV_STATUS_CONTINUE);
    EXPECT_TRUE(SuspendDevice(0, SuspendMode::Running));
    EXPECT_EQ(record.suspend, SuspendMode::Running);
    EXPECT_TRUE(user.shown.isEmpty());
}

TEST_F(DeviceChecks, ADeviceOfNoProjectRunsAgainWhenItsSuspensionEnds)
{
    struct Measurement : DeviceMeasurementHooks {
        bool PrepareResumedDevice(int) override { return isPrepared = true; }
        bool isPrepared = false;
    } measurement;
    const Connection<DeviceMeasurementHooks> connection(measurement);
    for (const bool runsWithoutProject : {false, true}) {
        device.Record().autoRun.runsWithoutProject = runsWithoutProject;
        device.Record().suspendAtStart = SuspendMode::Skipped;
        EXPECT_TRUE(SuspendDevice(0, SuspendMode::Running));
        EXPECT_EQ(measurement.isPrepared, runsWithoutProject);
    }
}

TEST_F(DeviceChecks, AChangeThatWaitsForTheEndOfASlowCallCanBeTakenBack)
{
    DeviceInterfaceData& record = device.Record();
    device.Answer(DEV_CMD_TEST_DEVICE, DEV_STATUS_CONTINUE);
    record.deviceInfoRead = true;
    record.engineRunMark = PollState::Calling;
    for (const SuspendMode applied : {SuspendMode::Running, SuspendMode::Skipped}) {
        const SuspendMode other = applied == SuspendMode::Running ? SuspendMode::Skipped : SuspendMode::Running;
        record.suspendAtStart = applied;
        record.suspend = SuspendMode::NoChange;
        EXPECT_TRUE(SuspendDevice(0, other));
        EXPECT_TRUE(SuspendDevice(0, applied));
        EXPECT_EQ(record.EffectiveSuspendMode(), applied);
    }
}

TEST_F(DeviceChecks, ACompanionAsksTheService)
{
    struct Service : RemoteClient {
        bool IsServiceConnectionOpen() override { return true; }
        std::optional<ServiceAnswer> AskService(ZServMessage message, const RemotePayload& request, double) override
        {
            asked << QString("%1 %2").arg(static_cast<int>(message)).arg(request.extra);
            return answer;
        }
        QStringList asked;
        std::optional<ServiceAnswer> answer;
    } service;
    const Connection<RemoteClient> connection(service);
    SetProgramMode(ProgramMode::ServiceClient);
    device.Record().inUseSecondary = true;
    device.Record().suspendAtStart = SuspendMode::Skipped;

    EXPECT_TRUE(LockRemoteDevice(devices.Add(DeviceType::W750), true));
    EXPECT_FALSE(LockRemoteDevice(0));
    UnlockRemoteDevice(0);
    EXPECT_FALSE(SuspendDevice(0, SuspendMode::Running));
    EXPECT_THAT(user.shown, ElementsAre("Operation failed!", "Device not ready"));

    service.answer = {.value = 1};
    EXPECT_TRUE(LockRemoteDevice(0));
    UnlockRemoteDevice(0);
    EXPECT_TRUE(SuspendDevice(0, SuspendMode::Running));
    EXPECT_EQ(device.Record().suspendAtStart, SuspendMode::Running);
    EXPECT_THAT(service.asked, ElementsAre("136 1", "133 0", "136 1", "136 0", "133 0"));
}

} // namespace
