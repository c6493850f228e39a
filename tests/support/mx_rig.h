#pragma once

// An MX100 on the stand-ins of its maker's libraries.

#include "common/time/clock.h"
#include "drivers/mx_mw/mx/mx_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "platform/clock.h"
#include "platform/library.h"
#include "support/simulated_mx.h"
#include "support/test_folder.h"

#include <QFile>

#include <gtest/gtest.h>

/// Its slots: a universal module with ten channels in FIFO 0, one with four in FIFO 1, relays 21 to 30 and analog
/// outputs 31 to 38. The program drives relays 21 and 22, and outputs 31 (volts) and 32 (milliamperes). Needs the
/// test's program folder.
class MXRig {
public:
    MXRig()
    {
        for (const char* name : {"daqmx.so", "daqmxinitcomm.so"})
            QFile::link(StandInFolder() + "/libmx_unit.so", TestPath(name));
        TheSimulatedMXFunction* getUnit = nullptr;
        if (!m_library.Load(TestPath("daqmx.so")) || !m_library.Resolve("TheSimulatedMX", getUnit))
            throw std::runtime_error("the stand-in is missing");
        m_unit = getUnit();
        std::destroy_at(m_unit);
        std::construct_at(m_unit);
        m_unit->utcNow = [] { return static_cast<double>(platform::Clock().UtcMilliseconds()) / 1000; };
        Equip();
    }

    SimulatedMX* operator->() const { return m_unit; }

    /// Equips the device as "Auto detect" does.
    static void SetUp(int index)
    {
        DeviceInterfaceData& device = GetDevice(index);
        device.netAddress = "127.0.0.1";
        device.interfaceType = InterfaceType::ETHERNET;
        MXDeviceConfig& settings = MXDriver::SettingsOf(device);
        settings.modules[0].kind = MXModuleKind::Universal10;
        settings.modules[1] = {MXModuleKind::Universal4, true};
        settings.modules[2].kind = MXModuleKind::DigitalOutputs;
        settings.modules[3].kind = MXModuleKind::AnalogOutputs;
        settings.digitalOutputs = {21, 22};
        settings.analogOutputs = {31, 32};
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

private:
    void Equip() const
    {
        ZelkMxConfig& config = m_unit->config;
        config.options = 1;
        config.style = 0x01230004;
        std::strcpy(config.serial, "MX-77");
        config.cardWriteMode = 1;
        config.cardTimeout = 60;
        config.modules[0] = {SimulatedMX::Universal10, 10, 0, 200};
        config.modules[1] = {SimulatedMX::Universal4, 4, 1, 50};
        config.modules[2] = {SimulatedMX::Relays, 10, 0, 0};
        config.modules[3] = {SimulatedMX::AnalogOutputs, 8, 0, 0};
        for (int channel = 1; channel <= 38; ++channel) {
            ZelkMxChannel& entry = config.channels[channel - 1];
            const bool isInput = channel <= 14;
            if (channel > 14 && channel <= 20)
                continue;
            entry.exists = 1;
            entry.valid = isInput || channel == 21 || channel == 22 || channel == 31 || channel == 32;
            entry.reference = 1;
            if (isInput) {
                entry.kind = 16;
                entry.range = 3; // 2 V
                entry.decimals = 4;
                entry.spanLow = -20000;
                entry.spanHigh = 20000;
            } else if (channel <= 30) {
                entry.kind = entry.valid ? 65 : 64;
            } else {
                entry.kind = entry.valid ? 33 : 32;
                entry.range = channel == 32 ? 0x1001 : 0x1000;
            }
        }
    }

    platform::Library m_library;
    SimulatedMX* m_unit = nullptr;
};
