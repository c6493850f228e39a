#include "engine/settings/users/admin/admin_settings.h"

#include "common/format.h"
#include "common/prompts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/settings/login/password_rules.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/admin/user_file_change.h"
#include "engine/settings/users/passwords.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/user_file.h"

namespace {

using enum LoginOption;

constexpr int MinAdministratorPasswordLength = 8;
constexpr char PasswordTooShort[] = "The administrator password must be at least 8 characters long!";

template <class Record, class... Member>
void TakeChanged(Record& target, const Record& shown, const Record& edited, Member... members)
{
    const auto take = [&](auto member) {
        if (edited.*member != shown.*member)
            target.*member = edited.*member;
    };
    (take(members), ...);
}

void MergeSettings(UserAdminSettings& target, const UserAdminSettings& shown, const UserAdminSettings& edited)
{
    using S = UserAdminSettings;
    TakeChanged(target, shown, edited, &S::minPasswordLength, &S::passwordRenewal, &S::passwordRenewalDays,
                &S::autoLogout, &S::autoLogoutSeconds, &S::adminLogToFile, &S::adminLogToEmail,
                &S::disableUserOnFailedLogins, &S::adminEmailAddress, &S::inadmissiblePasswords, &S::ldapServer,
                &S::ldapPort, &S::ldapUseSpecialAccount, &S::ldapAccountLogin, &S::ldapAccountPassword, &S::ldapBaseDn,
                &S::ldapDomain);
    for (std::uint32_t bit = 1; bit != 0; bit <<= 1) {
        const auto option = static_cast<LoginOption>(bit);
        if (edited.loginOptions.Has(option) != shown.loginOptions.Has(option))
            target.loginOptions.Assign(option, edited.loginOptions.Has(option));
    }
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        TakeChanged(target.administrators[slot], shown.administrators[slot], edited.administrators[slot],
                    &AdministratorSlot::userId, &AdministratorSlot::ldapLogin);
    }
}

void SwitchAdministrationOff(UserAdministration& users)
{
    for (AdministratorSlot& slot : users.settings.administrators)
        slot.password.clear();
    users.settings.administrationGuid = {};
    users.users.clear();
    users.userGroupRoot.reset();
    users.session.loggedIn = false;
    users.session.administratorSlot.reset();
}

void ApplyEdit(UserAdministration& users, const AdminSettingsEdit& edit)
{
    auto& administrators = users.settings.administrators;
    const auto old = administrators;
    MergeSettings(users.settings, edit.shown, edit.edited);
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (edit.newPasswords[slot])
            administrators[slot].password = HashPassword(*edit.newPasswords[slot]);
    }
    if (!users.IsActive()) {
        SwitchAdministrationOff(users);
        for (int slot = 1; slot < AdministratorSlotCount; ++slot)
            administrators[slot].userId.clear();
    }
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        const AdministratorSlot& now = administrators[slot];
        if (!now.password.isEmpty() && (now.password != old[slot].password || now.userId != old[slot].userId)) {
            users.userHistory.push_back(MakeHistoryEntry({GetAdministratorLoginName(slot), now.userId, now.password},
                                                         edit.newPasswords[slot], users.userHistory));
        }
    }
}

/// "+added;-removed"
QString DescribeListChange(QStringList now, QStringList old)
{
    QStringList changes;
    for (const QString& entry : now) {
        if (!old.removeOne(entry))
            changes += '+' + entry;
    }
    for (const QString& entry : old)
        changes += '-' + entry;
    return changes.join(';');
}

} // namespace

AdminSettingsEdit AdminSettingsEdit::FromCurrent()
{
    const UserAdminSettings current = Users()->settings;
    return {current, current, {}};
}

bool AdminSettingsEdit::LeavesAdministrationOn() const
{
    return !newPasswords.front().value_or(shown.administrators.front().password).isEmpty();
}

bool CheckAdministratorPassword(const AdminSettingsEdit& edit, int slot)
{
    const std::optional<QString>& password = edit.newPasswords[slot];
    const auto refuse = [slot](const PromptText& reason) {
        ShowMessage(Format("%s%d: %s", text::Administrator, slot + 1, QString(reason)));
        return false;
    };
    if (!password || (password->isEmpty() && slot > 0))
        return true;
    if (password->isEmpty()) {
        ShowMessage(PasswordTooShort);
        return false;
    }
    if (!edit.LeavesAdministrationOn())
        return true;

    UserAdminSettings rules = edit.shown;
    rules.loginOptions = edit.edited.loginOptions;
    if (!CheckPasswordRules(*password, RuleRefusal::Silent, rules))
        return refuse(LoadResourceText(text::InvalidPasswordCharacter) + '"');
    if (password->size() < MinAdministratorPasswordLength)
        return refuse(PasswordTooShort);
    return IsPasswordUnused(GetAdministratorLoginName(slot), edit.edited.administrators[slot].userId, *password);
}

