#pragma once

#include "drivers/easybus/easybus_driver.h"
#include "drivers/easybus/easybus_link.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include "easybus_module.h"
#include "engine/devices/table/device_types.h"

#include <gmock/gmock.h>

/// A module on a serial line, set up as a device of the program.
class EasybusRig : public testing::Test {
protected:
    EasybusRig()
    {
        WireToCom(index, ComNumber, InterfaceType::RS422A);
        device.secAddress = 1;
        module.Serve(line);
    }
    ~EasybusRig() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    /// As the settings dialog does it.
    void Detect()
    {
        const OpenedDevice opened(index);
        const std::optional<EBDeviceSettings> found = ReadEasybusDeviceInfo(EasybusLink(index));
        ASSERT_TRUE(found);
        EasybusDriver::SettingsOf(device) = *found;
        device.serial = found->serialNumber;
        device.channels = found->ActiveChannelCount();
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        module.TakeRequests();
    }

    template <class Change>
    void Edit(const Change& change)
    {
        const std::scoped_lock lock(module.mutex);
        change(module);
    }

    static constexpr int ComNumber = 6;

    ScriptedPrompts user;
    TestEngine engine;
    EasybusModule module;
    PtyPeer line{ComNumber};
    const int index = engine.devices.Add(DeviceType::Easybus, 1);
    DeviceInterfaceData& device = GetDevice(index);
};
