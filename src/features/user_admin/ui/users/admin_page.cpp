#include "features/user_admin/ui/users/admin_page.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/characters.h"
#include "common/strings/string_lists.h"
#include "engine/hooks/krs_client.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/log_folders.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/user_records.h"
#include "features/user_admin/ui/login/maintenance_dialog.h"
#include "features/user_admin/ui/users/admin_dialogs.h"
#include "features/user_admin/ui/users/texts.h"
#include "workbench/dialogs/dialog_helpers.h"

#include <QBoxLayout>

namespace {

using enum LoginOption;

constexpr int MaxPasswordLength = 30;
constexpr int LongestMinPasswordLength = 20;
constexpr int MaxRenewalDays = 999;
constexpr int MaxInadmissibleLength = 300;
constexpr QChar ListSeparator = u';';

/// Cells of equal width, so that rows stand in columns below each other.
void ShareWidth(const Form& row)
{
    auto* layout = static_cast<QBoxLayout*>(row.Widget().layout());
    layout->setAlignment({});
    for (int index = 0; index < layout->count(); ++index) {
        layout->setStretch(index, 1);
        layout->itemAt(index)->widget()->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    }
}

} // namespace

ConfigAdminPage::ConfigAdminPage(ConfigSheetOutcome& sheetOutcome)
    : ConfigPage("Admin", sheetOutcome, text::TopicAdmin.id)
{
    AddExchange([this] { m_edit = AdminSettingsEdit::FromCurrent(); }, {});
    const auto editable = [this] { return !m_readOnly; };
    AddAdministrators();
    AddGeneralSettings(Body().Group("General settings:").EnabledIf(editable));
    AddMessages(Body().Group("Administrator messages:").EnabledIf(editable));
    AddExtras(Body().Group("Extras:").EnabledIf(editable));
    Form buttons = Body().Row();
    buttons.Button(
        IdKrsSettings, "KRS settings...", [this] { OnKrsSettings(); }, Icon::Server);
    buttons
        .Button(
            IdLdapSettings, "LDAP settings...", [this] { OnLdapSettings(); }, Icon::Users)
        .EnabledIf(editable);
    buttons
        .Button(
            IdMaintenance, "Maintenance access...", [] { MaintenanceDialog().DoModal(); }, Icon::Locked)
        .EnabledIf(HasFullAccess);
}

void ConfigAdminPage::AddAdministrators()
{
    Form form = Body().Group("ZELK Administrators:");
    Form heading = form.Row(" ");
    for (const char* title : {"Password: (>=8)", "Verificaton:", "User id:"})
        heading.Label(title);
    ShareWidth(heading);
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        Form row =
            form.Row(GetAdministratorLoginName(slot) + ':').EnabledIf([this, slot] { return IsSlotEnabled(slot); });
        const Field<XEdit> password = row.Password(IdPassword + slot, {});
        m_passwords[slot] = {password, row.Password(IdVerification + slot, {}), MaxPasswordLength};
        row.Edit(IdUserId + slot, {}, m_edit.edited.administrators[slot].userId).MaxLength(MaxUserIdLength);
        ShareWidth(row);
    }
}

void ConfigAdminPage::AddGeneralSettings(Form form)
{
    UserAdminSettings& settings = m_edit.edited;
    QStringList lengths;
    for (int length = 0; length <= LongestMinPasswordLength; ++length)
        lengths += QString::number(length);
    form.Choice(IdMinPasswordLength, "Minimum password length:", settings.minPasswordLength, lengths).Width(6);

    Form renewal = form.Row("Password renewal:");
    const auto renews = renewal.Radios({}, settings.passwordRenewal, {{IdRenewNever, "Never"}, {IdRenewAfter, "After"}},
                                       Qt::Horizontal);
    renewal.Number(IdRenewalDays, {}, settings.passwordRenewalDays)
        .Range(1, MaxRenewalDays)
        .Width(4)
        .Unit("days")
        .EnabledIf(renews->Button(1));

    const Bound<QString> blocked(
        [&settings] { return settings.inadmissiblePasswords.join(ListSeparator); },
        [&settings](const QString& list) { settings.inadmissiblePasswords = SplitString(list, ListSeparator); });
    m_inadmissible =
        form.Edit(IdInadmissiblePasswords, "Inadmissable passwords:", blocked).MaxLength(MaxInadmissibleLength);

    Form switches = form.Row();
    Form left = switches.Column();
    left.Check(IdUpperLower, "Uppercase and lowercase", Option(LOGIN_PWD_UPPER_LOWER));
    left.Check(IdLettersDigits, "Letters and digits", Option(LOGIN_PWD_LETTERS_DIGITS));
    left.Check(IdDisableUser, "Disable user, when login fails", settings.disableUserOnFailedLogins);
    Form right = switches.Column();
    right.Check(IdHideUserId, "Don\u00B4t show user id input field at logon", Option(LOGIN_HIDE_USER_ID));
    right.Check(IdHideUserNames, "Do not show available user names on login", Option(LOGIN_HIDE_USER_NAMES));

    Form logout = form.Row();
    const auto automatic = logout.Check(IdAutoLogout, "Automatic logout after", settings.autoLogout);
    logout.Number(IdAutoLogoutSeconds, {}, settings.autoLogoutSeconds)
        .Range(UserAdminSettings::MinAutoLogoutSeconds, std::numeric_limits<int>::max())
        .Width(6)
        .Unit("seconds")
        .EnabledIf(automatic);
}

