#pragma once

#include "toolkit/dialogs/x_dialog.h"

/// Asks for a new password, twice. It may be shown again, and then starts empty. User-interface thread only.
class DialogUpdatePassword : public XDialog {
public:
    enum Id {
        IdForcedText = 2649,
        IdVerification = 2763,
        IdNewPassword = 3181,
    };

    /// A forced change says so, and has no Cancel button.
    explicit DialogUpdatePassword(bool forced);

    QString newPassword;

protected:
    void OnOK() override;

private:
    Field<XEdit> m_password;
    Field<XEdit> m_verification;
};
