#pragma once

class QDialog;

enum class AutoLogout {
    Off = 0,
    Armed = 1,
    Expired = 2
};

/// Kept by the application. A dialog opened while it is not Off cancels itself within a second of Expired.
/// User-interface thread only.
inline AutoLogout& AutoLogoutState()
{
    static AutoLogout state = AutoLogout::Off;
    return state;
}

/// Gives one of Qt's own dialogs that behaviour.
void CancelAtAutoLogout(QDialog& dialog);
