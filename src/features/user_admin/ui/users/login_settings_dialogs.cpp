#include "features/user_admin/ui/users/login_settings_dialogs.h"

#include "common/format.h"
#include "common/strings/characters.h"
#include "common/time/clock.h"
#include "engine/settings/login/password_rules.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/users/admin/user_file_change.h"
#include "engine/settings/users/passwords.h"
#include "engine/settings/users/user_records.h"

namespace {

constexpr int MaxCommentLength = 100;
constexpr int MaxPasswordLength = 20;
constexpr int MaxExpiryDays = 999;
constexpr int DialogWidth = 420;

} // namespace

DialogUserLoginSettings2::DialogUserLoginSettings2(const BatchDisplayFilter& current, bool readOnly)
    : XDialog("Additional user settings"), filter(current)
{
    Form form = Body().Group("Database display filter:");
    form.Edit(IdFolder, "Folders:", filter.filterFolder);
    form.Edit(IdBatchName, "Batch name:", filter.filterBatchName);
    form.Edit(IdBatch, "Batch:", filter.filterBatch);
    form.Edit(IdBatchInfo, "Batch info field:", filter.filterBatchInfo);
    form.Widget().setEnabled(!readOnly);
    SetInitialSize(DialogWidth);
}

LoginSettingsDialog::LoginSettingsDialog(const UiText& title, bool readOnly) : XDialog(title), m_readOnly(readOnly)
{
    Body().Widget().setEnabled(!readOnly);
    SetInitialSize(DialogWidth);
}

void LoginSettingsDialog::AddSecurityLevel(SecurityLevel& level, const UiText& groupCaption)
{
    Body()
        .Group("Security level:")
        .Radios({}, level,
                {{IdOwnProjects, "Access rights only for own projects"},
                 {IdGroupProjects, groupCaption},
                 {IdAllProjects, "Access rights for all projects"}});
}

void LoginSettingsDialog::AddMoreSettings(BatchDisplayFilter& filter)
{
    AddButton(IdMoreSettings, "More settings...", [this, &filter] {
        if (DialogUserLoginSettings2 dialog(filter, m_readOnly); dialog.DoModal() == IdOk)
            filter = dialog.filter;
    });
}

DialogUserLoginSettings::DialogUserLoginSettings(const UserInfo& current, UserEdits& edits, bool readOnly)
    : LoginSettingsDialog("User login settings", readOnly), user(current), m_before(current), m_edits(edits)
{
    AddIdentification();
    AddPassword();
    AddSecurityLevel(user.securityLevel, "Access rights for all projects of the same group");
    AddAccount();
    AddMoreSettings(user.filter);
}

void DialogUserLoginSettings::AddIdentification()
{
    Form form = Body().Group("Identification:");
    m_name = form.Edit(IdLoginName, "User login name:", user.loginName).MaxLength(MaxNameLength);
    m_name->setEnabled(user.loginName.isEmpty());
    form.Edit(IdUserId, "UserID:", user.userId).MaxLength(MaxUserIdLength);
    form.Edit(IdComment, "Comment:", user.comment).MaxLength(MaxCommentLength);
}

void DialogUserLoginSettings::AddPassword()
{
    Form form = Body().Group("Password settings:");
    const Field<XEdit> password = form.Password(IdPassword, "Password:");
    m_password = {password, form.Password(IdVerifyPassword, "Verify password:"), MaxPasswordLength};
    m_password.Show(user.password);
    form.Check(IdMustChangePassword, "User must change password after login",
               FlagBit(user.flags, UserFlag::USER_MUST_CHANGE_PASSWORD));
    form.Check(IdCannotChangePassword, "User cannot change password",
               FlagBit(user.flags, UserFlag::USER_CANNOT_CHANGE_PASSWORD));
}

void DialogUserLoginSettings::AddAccount()
{
    const bool ownAccount = !user.loginName.isEmpty() && SameName(user.loginName, GetCurrentUserName());
    Form form = Body().Group("Account settings:");
    form.Check(IdDeactivated, "Account is deactivated", FlagBit(user.flags, UserFlag::USER_DEACTIVATED))
        .SetEnabled(!ownAccount);
    Form row = form.Row("Account expires:");
    const auto expires =
        row.Radios({}, user.accountExpires, {{IdExpiresNever, "Never"}, {IdExpiresAfter, "After:"}}, Qt::Horizontal);
    row.Number(IdExpiryDays, {}, user.accountExpiryDays)
        .Range(1, MaxExpiryDays)
        .Width(4)
        .Unit("days")
        .EnabledIf(expires->Button(1));
}

bool DialogUserLoginSettings::OnValidate()
{
    // An ID that was left alone stays as the file has it.
    if (user.userId != m_before.userId)
        user.userId = user.userId.trimmed();
    const std::optional<QString> newPassword = m_password.NewPassword();
    if ((m_before.loginName.isEmpty() && !CheckNewName()) || !CheckPassword(newPassword))
        return false;

    if (newPassword) {
        user.password = HashPassword(*newPassword);
        user.passwordChangedTime = GetLocalTimeSeconds();
    }
    if (newPassword || user.userId != m_before.userId) {
        std::vector<UserHistoryInfo> history = Users()->userHistory;
        history.insert(history.end(), m_edits.userHistory.begin(), m_edits.userHistory.end());
        m_edits.userHistory.push_back(
            MakeHistoryEntry({user.loginName, user.userId, user.password}, newPassword, history));
    }
    return true;
}

bool DialogUserLoginSettings::CheckNewName()
{
    user.loginName = user.loginName.trimmed();
    if (user.loginName.isEmpty() || !IsValidNameText(user.loginName))
        return Refuse(m_name, "Login name is invalid!");
    return !m_edits.IsLoginNameTaken(user.loginName) || Refuse(m_name, LoginNameTaken);
}

bool DialogUserLoginSettings::CheckPassword(const std::optional<QString>& newPassword)
{
    // Of a password that stays, only the lack can be told.
    if (newPassword || user.password.isEmpty()) {
        const QString password = newPassword.value_or(QString());
        if (const int minimum = Users()->settings.minPasswordLength; password.size() < minimum)
            return Refuse(m_password.Edit(), Format(text::PasswordNeedsCharacters, minimum));
        if (!CheckPasswordRules(password))
            return false;
    }
    if (!m_password.Agree(Qt::CaseInsensitive))
        return Refuse(m_password.Edit(), text::PasswordsNotEqual);
    return !newPassword ||
           IsPasswordUnused(user.loginName, user.userId, *newPassword, m_edits.users, m_edits.userHistory);
}

DialogLDAPLoginSettings::DialogLDAPLoginSettings(const LDAPGroupInfo& current, bool readOnly)
    : LoginSettingsDialog("LDAP group settings", readOnly), group(current)
{
    AddSecurityLevel(group.securityLevel, "Access rights for all projects, where this LDAP group is defined as owner");
    AddMoreSettings(group.filter);
}
