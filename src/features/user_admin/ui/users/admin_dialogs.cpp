#include "features/user_admin/ui/users/admin_dialogs.h"

#include "common/format.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/admin/directory_settings.h"
#include "engine/settings/users/admin/user_file_change.h"
#include "features/user_admin/ui/login/login_dialog.h"
#include "features/user_admin/ui/users/admin_controls.h"
#include "workbench/dialogs/settings_controls.h"

#include <QButtonGroup>

namespace {

using enum LoginOption;

constexpr int MaxPort = 65535;
constexpr int MaxDirectoryLoginLength = 100;
constexpr int MaxFolderLength = 260;
constexpr int DialogWidth = 480;
constexpr char TlsPort[] = "389";
constexpr char SslPort[] = "636";

constexpr char ClearPasswordsQuestion[] =
    "Without TLS or SSL, passwords are sent to the LDAP server unencrypted.\nUse this server anyway?";

bool SendsPasswordsInClear(const UserAdminSettings& settings)
{
    return settings.loginOptions.Has(LOGIN_LDAP) && !settings.loginOptions.HasAny({LOGIN_LDAP_TLS, LOGIN_LDAP_SSL});
}

} // namespace

DialogAdminLDAP::DialogAdminLDAP(bool readOnly) : XDialog("LDAP settings")
{
    const Condition byDirectory = AddVerification(readOnly);
    AddAdministrators();
    AddSpecialAccount(byDirectory);
    SetInitialSize(DialogWidth);
}

Condition DialogAdminLDAP::AddVerification(bool readOnly)
{
    UserAdminSettings& settings = m_edit.edited;
    Form form = Body().Group("Login verification:");
    const Bound<bool> ldap = FlagBit(settings.loginOptions, LOGIN_LDAP);
    Form choice = form.Row();
    const auto kind =
        choice
            .Radios({}, {ldap.get, ldap.set}, {{IdByProgram, "ZELK"}, {IdByDirectory, "LDAP server:"}}, Qt::Horizontal)
            .SetEnabled(!readOnly);
    const Condition byDirectory = kind->Button(1);
    choice.Edit(IdServer, {}, settings.ldapServer).EnabledIf(byDirectory);

    Form connection = form.Row("Port:").EnabledIf(byDirectory);
    const auto port = connection.Number(IdPort, {}, settings.ldapPort).Range(0, MaxPort).Width(6);
    const auto tls = connection.Check(IdTls, "TLS", FlagBit(settings.loginOptions, LOGIN_LDAP_TLS));
    const auto ssl = connection.Check(IdSsl, "SSL", FlagBit(settings.loginOptions, LOGIN_LDAP_SSL));
    const auto exclude = [port](Field<QCheckBox> box, Field<QCheckBox> other, const char* usualPort) {
        box.OnChange([=] {
            if (!box->isChecked())
                return;
            other->setChecked(false);
            port->setText(usualPort);
        });
    };
    exclude(tls, ssl, TlsPort);
    exclude(ssl, tls, SslPort);
    connect(kind->Button(1), &QAbstractButton::clicked, SignalContext(), [this, tls, ssl] {
        if (!m_edit.shown.loginOptions.Has(LOGIN_LDAP) && !ssl->isChecked())
            tls->setChecked(true);
    });
    form.Edit(IdDomain, "Domain:", settings.ldapDomain).EnabledIf(byDirectory);
    return byDirectory;
}

void DialogAdminLDAP::AddAdministrators()
{
    Form form = Body().Group("Assign Windows logins to ZELK administrators:");
    const auto arrow = [](int slot) { return "-->   " + GetAdministratorLoginName(slot); };
    const int nameWidth = fontMetrics().horizontalAdvance(arrow(AdministratorSlotCount - 1) + "  ");
    Form heading = form.Row();
    heading.Label("Windows Login:");
    heading.Stretch();
    heading.Label("ZELK:")->setFixedWidth(nameWidth);
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        Form row = form.Row();
        row.Edit(IdAdministratorLogin + slot, {}, m_edit.edited.administrators[slot].ldapLogin)
            .MaxLength(MaxDirectoryLoginLength);
        row.Label(arrow(slot))->setFixedWidth(nameWidth);
    }
}

