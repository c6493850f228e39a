#pragma once

#include "engine/settings/users/admin/admin_settings.h"
#include "engine/settings/users/admin/user_file_place.h"
#include "toolkit/dialogs/x_dialog.h"

// The dialogs of the administrator page. Both commit on OK, and change nothing before. GUI thread only.

/// "LDAP settings"
class DialogAdminLDAP : public XDialog {
public:
    enum Id {
        IdByProgram = 100,
        IdByDirectory,
        IdServer,
        IdPort,
        IdDomain,
        IdTls,
        IdSsl,
        IdUseSpecialAccount,
        IdAccountLogin,
        IdAccountPassword,
        IdBaseDn,
        IdAdministratorLogin, ///< followed by those of the other administrators
    };

    explicit DialogAdminLDAP(bool readOnly);

    /// The kind of verification or of the connection.
    bool settingsChanged = false;

protected:
    bool OnValidate() override;

private:
    Condition AddVerification(bool readOnly);
    void AddAdministrators();
    void AddSpecialAccount(const Condition& byDirectory);
    bool Confirm() const;

    AdminSettingsEdit m_edit = AdminSettingsEdit::FromCurrent();
};

/// "KRS settings": where the user administration is kept.
class DialogAdminKRS : public XDialog {
public:
    enum Id {
        IdLocal = 100,
        IdNetworkFolder,
        IdCentralServer,
        IdFolder,
        IdBrowse,
        IdComputer,
        IdPort,
        IdTimeout,
    };

    DialogAdminKRS();

    UserFileMove change;

protected:
    bool OnValidate() override;

private:
    UserFileSettings m_place;
};
