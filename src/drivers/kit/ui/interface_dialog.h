#pragma once

#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_type_table.h"
#include "toolkit/dialogs/x_dialog.h"

enum class ConverterKind : unsigned {
    Rs232 = 0x1,
    Rs485 = 0x2,
};

/// What a driver supports, beyond what is known of the device's family.
struct InterfaceOptions {
    Flags<InterfaceKind> kinds = {}; ///< Empty: as the row of its type says.
    bool portEditable = false;
    std::optional<Flags<ConverterKind>> converters = {}; ///< Empty: those of the family.
    bool converterShown = false;                         ///< Also without any converter kind.
};

/// Chooses a device's interface and its error handling, and writes them into the record on OK.
class InterfaceDialog : public XDialog {
public:
    enum : int {
        IdRs232 = 2982,
        IdRs485 = 2984,
        IdGpib = 2986,
        IdEthernet = 2987,
        IdUsb = 3223,
        IdRs232Port = 2988,
        IdRs232Settings = 3701,
        IdRs485Port = 2989,
        IdRs485Settings = 3702,
        IdRs485Station = 2990,
        IdGpibAddress = 2991,
        IdGpibBoard = 2992,
        IdNetAddress = 4373,
        IdNetPort = 3866,
        IdOwnAddresses = 3014,
        IdConverter = 3217,
        IdRs232Converter = 3615,
        IdRs485Converter = 3616,
        IdConverterStation = 3010,
        IdTimeout = 4183,
        IdRetries = 3501,
        IdPreCommand = 4339,
        IdPause = 3540,
    };

    /// `locked`: the device is open, and only the error handling and the send options can change.
    InterfaceDialog(DeviceSettings& device, bool locked, const InterfaceOptions& options);

protected:
    bool OnValidate() override;

private:
    /// In the order of the radio buttons.
    enum Kind : int {
        Rs232,
        Gpib,
        Rs485,
        Ethernet,
        Usb
    };

    void ReadInterface();
    void StoreInterface();
    void AddKinds(Form form);
    Form AddKindGroup(Form form, const char* title, Kind kind);
    void AddComPort(Form form, int id, int settingsId, int& port);
    void AddEthernet(Form form);
    void AddConverter(Form form);
    void AddTiming(Form form);

    DeviceSettings& m_device;
    const bool m_locked;
    InterfaceOptions m_options;
    Field<RadioGroup> m_kinds;
    Field<XEdit> m_timeoutEdit;
    Field<XEdit> m_preCommandEdit;

    // The values of the fields; those of lists are positions.
    int m_kind = Rs232;
    int m_rs232Port = 0;
    int m_rs485Port = 0;
    int m_rs485Station = 0;
    int m_gpibAddress = 0;
    int m_gpibBoard = 0;
    QString m_netAddress;
    QString m_netPort;
    bool m_useConverter = false;
    bool m_rs485Converter = false;
    int m_converterStation = 0;
    QString m_timeout;
    int m_retries;
    QString m_preCommand;
    int m_pause;
};

/// Runs the dialog for a device of the table, with its family's options added. GUI thread.
void EditDeviceInterface(int index, InterfaceOptions options = {});