void DialogAdminLDAP::AddSpecialAccount(const Condition& byDirectory)
{
    UserAdminSettings& settings = m_edit.edited;
    Form form = Body().Group("Double account verification:");
    const auto special =
        form.Check(IdUseSpecialAccount, "Use special account", settings.ldapUseSpecialAccount).EnabledIf(byDirectory);
    form.Edit(IdAccountLogin, "Login:", settings.ldapAccountLogin).EnabledIf(special);
    form.Password(IdAccountPassword, "Password:", settings.ldapAccountPassword).EnabledIf(special);
    form.Edit(IdBaseDn, "Base DN:", settings.ldapBaseDn).EnabledIf(special);
}

bool DialogAdminLDAP::OnValidate()
{
    if (!Confirm())
        return false;
    const AdminSettingsCommit commit = CommitAdminSettings(m_edit);
    if (commit.failure)
        return !m_edit.HasChanges() || Refuse(nullptr, *commit.failure);
    settingsChanged = HasVerificationChanged(commit.now, commit.old);
    for (const QString& line : DescribeDirectoryChanges(commit.now, commit.old))
        AuditAdministration(line);
    return true;
}

bool DialogAdminLDAP::Confirm() const
{
    const UserAdminSettings& settings = m_edit.edited;
    const bool agreedBefore = SendsPasswordsInClear(m_edit.shown) && settings.ldapServer == m_edit.shown.ldapServer;
    if (SendsPasswordsInClear(settings) && !agreedBefore && AskQuestion(ClearPasswordsQuestion) != REQ_CONFIRMED)
        return false;
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (IsDirectoryLoginAmbiguous(settings, slot) &&
            AskQuestion(Format("%s: %s", LoginNameTaken, settings.administrators[slot].ldapLogin)) != REQ_CONFIRMED)
            return false;
    }
    if (!NeedsAdministratorConfirmation(settings, m_edit.shown))
        return true;
    LoginDialog login;
    login.directoryLogin = true;
    return login.DoModal() == IdOk &&
           ConfirmAsAdministrator(settings, login.userName, login.userIdText, login.passwordText);
}

DialogAdminKRS::DialogAdminKRS() : XDialog("KRS settings"), m_place(Settings()->userFile)
{
    Form form = Body().Group("User administration and audittrail for multiple ZELK:");
    auto* choices = new QButtonGroup(this);
    const auto addChoice = [&](int id, const char* caption) {
        const Field<QRadioButton> button = form.Add(id, new QRadioButton(caption));
        choices->addButton(button, id);
        return button;
    };

    addChoice(IdLocal, "Local");
    const auto shared = addChoice(IdNetworkFolder, "Use network directory:");
    AddPathField(form, IdFolder, IdBrowse, " ", m_place.sharedFolder,
                 [this] { return ChooseFile({.kind = FilePrompt::Kind::Folder, .startFolder = m_place.sharedFolder}); })
        .MaxLength(MaxFolderLength)
        .Required()
        .EnabledIf(shared);
    const auto central = addChoice(IdCentralServer, "Use KRS on computer:");
    form.Edit(IdComputer, " ", m_place.krsComputerName).EnabledIf(central);
    form.Number(IdPort, "TCP/IP Port:", m_place.krsPort).Range(0, MaxPort).EnabledIf(central);
    form.Number(IdTimeout, "Timeout:", m_place.krsTimeoutSeconds)
        .Range(0, std::numeric_limits<int>::max())
        .EnabledIf(central);

    choices->button(m_place.useKrs            ? IdCentralServer
                    : m_place.useSharedFolder ? IdNetworkFolder
                                              : IdLocal)
        ->setChecked(true);
    connect(choices, &QButtonGroup::idToggled, SignalContext(), [this] { UpdateRules(); });
    AddExchange({}, [this, shared, central] {
        m_place.useSharedFolder = shared->isChecked();
        m_place.useKrs = central->isChecked();
    });
    SetInitialSize(DialogWidth);
}

bool DialogAdminKRS::OnValidate()
{
    change = MoveUserFile(m_place);
    if (change.connectionFailed && Settings()->userFile.useKrs)
        CancelButton().SetVisible(false);
    return change.accepted;
}
