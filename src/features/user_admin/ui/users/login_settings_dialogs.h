#pragma once

#include "engine/settings/users/admin/user_edits.h"
#include "features/user_admin/ui/users/admin_controls.h"
#include "toolkit/dialogs/x_dialog.h"

// The settings of one user or directory group. Each dialog works on a copy, which holds the result after OK.

/// "Additional user settings"
class DialogUserLoginSettings2 : public XDialog {
public:
    enum Id {
        IdBatch = 3793,
        IdBatchName = 3806,
        IdFolder = 4293,
        IdBatchInfo = 4369,
    };

    DialogUserLoginSettings2(const BatchDisplayFilter& current, bool readOnly);

    BatchDisplayFilter filter;
};

/// What users and directory groups have in common.
class LoginSettingsDialog : public XDialog {
public:
    enum Id {
        IdMoreSettings = 3875,
        IdOwnProjects = 3879,
        IdGroupProjects = 3880,
        IdAllProjects = 3881,
    };

protected:
    LoginSettingsDialog(const UiText& title, bool readOnly);

    void AddSecurityLevel(SecurityLevel& level, const UiText& groupCaption);
    void AddMoreSettings(BatchDisplayFilter& filter);

private:
    bool m_readOnly;
};

/// "User login settings"
class DialogUserLoginSettings : public LoginSettingsDialog {
public:
    enum Id {
        IdComment = 2720,
        IdVerifyPassword = 2763,
        IdPassword = 3181,
        IdLoginName = 3182,
        IdUserId = 3184,
        IdMustChangePassword = 3869,
        IdCannotChangePassword = 3870,
        IdDeactivated = 3871,
        IdExpiresNever = 3872,
        IdExpiresAfter = 3873,
        IdExpiryDays = 3874,
    };

    static constexpr int MaxNameLength = 20;

    /// A record without a name is a new user. A changed password or user ID is added to the history of `edits`.
    DialogUserLoginSettings(const UserInfo& current, UserEdits& edits, bool readOnly);

    UserInfo user;

protected:
    bool OnValidate() override;

private:
    void AddIdentification();
    void AddPassword();
    void AddAccount();
    bool CheckNewName();
    bool CheckPassword(const std::optional<QString>& newPassword);

    const UserInfo m_before;
    UserEdits& m_edits;
    Field<XEdit> m_name;
    PasswordEdits m_password;
};

/// "LDAP group settings"
class DialogLDAPLoginSettings : public LoginSettingsDialog {
public:
    DialogLDAPLoginSettings(const LDAPGroupInfo& current, bool readOnly);

    LDAPGroupInfo group;
};
