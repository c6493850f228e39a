#pragma once

#include "drivers/standard_recorder/recorder_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/settings/program/settings.h"
#include "support/scripted_prompts.h"
#include "support/standard_recorder.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

/// A recorder on a serial line, set up as a device of the program. The clock stands still.
class StandardRecorderRig : public testing::Test {
protected:
    StandardRecorderRig()
    {
        ChangeSettings([](auto& settings) { settings.devices.autoSetTime = false; });
    }
    ~StandardRecorderRig() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Connect(DeviceType type, StandardRecorder::Model model)
    {
        recorder.model = model;
        index = engine.devices.Add(type, static_cast<int>(recorder.channels.size()));
        WireToCom(index, ComNumber);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        recorder.Serve(line);
    }

    void Prepare()
    {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        DeviceCommandBlock block(DEV_CMD_PREPARE_MEASUREMENT, index);
        block.setClock = ::Settings()->devices.autoSetTime;
        ProcessDeviceCommand(nullptr, block);
        ASSERT_EQ(block.status, DEV_STATUS_CONTINUE);
    }

    DeviceInterfaceData& device() const { return GetDevice(index); }

    static constexpr int ComNumber = 9;
    ScriptedPrompts user;
    TestEngine engine;
    StandardRecorder recorder;
    PtyPeer line{ComNumber};
    int index = 0;
};