void ConfigAdminPage::AddMessages(Form form)
{
    form.Check(IdLogToFile, "Write messages into administrator logfile", m_edit.edited.adminLogToFile);
    Form row = form.Row();
    row.Check(IdLogToEmail, "Send email to:", m_edit.edited.adminLogToEmail);
    row.Edit(IdEmailAddress, {}, m_edit.edited.adminEmailAddress);
}

void ConfigAdminPage::AddExtras(Form form)
{
    form.Check(IdWindowsUser, "Use current window user for login", Option(LOGIN_WINDOWS_USER));
    form.Check(IdSingleSignOn, "Autologon, if Windows user is also a ZELK user (Single Sign On)",
               Option(LOGIN_SINGLE_SIGN_ON));
    form.Check(IdCheckSameAdministration, "Check for same user administration in client/server application",
               Option(LOGIN_CHECK_SAME_ADMINISTRATION))
        .VisibleIf(IsDataAcquisitionServer);
}

Bound<bool> ConfigAdminPage::Option(LoginOption option)
{
    return FlagBit(m_edit.edited.loginOptions, option);
}

bool ConfigAdminPage::IsSlotEnabled(int slot) const
{
    if (IsUsingBackupUserFile())
        return false;
    if (slot == 0)
        return !m_readOnly || !Users()->session.loggedIn;
    const auto& stored = m_edit.shown.administrators;
    return !m_readOnly && (!stored.front().password.isEmpty() || !stored[slot].password.isEmpty());
}

void ConfigAdminPage::OnSetActive()
{
    m_readOnly = IsUsingBackupUserFile() || Connected<KRSClient>().IsReconnecting();
    for (int slot = 0; slot < AdministratorSlotCount; ++slot)
        m_passwords[slot].Show(m_edit.shown.administrators[slot].password);
}

bool ConfigAdminPage::OnValidate()
{
    return m_reloadUserFile || (CheckAdministrators() && CheckLists() && Store());
}

bool ConfigAdminPage::CheckAdministrators()
{
    ReadUserHistoryFile();
    for (int slot = 0; slot < AdministratorSlotCount; ++slot)
        m_edit.newPasswords[slot] = m_passwords[slot].NewPassword();
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (!m_passwords[slot].Agree(Qt::CaseSensitive))
            return Refuse(m_passwords[slot].Edit(),
                          Format("%s%d: %s", text::Administrator, slot + 1, text::PasswordsNotEqual));
        if (!CheckAdministratorPassword(m_edit, slot))
            return false;
        if (!m_edit.LeavesAdministrationOn())
            break;
    }
    return true;
}

bool ConfigAdminPage::CheckLists()
{
    if (!IsValidNameText(m_inadmissible->text()))
        return Refuse(m_inadmissible, "At least one of the inadmissable passwords is not a valid password string!");
    return CheckEmailAddressList(m_edit.edited.adminEmailAddress);
}

bool ConfigAdminPage::Store()
{
    const bool hasChanges = m_edit.HasChanges();
    if (m_readOnly && !hasChanges)
        return true;
    const AdminSettingsCommit commit = CommitAdminSettings(m_edit);
    if (commit.failure)
        return !hasChanges || AskToDiscardChanges(*commit.failure);

    for (const QString& line : DescribeAdminChanges(commit.now, commit.old))
        Audit(line);
    if (hasChanges)
        NoteCommitted();
    if (m_edit.newPasswords.front() || IsLoginRequired())
        outcome.administrationChanged = true;
    if (IsLoginRequired())
        Connected<LoginControl>().SetLoginSettingsPending(true);
    return true;
}

void ConfigAdminPage::OnCommit()
{
    if (std::exchange(m_reloadUserFile, false)) {
        ReloadMovedUserFile();
        outcome.administrationChanged = IsUserAdministrationActive();
    }
    InitLogFolders();
    const auto users = Users();
    AutoLogoutState() = users->IsActive() && users->settings.autoLogout ? AutoLogout::Armed : AutoLogout::Off;
}

void ConfigAdminPage::OnLdapSettings()
{
    DialogAdminLDAP dialog(m_readOnly);
    if (dialog.DoModal() != IdOk || !dialog.settingsChanged)
        return;
    Connected<LoginControl>().SetLoginSettingsPending(true);
    NoteCommitted();
    outcome.administrationChanged = true;
}

void ConfigAdminPage::OnKrsSettings()
{
    DialogAdminKRS dialog;
    const bool accepted = dialog.DoModal() == IdOk;
    Connected<KRSClient>().ClearError();
    if (accepted && dialog.change.settingsChanged) {
        Connected<LoginControl>().SetLoginSettingsPending(true);
        NoteCommitted();
    }
    if (accepted && dialog.change.userFileMoved) {
        // The entries belong to the administration that was left; none of them may keep the sheet open.
        LoadFields();
        m_reloadUserFile = outcome.applyOnClose = true;
        Sheet()->accept();
    }
}
