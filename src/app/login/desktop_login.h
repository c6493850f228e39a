#pragma once

#include "common/connector.h"
#include "engine/settings/login/login_check.h"
#include "features/user_admin/ui/login/automatic_logout.h"

#include <atomic>

class LoginDialog;

struct LoginOptions {
    bool cancelAllowed = false;
    bool refresh = true; ///< the windows follow the new user's rights at once
};

/// Who works at this desktop: login, logout, the automatic logout and the change of the own password. It handles their
/// menu commands. GUI thread only.
class DesktopLogin : public LoginControl {
public:
    DesktopLogin();

    /// Asks until somebody is accepted. False when it was cancelled, or the program is ending.
    bool Login(LoginOptions options);
    /// Goes straight on to the next login.
    void Logout();
    /// The user logs in once more, and then chooses a new password.
    void ChangePassword();

    /// Around the login of somebody who only signs.
    void SaveLoginState();
    void RestoreLoginState(bool refresh);

    // LoginControl
    void RequestLogout() override { m_logoutRequested = true; }
    bool LoginAtStart(bool mayCancel) override;
    void NoteUserActivity() override { m_automaticLogout.NoteActivity(); }
    void CheckAutomaticLogout() override;
    void SetLoginSettingsPending(bool pending) override { m_settingsPending = pending; }

private:
    struct AcceptedLogin {
        LoginSession session;
        bool verifiedLocally = false;
    };

    std::optional<AcceptedLogin> Authenticate(bool cancelAllowed);
    std::optional<LoginAttempt> AskForAttempt(LoginDialog& dialog, bool cancelAllowed);
    void BeginSession(LoginSession session, bool refresh);
    void EndSession();
    void OnLogoutCommand();
    void ServeMissingLogin();
    void ServeLogoutRequest();

    AutomaticLogout m_automaticLogout;
    LoginSession m_savedLogin;
    std::atomic<bool> m_logoutRequested = false;
    bool m_noAutomaticLogin = false; ///< after a logout single sign-on would only bring the same person back
    bool m_loginInProgress = false;
    bool m_settingsPending = false;
    Connection<LoginControl> m_connection{*this};
};
