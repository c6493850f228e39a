#include "engine/settings/login/password_rules.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/strings/characters.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/settings/login/stored_user.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/users/passwords.h"
#include "engine/settings/users/user_file.h"

#include <algorithm>

namespace {

const Text* BrokenRule(const QString& password, const UserAdminSettings& rules)
{
    const auto has = [&](bool (QChar::*isOfKind)() const) { return std::ranges::any_of(password, isOfKind); };
    if (!IsValidNameText(password))
        return &text::InvalidPasswordCharacter;
    if (rules.loginOptions.Has(LoginOption::LOGIN_PWD_UPPER_LOWER) && !(has(&QChar::isUpper) && has(&QChar::isLower)))
        return &text::PasswordNeedsBothCases;
    if (rules.loginOptions.Has(LoginOption::LOGIN_PWD_LETTERS_DIGITS) &&
        !(has(&QChar::isLetter) && has(&QChar::isDigit)))
        return &text::PasswordNeedsLettersAndDigits;
    return rules.inadmissiblePasswords.contains(password, Qt::CaseInsensitive) ? &text::PasswordBlocked : nullptr;
}

} // namespace

bool CheckPasswordRules(const QString& password, RuleRefusal refusal, const UserAdminSettings& rules)
{
    const Text* broken = BrokenRule(password, rules);
    if (broken && refusal == RuleRefusal::Report)
        ServiceMessage(*broken);
    return !broken;
}

bool IsPasswordUnused(const QString& name, const QString& userId, const QString& newPassword,
                      std::span<const UserInfo> moreUsers, std::span<const UserHistoryInfo> moreHistory)
{
    const auto isHis = [&](const auto& entry) {
        return userId.isEmpty() ? SameName(entry.loginName, name) : SameName(entry.userId, userId);
    };
    // A hash cannot be compared without regard to case, but the history holds the current password too.
    const auto hasIt = [&](const UserInfo& user) {
        return isHis(user) && (IsPasswordHash(user.password) ? PasswordMatches(user.password, newPassword)
                                                             : SameName(user.password, newPassword));
    };
    const auto hadIt = [&](const UserHistoryInfo& entry) {
        return isHis(entry) && HistoryPasswordMatches(entry.password, newPassword);
    };
    const bool used = [&] {
        const WaitCursor cursor;
        const auto users = Users();
        return std::ranges::any_of(users->users, hasIt) || std::ranges::any_of(moreUsers, hasIt) ||
               std::ranges::any_of(users->userHistory, hadIt) || std::ranges::any_of(moreHistory, hadIt);
    }();
    if (used)
        ServiceMessage(userId.isEmpty() ? text::PasswordUsedWithName : text::PasswordUsedWithId);
    return !used;
}

PasswordStoring StoreNewPassword(const QString& name, const QString& userId, const QString& password)
{
    const WaitCursor cursor;
    const QString hash = HashPassword(password);
    const UserHistoryInfo entry{name, userId, HashHistoryPassword(password)};
    const UserChange change = ChangeStoredUser(name, [&](UserInfo& user) {
        if (!SameName(user.userId, userId))
            return false;
        user.password = hash;
        user.passwordChangedTime = GetLocalTimeSeconds();
        user.flags.Clear(UserFlag::USER_MUST_CHANGE_PASSWORD);
        return true;
    });
    if (change != UserChange::Written)
        return change == UserChange::NotFound ? PasswordStoring::UserGone : PasswordStoring::NoAccess;

    TheAuditTrail().LogProjectAction(AuditAction::PasswordChanged, nullptr);
    ChangeUsers([&](UserAdministration& users) { users.userHistory.push_back(entry); });
    if (!WriteUserHistoryFile())
        WriteLogLine("WriteUserHistoryFile");
    return PasswordStoring::Stored;
}

bool IsPasswordChangeDue(const UserInfo& user, const UserAdminSettings& settings)
{
    const double age = GetLocalTimeSeconds() - user.passwordChangedTime;
    return user.flags.Has(UserFlag::USER_MUST_CHANGE_PASSWORD) ||
           (settings.passwordRenewal && age > double{SecondsPerDay} * settings.passwordRenewalDays);
}
