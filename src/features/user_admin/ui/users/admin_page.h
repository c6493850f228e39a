#pragma once

#include "engine/settings/users/admin/admin_settings.h"
#include "features/user_admin/ui/users/admin_controls.h"
#include "workbench/dialogs/config_page.h"

/// "Admin": the three administrators and the rules of the user administration, which the first administrator's
/// password switches on. Leaving the page writes the user file. GUI thread only.
class ConfigAdminPage : public ConfigPage {
public:
    enum Id {
        /// Each of these three is followed by those of the other administrators.
        IdPassword = 100,
        IdVerification = 110,
        IdUserId = 120,
        IdMinPasswordLength = 130,
        IdHideUserId,
        IdRenewNever,
        IdRenewAfter,
        IdRenewalDays,
        IdAutoLogout,
        IdAutoLogoutSeconds,
        IdInadmissiblePasswords,
        IdUpperLower,
        IdLettersDigits,
        IdDisableUser,
        IdHideUserNames,
        IdLogToFile,
        IdLogToEmail,
        IdEmailAddress,
        IdWindowsUser,
        IdSingleSignOn,
        IdCheckSameAdministration,
        IdKrsSettings,
        IdLdapSettings,
        IdMaintenance,
    };

    explicit ConfigAdminPage(ConfigSheetOutcome& sheetOutcome);

protected:
    void OnSetActive() override;
    bool OnValidate() override;
    void OnCommit() override;

private:
    void AddAdministrators();
    void AddGeneralSettings(Form form);
    void AddMessages(Form form);
    void AddExtras(Form form);
    Bound<bool> Option(LoginOption option);
    bool IsSlotEnabled(int slot) const;
    bool CheckAdministrators();
    bool CheckLists();
    bool Store();
    void OnLdapSettings();
    void OnKrsSettings();

    AdminSettingsEdit m_edit;
    std::array<PasswordEdits, AdministratorSlotCount> m_passwords;
    Field<XEdit> m_inadmissible;
    bool m_readOnly = false;
    bool m_reloadUserFile = false;
};
