#pragma once

#include "drivers/mx_mw/mx/mx_library.h"
#include "toolkit/dialogs/x_dialog.h"

/// Gives an MX100 another address. GUI thread.
class DialogMXIPSetting : public XDialog {
public:
    enum : int {
        IdOwnAddresses = 3014,
        IdSerialNumber = 4030,
        IdAddress = 3009,
        IdNetMask = 3010,
        IdGateway = 3011,
        IdSetAddress = 33003,
    };

    explicit DialogMXIPSetting(const ZelkMxFoundUnit& unit);

    /// After OK: what the unit was given last.
    const QString& UnitAddress() const { return m_unitAddress; }

private:
    void SetAddress();

    const ZelkMxFoundUnit m_unit;
    QString m_address;
    QString m_netMask;
    QString m_gateway;
    QString m_unitAddress;
};

/// Finds the units in the network, lets the user choose one and give it an address. That address, if the device is to
/// use it.
std::optional<QString> ProgramMXAddress();
