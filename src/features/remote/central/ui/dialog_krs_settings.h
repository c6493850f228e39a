#pragma once

#include "features/remote/central/krs_mailbox.h"
#include "toolkit/dialogs/x_dialog.h"

class DialogKRSSettings : public XDialog {
public:
    enum : int {
        IdDataPath = 2776,
        IdPort = 2785,
        IdProgramPath = 2957
    };

    explicit DialogKRSSettings(LocalKRSSettings& settings);
};

/// Lets the user change the data path and the port of the central server on this computer.
void EditLocalKRSSettings(const KRSMailbox& mailbox = KRSMailbox());
