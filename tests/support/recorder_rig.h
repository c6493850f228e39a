#pragma once

#include "common/format.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_update_info.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/scan_record.h"
#include "engine/settings/program/settings.h"
#include "platform/io/fixed_ports.h"
#include "support/dx_recorder.h"
#include "support/logged_messages.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

/// "12.5 (4) 7:0021" stands for a value, one with that status, and one with alarms.
inline QString ValuesOf(DeviceInterfaceData& device, int scan)
{
    QStringList texts;
    for (int channel = 0; channel < device.scanChannelCount; ++channel) {
        const DeviceScanValue value = GetScanValue(GetScanRecord(device, scan), channel);
        const int alarms = GetScanStatusValues(device, scan)[channel];
        texts += value.status == ValueStatus::Valid ? QString::number(value.value)
                                                    : Format("(%d)", static_cast<int>(value.status));
        if (alarms != 0)
            texts.last() += Format(":%04x", alarms);
    }
    return texts.join(' ');
}

/// A recorder, to be set up as a device of the program. The clock stands still.
class RecorderRig : public testing::Test {
protected:
    explicit RecorderRig(int fixedPort) : moved(fixedPort, peer.Port()) {}
    ~RecorderRig() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    DeviceCommandBlock Send(DeviceCommandBlock block)
    {
        block.deviceIndex = index;
        ProcessDeviceCommand(nullptr, block);
        return block;
    }

    DeviceInterfaceData& device() const { return GetDevice(index); }

    template <class Change>
    void Edit(const Change& change)
    {
        const std::scoped_lock lock(recorder.mutex);
        change(recorder);
    }

    std::vector<DeviceUpdateInfo> SendLevels(std::vector<DeviceUpdateInfo> levels)
    {
        DeviceCommandBlock block(DEV_CMD_SET_DEVICE_PARAMETERS);
        block.deviceUpdates = &levels;
        recorder.TakeCommands();
        Send(block);
        return levels;
    }

    static DeviceUpdateInfo Level(int input, int level, float limit, float delay = 0)
    {
        DeviceUpdateInfo info;
        info.deviceInput = input;
        info.level = level;
        info.on = true;
        info.limit = limit;
        info.delay = delay;
        return info;
    }

    /// To the network, unless the test has made a `line` before.
    void Wire()
    {
        line ? WireToCom(index, ComNumber) : WireToTcp(index, peer);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        Serve();
    }

    void Serve() { recorder.Serve(line ? static_cast<Peer&>(*line) : peer); }

    /// A recorder that is switched off, and on again.
    void SetPresent(bool isPresent)
    {
        if (line)
            isPresent ? Serve() : line->StopServing();
        else if (isPresent)
            peer.Return(), Serve();
        else
            peer.Vanish();
    }

    static constexpr int ComNumber = 9;

    ScriptedPrompts user;
    TestEngine engine;
    DXRecorder recorder;
    TcpPeer peer;
    const platform::MovedPort moved;
    std::unique_ptr<PtyPeer> line;
    int index = 0;
};
