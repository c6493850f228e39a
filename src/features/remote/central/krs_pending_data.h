#pragma once

#include <QStringList>

#include <functional>

/// Each tells whether the server has got it.
struct KrsSenders {
    std::function<bool(const QByteArray& text)> auditText;
    std::function<bool(const QString& name, const QStringList& paths)> batch;
    std::function<bool(const QString& path)> file;
};

/// Sends what waits in the audit folder: the spool files of audit records, then the list of pending transfers. What was
/// sent is deleted; the rest stays. One thread at a time.
void SendPendingData(const KrsSenders& send);
