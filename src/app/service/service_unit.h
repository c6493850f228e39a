#pragma once

#include <QStringList>

/// The program's unit in systemd, handled through systemctl. Each call waits for that program. GUI thread.
class ServiceUnit {
public:
    enum class State {
        NotInstalled,
        Stopped,
        Starting,
        Stopping,
        Running
    };

    /// The exit code and what the program said.
    struct Result {
        int code = 0;
        QString output = {};

        explicit operator bool() const { return code == 0; }
    };

    ServiceUnit(QString systemctl, QString unitFolder, bool userUnit);
    /// The user's unit. For root, unless he has one, that of the system.
    static ServiceUnit ForThisUser();

    bool IsUserUnit() const { return m_userUnit; }
    bool IsManagerReachable() const;
    bool IsServiceInstalled() const;
    State QueryServiceState() const;
    /// Whether the service is only being restarted, the computer goes down, or the user's session ends.
    bool WillStartAgain() const;

    /// The unit runs `command`, and starts by itself. A failure leaves none behind.
    Result Install(const QStringList& command) const;
    Result Uninstall() const;
    // These only ask; the state follows later.
    Result Start() const;
    Result Stop() const;
    Result Restart() const;

private:
    QString UnitFile() const;
    /// Written by `Install`, or the one that comes with the program, once it is enabled or runs.
    bool Exists() const;
    QString Ask(const char* question) const;
    Result Run(QStringList arguments) const;

    QString m_systemctl;
    QString m_unitFolder;
    bool m_userUnit;
};
