#pragma once

#include "drivers/darwin/darwin_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/darwin_unit.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

/// A unit on a serial line, set up as a device of the program. The clock stands still.
class DarwinRig : public testing::Test {
protected:
    DarwinRig()
    {
        for (int input = 1; input <= 10; ++input)
            unit.channels.push_back({.name = QByteArray::number(input).rightJustified(3, '0'), .raw = input});
    }
    ~DarwinRig() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void AddMathChannels()
    {
        for (int channel = 1; channel <= 30; ++channel)
            unit.channels.push_back({.name = 'A' + QByteArray::number(channel).rightJustified(2, '0'), .raw = -70000});
    }

    void Connect(DeviceType type = DeviceType::DA100)
    {
        index = engine.devices.Add(type, 10);
        System() = DarwinSystemInfo(type);
        System().options.Assign(DarwinOption::Math, unit.channels.size() > 10);
        device().channels = System().TotalChannels();
        WireToCom(index, ComNumber);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        unit.Serve(line);
    }

    void Prepare()
    {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    DeviceCommandBlock Send(DeviceCommandBlock block)
    {
        block.deviceIndex = index;
        ProcessDeviceCommand(nullptr, block);
        return block;
    }

    template <class Change>
    void Edit(const Change& change)
    {
        const std::scoped_lock lock(unit.mutex);
        change(unit);
    }

    DeviceInterfaceData& device() const { return GetDevice(index); }
    DarwinSystemInfo& System() const { return DarwinDriver::SettingsOf(GetDevice(index)); }

    static constexpr int ComNumber = 9;
    ScriptedPrompts user;
    TestEngine engine;
    DarwinUnit unit;
    PtyPeer line{ComNumber};
    int index = 0;
};
