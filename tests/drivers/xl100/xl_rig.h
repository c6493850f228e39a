#pragma once

#include "drivers/xl100/xl_driver.h"
#include "engine/devices/table/device_types.h"
#include "support/recorder_rig.h"

/// A logger with 8 analog channels, of which the device uses two.
class XLRig : public RecorderRig {
protected:
    XLRig() : RecorderRig(34339)
    {
        QByteArrayList lines = {
            "EA", "  001^C     ,1", "S 002       , ", "  P01l      ,0", "  D01       ,0", "  D02       ,0"};
        recorder.channels = {{1}, {2}, {3}, {4}, {5}};
        for (int channel = 1; channel <= 32; ++channel) {
            lines += "  A" + QByteArray::number(channel).rightJustified(2, '0') + "bar    ,2";
            recorder.channels.push_back({100 + channel});
        }
        recorder.answers = {
            {"ID?", "EA\r\nIDMAKER,XL124,S5X7\r\nEN\r\n"},
            {"IT?", "EA\r\nIT0\r\nEN\r\n"},
            {"FE 1,01,02,PL01,PL01,DI01,DI02,CA01,CA32", (lines + QByteArrayList{"EN", ""}).join("\r\n")}};
    }

    void Connect()
    {
        index = engine.devices.Add(DeviceType::XL100, 1);
        Settings() = {};
        Settings().administrator = true;
        device().channels = 2;
        Wire();
    }

    void Prepare()
    {
        Connect();
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    XLDeviceInfo& Settings() const { return XLDriver::SettingsOf(GetDevice(index)); }
};
