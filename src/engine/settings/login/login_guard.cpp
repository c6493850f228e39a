#include "engine/settings/login/login_guard.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/time/clock.h"
#include "engine/hooks/admin_log.h"
#include "engine/settings/login/stored_user.h"
#include "engine/settings/login/texts.h"

#include <algorithm>

namespace {

constexpr double PauseSeconds = 3;
constexpr std::size_t MostNames = 1000;

QString KeyOf(const QString& name, const QString& address)
{
    return address + u' ' + name.toCaseFolded();
}

} // namespace

void PunishFailedLogins(const QString& name)
{
    Connected<AdminLog>().AddAdminLogMessage(Format(text::TooManyLoginAttempts, name.simplified()));
    if (Users()->settings.disableUserOnFailedLogins)
        DisableUser(name);
}

LoginDecision LoginGuard::Check(const LoginAttempt& attempt, const QString& address)
{
    if (PauseLeft(attempt.name, address) > 0)
        return {LoginResult::WrongPassword};
    const LoginDecision decision = CheckLogin(attempt);
    if (decision.isUnjudged)
        return decision;
    std::unique_lock lock(m_lock);
    if (decision.IsAccepted()) {
        m_failures.erase(KeyOf(attempt.name, address));
        return decision;
    }
    // Names that do not exist must not use up the memory, nor push out the count of one that does.
    const QString key = KeyOf(attempt.name, address);
    if (m_failures.size() >= MostNames && !m_failures.contains(key))
        m_failures.erase(std::ranges::min_element(
            m_failures, {}, [](const auto& entry) { return std::pair(entry.second.isUser, entry.second.count); }));
    Failures& failures = m_failures[key];
    failures.isUser |= decision.result != LoginResult::UnknownUser;
    if (++failures.count >= LoginsBeforePunishment)
        failures.pauseEnd = GetPerformanceSeconds() + PauseSeconds;
    const bool isDue = failures.count % LoginsBeforePunishment == 0;
    lock.unlock();
    if (isDue)
        PunishFailedLogins(attempt.name);
    return decision;
}

double LoginGuard::PauseLeft(const QString& name, const QString& address) const
{
    const std::scoped_lock lock(m_lock);
    const auto found = m_failures.find(KeyOf(name, address));
    return found == m_failures.end() ? 0 : std::max(found->second.pauseEnd - GetPerformanceSeconds(), 0.0);
}
