#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <QPointer>

/// Collects a name, a user ID and a password, and decides nothing. It may be shown again and again.
/// User-interface thread only.
class LoginDialog : public XDialog {
public:
    enum Id {
        IdPassword = 3181,
        IdUserName = 3182,
        IdUserId = 3184,
        IdMessage = 3519,
        IdPicture = 4360,
    };

    LoginDialog();

    void setVisible(bool visible) override;
    void done(int result) override;

    // Set before it is shown.
    bool locked = false;         ///< takes no input for a minute, which also clears this
    bool autoHide = false;       ///< with "HIDELOGIN:" it gets out of the way, and is not modal, while nobody uses it
    bool directoryLogin = false; ///< the caption says so

    // After OK.
    QString userName;
    QString userIdText;
    QString passwordText;
    bool ctrlHeld = false;

    /// Makes a login that has got out of sight end itself, as a key would. False when there is none.
    static bool WakeHiddenLogin();

protected:
    void OnOK() override;
    void OnCancel() override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void Prepare();
    void ProposeDirectoryNames(const QString& lastLoginName);
    void ProposeAdministrators(const QString& lastLoginName);
    void ProposeUsers(const QString& lastLoginName);
    bool AddName(const QString& name);
    void ContinueWith(const QString& userId);
    void NoteInput(const QEvent& event);
    void Watch();
    void GetOutOfSight();

    Field<XComboBox> m_name;
    Field<XEdit> m_userId;
    Field<XEdit> m_password;
    QTimer* m_watchTimer;
    QPointer<QWidget> m_firstFocus;
    std::optional<double> m_lockedSince; ///< a lock is not prolonged by showing the dialog again
    double m_lastActivity = 0;
    double m_hideUntil = 0; ///< what the hiding itself stirs up is no activity
    QPoint m_hiddenCursor;
    bool m_hidden = false;
};
