#include "engine/settings/users/admin/directory_settings.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/prompts.h"
#include "engine/settings/login/directory_login.h"
#include "engine/settings/users/passwords.h"

#include <algorithm>

namespace {

using enum LoginOption;

bool IsByDirectory(const UserAdminSettings& settings)
{
    return settings.loginOptions.Has(LOGIN_LDAP);
}

bool IsOwnLogin(const UserAdminSettings& settings, const QString& name, const QString& userId, const QString& password)
{
    for (int index = 0; index < AdministratorSlotCount; ++index) {
        const AdministratorSlot& slot = settings.administrators[index];
        // The first slot lacks a password only while the administration is off; the others are then not in use.
        const bool inUse = index == 0 || !slot.password.isEmpty();
        if (inUse && SameName(name, GetAdministratorLoginName(index)) && userId == slot.userId)
            return PasswordMatches(slot.password, password);
    }
    return false;
}

bool IsDirectoryLoginOfSlot(const UserAdminSettings& settings, const QString& name, const QString& userId)
{
    const auto& all = settings.administrators;
    const auto last = std::ranges::find(all.rbegin(), all.rend(), name, &AdministratorSlot::ldapLogin);
    return !name.isEmpty() && last != all.rend() && last->userId == userId;
}

} // namespace

bool IsDirectoryLoginAmbiguous(const UserAdminSettings& settings, int slot)
{
    const AdministratorSlot& administrator = settings.administrators[slot];
    if (!IsByDirectory(settings) || administrator.ldapLogin.isEmpty())
        return false;
    const auto users = Users();
    const UserInfo* user = users->UserNamed(administrator.ldapLogin);
    return (user && user->userId == administrator.userId) ||
           std::ranges::count(settings.administrators, administrator.ldapLogin, &AdministratorSlot::ldapLogin) > 1;
}

bool NeedsAdministratorConfirmation(const UserAdminSettings& now, const UserAdminSettings& old)
{
    const bool sameLogins = std::ranges::equal(now.administrators, old.administrators, {},
                                               &AdministratorSlot::ldapLogin, &AdministratorSlot::ldapLogin);
    return IsByDirectory(now) && (!IsByDirectory(old) || !SameName(now.ldapServer, old.ldapServer) || !sameLogins);
}

bool ConfirmAsAdministrator(const UserAdminSettings& settings, const QString& name, const QString& userId,
                            const QString& password)
{
    if (IsOwnLogin(settings, name, userId, password))
        return true;
    if (!IsDirectoryLoginOfSlot(settings, name, userId)) {
        ShowMessage("The login is not an administrator login!");
        return false;
    }
    if (const WaitCursor wait; LoginLDAPServer(name, password, settings))
        return true;
    ShowMessage("Unable to log into the Windows server.\nCheck login, password and LDAP configuration!");
    return false;
}

bool HasVerificationChanged(const UserAdminSettings& now, const UserAdminSettings& old)
{
    const auto changed = [&](LoginOption option) {
        return now.loginOptions.Has(option) != old.loginOptions.Has(option);
    };
    return changed(LOGIN_LDAP) || changed(LOGIN_LDAP_SSL) || changed(LOGIN_LDAP_TLS) || now.ldapPort != old.ldapPort;
}

QStringList DescribeDirectoryChanges(const UserAdminSettings& now, const UserAdminSettings& old)
{
    QStringList lines;
    const auto verification = [](const UserAdminSettings& settings) {
        return IsByDirectory(settings) ? "LDAP" : "ZELK";
    };
    if (IsByDirectory(now) != IsByDirectory(old))
        lines += Format("User verification %s (%s)", verification(now), verification(old));
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        const QString& login = now.administrators[slot].ldapLogin;
        const QString& oldLogin = old.administrators[slot].ldapLogin;
        if (login != oldLogin) {
            lines += Format("Windows login name changed for administrator%s: %s (%s)",
                            slot > 0 ? QString::number(slot + 1) : QString(), login, oldLogin);
        }
    }
    return lines;
}
