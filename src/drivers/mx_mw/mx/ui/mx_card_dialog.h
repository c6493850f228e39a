#pragma once

#include "drivers/mx_mw/mx/mx_settings.h"
#include "toolkit/dialogs/x_dialog.h"

/// The memory card of an MX100, and what the unit writes on it. GUI thread.
class DialogMXCard : public XDialog {
public:
    enum : int {
        IdBackup = 4181,
        IdOnce = 3183,
        IdCyclic = 3185,
        IdStatus = 3220,
        IdSize = 3808,
        IdFree = 3873,
        IdFormat = 3532,
    };

    /// Changes `card` on OK. A device that is not open has no status.
    DialogMXCard(int deviceIndex, MXDeviceConfig::Card& card, bool isOpen);

private:
    void ShowCardStatus();
    void FormatCard();

    const int m_device;
    Field<XStatic> m_status;
    Field<XStatic> m_size;
    Field<XStatic> m_free;
    Field<XButton> m_format;
};

/// Opens the device for it, and stores the settings at once.
void EditMXCard(int deviceIndex);
