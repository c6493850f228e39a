#pragma once

#include "engine/settings/users/user_file.h"

#include <QStringList>

#include <optional>

/// The link to the central server (KRS), which keeps the users of several computers and their backups. Unconnected,
/// that server cannot be reached. GUI thread.
class KRSClient {
public:
    virtual ~KRSClient() = default;

    /// To the computer and port of the settings. Until `Disconnect`, a link that fails is brought back by itself.
    virtual bool Connect() { return false; }
    /// The same, for a server that may still be starting.
    virtual bool ConnectWithRetries() { return Connect(); }
    virtual void Disconnect() {}
    /// Whether the link is lost and being brought back. The user administration cannot be changed meanwhile.
    virtual bool IsReconnecting() { return false; }
    /// Takes the sign of a failed request off the status bar.
    virtual void ClearError() {}

    /// Whether the server holds a user file; empty when the request failed.
    virtual std::optional<bool> QueryUserFile() { return std::nullopt; }
    /// Replaces the local user file by the server's, which with `lock` stays reserved for this instance.
    virtual UserFileResult FetchUserFile(bool /*lock*/) { return UserFileResult::Failed; }
    virtual void ReleaseUserFile() {}
    /// Also ends the reservation.
    virtual bool SendUserFile() { return false; }
    virtual bool SendHistoryFile() { return false; }

    /// The files of a project's backup copy. True when the server has them all.
    virtual bool SendBackupFiles(const QString& /*name*/, const QStringList& /*paths*/) { return false; }

    /// These two ask for what the audit trail names so; true when the server has the request. The files arrive in the
    /// folder later, and a backup then opens by itself: name its folder "project##time".
    virtual bool RequestBackupFile(const QString& /*path*/, const QString& /*folder*/) { return false; }
    virtual bool RequestArchivedFile(const QString& /*name*/, const QString& /*folder*/) { return false; }
    /// The lines of one or more audit records. Any thread.
    virtual bool SendAuditRecord(const QByteArray& /*lines*/) { return false; }
    /// Copies the server's audit files for the months of a range, given as clock values, into the folder as "*.pnat".
    virtual bool FetchAuditFiles(const QString& /*folder*/, double /*from*/, double /*to*/) { return false; }
    /// One line of the administrator log.
    virtual bool SendAdminLogLine(const QByteArray& /*line*/) { return false; }
    /// Copies the server's administrator log to that path.
    virtual bool FetchAdminLog(const QString& /*path*/) { return false; }
    virtual bool RemoveAdminLog() { return false; }
    /// A device's file that was archived in the audit folder. Any thread.
    virtual bool SendArchivedFile(const QString& /*path*/) { return false; }
};
