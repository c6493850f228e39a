#pragma once

#include "drivers/dx/dx_driver.h"
#include "platform/io/udp_socket.h"
#include "support/recorder_rig.h"

/// A recorder on the network, set up as a device of the program. The clock stands still.
class DXRig : public RecorderRig {
protected:
    DXRig() : RecorderRig(34260) {}
    ~DXRig() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    /// For the recorder's model, with its channels.
    void Connect()
    {
        const DeviceType type = FindDeviceTypeByName(recorder.model);
        index = engine.devices.Add(type, 1);
        DXSettingsInfo& settings = Settings();
        settings = DXSettingsInfo(type);
        settings.userName = "admin";
        settings.administrator = true;
        const int firstComputed = IsLargeDX(type) ? 101 : 31;
        settings.mathCount = static_cast<int>(
            std::ranges::count_if(recorder.channels, [=](const auto& c) { return c.number >= firstComputed; }));
        device().channels = static_cast<int>(recorder.channels.size()) - settings.mathCount;
        Wire();
    }

    void Prepare()
    {
        Connect();
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    DXSettingsInfo& Settings() const { return DXDriver::SettingsOf(GetDevice(index)); }

private:
    platform::UdpSocket m_information;
    const platform::MovedPort m_movedInformation{34264,
                                                 (m_information.Bind(TcpPeer::Address, 0), m_information.Port())};
    std::jthread m_informing{[this](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            const auto request = m_information.Receive(std::chrono::milliseconds(20));
            if (request && request->data.startsWith("serial\r\n"))
                m_information.Send(request->address, request->port, "\1serial = 77A9\r\nmodel = DX\r\n");
        }
    }};
};
