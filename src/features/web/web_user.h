#pragma once

// Who is behind a browser, and how he logs in. Any thread.

#include <QByteArray>
#include <QString>

#include <optional>

inline constexpr char LoginPageName[] = "zelk_login.htm";
inline constexpr char LoginFormName[] = "ZELK_LOGIN.ASP";

class LoginGuard;

struct WebUser {
    static constexpr char Nobody[] = "#InitUser#";

    QString loginName = Nobody;
    QString userId = {};
    bool loggedIn = false;
    std::optional<int> administratorSlot = {};
};

/// Whether pages, values and commands are only for those who have logged in.
bool IsLoginGateOn();
/// The gate is off, or he has passed it.
bool IsAdmitted(const WebUser& user);

QString DescrambleLoginField(const QByteArray& field);
/// Nothing when the login is refused, or the user lacks the right to use the web server. Waits when the guard has the
/// name pause.
std::optional<WebUser> CheckLoginForm(const QByteArray& form, const QString& client, LoginGuard& guard);
/// False once he has been deleted or disabled, or has lost that right.
bool MayStayLoggedIn(const WebUser& user);
/// Tells whether it has been changed; empty for one whom only the directory knows.
QString StoredPasswordOf(const WebUser& user);
