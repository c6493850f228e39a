#pragma once

// Does a device answer? Any thread but the measurement thread, which is asked to step aside for the test.

struct DeviceCommandBlock;

enum class TestReport {
    Never = 0,
    Always = 1,
    OnFailure = 2
};

/// Has the driver test the device, or else opens and probes it, with the device's retries. After a failure
/// `LastDeviceError` holds the reason.
bool CheckDeviceCommunication(int index, TestReport report = TestReport::Never);

// For drivers that handle `DEV_CMD_TEST_DEVICE`. They set the block's status.
/// One of the next two, as fits the interface; any other passes.
void TestDeviceLinkCommand(DeviceCommandBlock& block);
void PingDeviceCommand(DeviceCommandBlock& block);
void TestGpibDeviceCommand(DeviceCommandBlock& block);
