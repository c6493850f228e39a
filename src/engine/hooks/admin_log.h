#pragma once

#include <QString>

/// Messages for the administrator, such as a damaged configuration or repeated failed logins. They go to a file and
/// by e-mail, as the user administration says. Unconnected, both are off. Any thread.
class AdminLog {
public:
    virtual ~AdminLog() = default;

    virtual void AddAdminLogMessage(const QString& /*message*/) {}
};
