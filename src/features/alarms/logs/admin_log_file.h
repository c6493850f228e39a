#pragma once

#include "common/time/time_value.h"
#include "engine/hooks/admin_log.h"

#include <QStringList>

#include <mutex>
#include <vector>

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

struct AdminLogInfo {
    TimeValue time = 0;
    QString text;
};

/// The lines of the local file or the central server's. A log that was altered is reported and gives none. GUI thread.
std::vector<AdminLogInfo> ReadAdminLog();
/// Tells the user when it fails. GUI thread.
bool RemoveAdminLog();