AdminSettingsCommit CommitAdminSettings(const AdminSettingsEdit& edit)
{
    AdminSettingsCommit commit{.failure = LockUserFile()};
    commit.old = Users()->settings;
    if (!commit.failure)
        commit.failure = StoreUsers([&](UserAdministration& users) { ApplyEdit(users, edit); });
    commit.now = Users()->settings;
    // The change that switches the administration on belongs in the trail already.
    if (IsUserAdministrationActive())
        TheAuditTrail().SetActive(true);
    return commit;
}

QStringList DescribeAdminChanges(const UserAdminSettings& now, const UserAdminSettings& old)
{
    QStringList lines;
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        // An older file's readable password becomes a hash with every write, without having changed.
        const QString& password = now.administrators[slot].password;
        const QString& oldPassword = old.administrators[slot].password;
        if (password != oldPassword && (IsPasswordHash(oldPassword) || !PasswordMatches(password, oldPassword)))
            lines += "Admininstrator password changed" + (slot > 0 ? QString::number(slot + 1) : QString());
    }
    const auto addPair = [&](const char* format, const auto& describe) {
        if (describe(now) != describe(old))
            lines += Format(format, describe(now), describe(old));
    };
    using S = const UserAdminSettings&;
    addPair("Password minimum size: %d (%d)", [](S s) { return s.minPasswordLength; });
    addPair("Password renewal: %s (%s)",
            [](S s) { return Format("%s, %d days", OnOffText(s.passwordRenewal), s.passwordRenewalDays); });
    addPair("Auto logout: %s (%s)",
            [](S s) { return Format("%s, %ds", OnOffText(s.autoLogout), s.autoLogoutSeconds); });
    if (now.adminLogToFile != old.adminLogToFile || now.adminLogToEmail != old.adminLogToEmail ||
        now.adminEmailAddress != old.adminEmailAddress) {
        lines += Format("Invalid login attempts: Logging: %s Email: %s Address: %s (%s, %s, %s)",
                        OnOffText(now.adminLogToFile), OnOffText(now.adminLogToEmail), now.adminEmailAddress,
                        OnOffText(old.adminLogToFile), OnOffText(old.adminLogToEmail), old.adminEmailAddress);
    }

    const auto changed = [&](LoginOption option) {
        return now.loginOptions.Has(option) != old.loginOptions.Has(option);
    };
    const auto switchText = [](bool on, bool wasOn) { return Format("%s (%s)", OnOffText(on), OnOffText(wasOn)); };
    const auto optionText = [&](LoginOption option) {
        return switchText(now.loginOptions.Has(option), old.loginOptions.Has(option));
    };
    if (changed(LOGIN_PWD_UPPER_LOWER) || changed(LOGIN_PWD_LETTERS_DIGITS)) {
        lines += Format("Password characters: UpperLower: %s AlphaNumeric: %s", optionText(LOGIN_PWD_UPPER_LOWER),
                        optionText(LOGIN_PWD_LETTERS_DIGITS));
    }
    if (now.disableUserOnFailedLogins != old.disableUserOnFailedLogins || changed(LOGIN_HIDE_USER_NAMES) ||
        changed(LOGIN_HIDE_USER_ID)) {
        lines += Format("(Admin) Disable user: %s Hide names: %s Hide user id: %s",
                        switchText(now.disableUserOnFailedLogins, old.disableUserOnFailedLogins),
                        optionText(LOGIN_HIDE_USER_NAMES), optionText(LOGIN_HIDE_USER_ID));
    }
    if (changed(LOGIN_SINGLE_SIGN_ON))
        lines += "Single sign on changed: " + optionText(LOGIN_SINGLE_SIGN_ON);
    if (const QString changes = DescribeListChange(now.inadmissiblePasswords, old.inadmissiblePasswords);
        !changes.isEmpty())
        lines += "Inadmissable passwords: " + changes;
    return lines;
}

void ReloadMovedUserFile()
{
    const UserFileResult result = ReadUserFile();
    if (result == UserFileResult::Missing)
        PutUserFileBackupAside();
    if (result == UserFileResult::Missing || !IsUserAdministrationActive())
        ChangeUsers(SwitchAdministrationOff);
    ClearProjectAccessCache();
}
