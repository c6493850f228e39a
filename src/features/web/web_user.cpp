#include "features/web/web_user.h"

#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "engine/settings/login/login_guard.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/web/http/http_message.h"
#include "platform/code_page.h"

#include <QList>

namespace {

constexpr int GroupLength = 3;
constexpr int KeyGroups = 2;
constexpr int MillisecondsPerSecond = 1000;

/// The page sends UTF-8 only for what the code page lacks, so that any other text keeps its meaning.
QString FromLoginBytes(const QByteArray& bytes)
{
    const QString text = FromBrowserText(bytes);
    return FromCodePage(ToCodePage(text)) == text ? FromCodePage(bytes) : text;
}

void ReadLoginField(const QByteArray& item, const QByteArray& key, QString& value)
{
    if (item.toUpper().startsWith(key))
        value = DescrambleLoginField(item.mid(key.size() + 1));
}

bool HoldsWebRight(const WebUser& user)
{
    return user.administratorSlot
               ? CheckUserRight(Right::WebServer, nullptr, UserCode::Administrator(*user.administratorSlot))
               : CheckUserRight(Right::WebServer, nullptr, user.loginName);
}

} // namespace

bool IsLoginGateOn()
{
    return Settings()->web.showLogin && IsUserAdministrationActive();
}

bool IsAdmitted(const WebUser& user)
{
    return user.loggedIn || !IsLoginGateOn();
}

QString DescrambleLoginField(const QByteArray& field)
{
    if (field.size() % GroupLength != 0 || field.size() < KeyGroups * GroupLength)
        return {};
    const auto group = [&](int index) { return LeadingInt(field.sliced(index * GroupLength, GroupLength)); };
    QByteArray text;
    for (int index = 0; index < field.size() / GroupLength - KeyGroups; ++index)
        text += static_cast<char>(group(index + KeyGroups) - (index % 2 != 0 ? index + group(0) : group(1) - index));
    return FromLoginBytes(text);
}

std::optional<WebUser> CheckLoginForm(const QByteArray& form, const QString& client, LoginGuard& guard)
{
    LoginAttempt attempt;
    for (const QByteArray& item : form.split('&')) {
        ReadLoginField(item, "LOGIN", attempt.name);
        ReadLoginField(item, "USERID", attempt.userId);
        ReadLoginField(item, "PASSWORD", attempt.password);
    }
    const LoginDecision decision = guard.Check(attempt, client);
    if (!decision.IsAccepted())
        SleepMilliseconds(static_cast<int>(guard.PauseLeft(attempt.name, client) * MillisecondsPerSecond));
    const WebUser user{attempt.name, attempt.userId, true, decision.Session().administratorSlot};
    return decision.IsAccepted() && HoldsWebRight(user) ? std::optional(user) : std::nullopt;
}

bool MayStayLoggedIn(const WebUser& user)
{
    const auto users = Users();
    if (user.administratorSlot) {
        const AdministratorSlot& slot = users->settings.administrators.at(*user.administratorSlot);
        return (!slot.password.isEmpty() || !slot.ldapLogin.isEmpty()) && HoldsWebRight(user);
    }
    const UserInfo* record = users->UserNamed(user.loginName);
    return !(record && record->flags.Has(UserFlag::USER_DEACTIVATED)) && HoldsWebRight(user);
}

QString StoredPasswordOf(const WebUser& user)
{
    const auto users = Users();
    if (user.administratorSlot)
        return users->settings.administrators.at(*user.administratorSlot).password;
    const UserInfo* record = users->UserNamed(user.loginName);
    return record ? record->password : QString();
}
