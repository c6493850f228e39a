#pragma once

// Dialogs for devices that have none of their own. GUI thread.

#include "drivers/kit/ui/device_dialog.h"
#include "engine/devices/table/driver_settings.h"

#include <array>

class StandardDeviceDialog : public DeviceDialog {
public:
    enum : int {
        IdActive = 2630,
        IdSpecifier = 2631,
        IdComment = 2633,
        IdChannels = 2635,
        IdChannelConfiguration = 3017,
        IdDigitalInputs = 3149,
        IdCounter16Bit = 4379,
        IdLogin = 3182,
        IdPassword = 3369,
        IdHarmonics = 4241,
        IdLockPanel = 4378,
        IdHarmonicOrder = 4347,
        IdHarmonicChannels = 3515,
        IdUsbId = 3183,
    };

    /// With `configureChannels`, it has a button that calls it.
    explicit StandardDeviceDialog(int deviceIndex, std::function<void()> configureChannels = {});

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddAnalyserFields(Form form, WTSettingsInfo& settings);
    void AddModuleFields(Form form, Adam6000Options& options);

    // Copies of what the device's driver keeps, if it is of that kind.
    std::optional<WTSettingsInfo> m_analyser;
    std::optional<WTSettingsInfo> m_oldAnalyser;
    std::optional<Adam6000Options> m_module;
    std::optional<bool> m_digitalInputs; ///< Of the OR1400 family only.
};

/// For the simulated device and the MBM.
class TestDrvDialog : public DeviceDialog {
public:
    enum : int {
        IdSpecifier = 2620,
        IdChannels = 2623,
        IdActive = 2624,
        IdComment = 2626
    };

    explicit TestDrvDialog(int deviceIndex);

protected:
    bool CheckInterface() override { return true; }
    void StoreSettings() override { device.interfaceType = InterfaceType::NOPORT; }
};

/// Lets the user edit the comment of each output. False, with the comments unchanged, on Cancel.
bool RunDOCommentsDialog(const QStringList& outputs, QStringList& comments);

/// Reads and programs the addresses of an Ethernet module that is in its configuration mode.
class IPAddressDialog : public XDialog {
public:
    enum : int {
        IdAddress = 3009,
        IdNetMask = 3010,
        IdGateway = 3011,
        IdGet = 3012,
        IdSet = 33003
    };

    static constexpr int ModulePort = 34160;

    explicit IPAddressDialog(QString destination = "255.255.255.255", int port = ModulePort);

    /// The result after OK.
    const QString& ModuleAddress() const { return m_addresses.front(); }

private:
    void GetAddress();
    void SetAddress();
    bool Exchange(QByteArray& datagram);

    const QString m_destination;
    const int m_port;
    std::array<QString, 3> m_addresses; ///< The module, the net mask and the gateway, as in the datagram.
};
