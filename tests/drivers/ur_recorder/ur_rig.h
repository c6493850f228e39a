#pragma once

#include "drivers/ur_recorder/ur_driver.h"
#include "engine/devices/table/device_types.h"
#include "support/recorder_rig.h"

/// A uR20000 with two measuring channels, of which it skips the second, and two computed ones.
class URRig : public RecorderRig {
protected:
    URRig() : RecorderRig(34260)
    {
        recorder.channels = {{1}, {2}, {101}, {102}};
        recorder.answers = {{"FE 1,01,0B", "EA\r\n"
                                           "  001^C     ,1\r\n"
                                           "S 002V      , \r\n"
                                           "  A0Abar    ,2\r\n"
                                           "  A0Bl/min  ,0\r\n"
                                           "EN\r\n"}};
    }

    void Connect()
    {
        index = engine.devices.Add(DeviceType::UR20000, 1);
        UR10000Settings& settings = Settings();
        settings = {};
        settings.channelCount = 2;
        settings.mathChannelCount = 2;
        settings.administrator = true;
        Wire();
    }

    void Prepare()
    {
        Connect();
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    UR10000Settings& Settings() const { return URDriver::SettingsOf(GetDevice(index)); }
};
