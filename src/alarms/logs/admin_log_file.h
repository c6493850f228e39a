#pragma once

#include "alarms/admin_log.h"

#include <QStringList>

#include <mutex>

/// Writes the administrator's messages to "#admin.log" or the central server, and mails them. Any thread.
class AdminLogFile final : public AdminLog {
public:
    void AddAdminLogMessage(const QString& message) override;
    /// Messages wait until this is called, once the user file has told where they go.
    void FlushPendingAdminMessages();

private:
    std::mutex m_mutex;
    bool m_ready = false;
    QStringList m_pending;
};

/// Beside the user file; empty while that folder is not known.
QString GetAdminLogFileName();
