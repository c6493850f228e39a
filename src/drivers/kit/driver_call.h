#pragma once

#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_interface_data.h"

/// The fields of a device's record that are its driver's to write. They are explained in device_interface_data.h.
struct DriverState {
    DriverState(DeviceInterfaceData& device) : m_device(device) {}

    /// For the functions of scan_record.h.
    operator DeviceScans&() const { return m_device; }

private:
    DeviceInterfaceData& m_device;

public:
    std::unique_ptr<DriverData>& driverSettings = m_device.driverSettings;
    std::unique_ptr<DriverData>& driverRuntime = m_device.driverRuntime;

    // What it tells about the device.
    QStringList& channelNames = m_device.channelNames;
    std::vector<DeviceChannelInfo>& channelInfo = m_device.channelInfo;
    QStringList& setupItems = m_device.setupItems;
    bool& suspendSupported = m_device.suspendSupported;
    bool& testFree = m_device.testFree;
    bool& remoteEditable = m_device.remoteEditable;
    bool& synchronisedRecords = m_device.synchronisedRecords;
    double& settleTime = m_device.settleTime;
    int& combiningDevice = m_device.combiningDevice;
    int& analogOutputCount = m_device.analogOutputCount;
    std::vector<AnalogSentInfo>& analogSent = m_device.analogSent;
    SharedValue<float>& busyWaitTimeout = m_device.busyWaitTimeout;

    // Its scans.
    int& scanChannelCount = m_device.scanChannelCount;
    int& scanCount = m_device.scanCount;
    double& deviceScanInterval = m_device.deviceScanInterval;
    std::vector<std::uint8_t>& scanBuffer = m_device.scanBuffer;

    // Its poll.
    int& pollStep = m_device.pollStep;
    int& retryCount = m_device.retryCount;
    PollError& errorDetail = m_device.errorDetail;
    double& requestTime = m_device.requestTime;
    bool& discardScan = m_device.discardScan;
    int& messageCode = m_device.messageCode;
    QString& messageText = m_device.messageText;
    SharedValue<DeviceStatus>& lastStatus = m_device.lastStatus;
    SharedValue<bool>& inputReadRequested = m_device.inputReadRequested;
    SharedValue<bool>& dataReady = m_device.dataReady;
    SharedValue<bool>& autoRunBusy = m_device.autoRunBusy;
    SharedValue<double>& lastClockSetTime = m_device.lastClockSetTime;
    SharedValue<double>& lastClockCheckTime = m_device.lastClockCheckTime;

    // How its connection is treated.
    double& reopenGap = m_device.reopenGap;
    double& closeDelay = m_device.closeDelay;
    int& sendDelayBefore = m_device.sendDelayBefore;
    QByteArray& reinitCommand = m_device.reinitCommand;
    SharedValue<std::int64_t>& lastAccessTime = m_device.lastAccessTime;
    SharedValue<int>& requestBusy = m_device.requestBusy;
    SharedValue<bool>& keepAliveFlag = m_device.keepAliveFlag;
    SharedValue<bool>& connectPending = m_device.connectPending;
    SharedValue<bool>& serverLost = m_device.serverLost;
    SharedValue<int>& downloadProgress = m_device.downloadProgress;
};

/// A command for one device. A driver reads `device` and writes `own`.
struct DriverCall {
    DriverCall(int deviceIndex, DeviceInterfaceData& record, DeviceCommandBlock& commandBlock)
        : index(deviceIndex), device(record), own(record), block(commandBlock), m_settings(record)
    {
    }

    /// The user's settings, for the few places where a driver has to change them: its defaults, and what it learns
    /// from the instrument or from its own settings, such as the serial number and the channel count.
    DeviceSettings& ChangeSettings() const { return m_settings; }

    const int index;
    const DeviceInterfaceData& device;
    const DriverState own;
    DeviceCommandBlock& block;

private:
    DeviceSettings& m_settings;
};
