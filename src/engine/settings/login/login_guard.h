#pragma once

#include "engine/settings/login/login_check.h"

#include <map>
#include <mutex>

inline constexpr int LoginsBeforePunishment = 3;

/// After so many failures in a row: tells the administrators, and disables the user if the settings say so. Any thread.
void PunishFailedLogins(const QString& name);

/// Judges the logins of those who come over a network, and could try passwords without end. Any thread.
class LoginGuard {
public:
    /// CheckLogin, with the failures counted by the name and the address that they come from. From the third on, nobody
    /// is heard from there under that name for some seconds.
    LoginDecision Check(const LoginAttempt& attempt, const QString& address = {});
    /// For how many seconds more that is so. A server that can wait answers only then.
    double PauseLeft(const QString& name, const QString& address = {}) const;

private:
    struct Failures {
        int count = 0;
        bool isUser = false;
        double pauseEnd = 0; ///< by `GetPerformanceSeconds`
    };

    mutable std::mutex m_lock;
    std::map<QString, Failures> m_failures;
};
