#pragma once

#include "common/connector.h"
#include "engine/hooks/krs_client.h"
#include "features/remote/central/krs_connection_manager.h"
#include "features/remote/central/krs_inbox.h"

/// What the program asks of the central server. It serves `KRSClient` while it lives.
class KRSOperations final : public KRSClient {
public:
    /// `reloadUserFile` is to have the GUI thread read the user file again. It is called on any thread.
    explicit KRSOperations(std::function<void()> reloadUserFile);
    ~KRSOperations() override { Disconnect(); }

    KRSConnectionManager& Manager() { return m_manager; }

    bool Connect() override { return m_manager.Start(false); }
    bool ConnectWithRetries() override { return m_manager.Start(true); }
    void Disconnect() override { m_manager.Disconnect(); }
    bool IsReconnecting() override { return m_manager.IsReconnecting(); }
    void ClearError() override;

    std::optional<bool> QueryUserFile() override;
    UserFileResult FetchUserFile(bool lock) override;
    void ReleaseUserFile() override;
    bool SendUserFile() override { return Upload(KrsCode::UserFile, UserFilePath()); }
    bool SendHistoryFile() override { return Upload(KrsCode::UserHistory, UserHistoryFilePath()); }

    bool SendBackupFiles(const QString& name, const QStringList& paths) override;
    bool SendArchivedFile(const QString& path) override;
    bool RequestBackupFile(const QString& path, const QString& folder) override;
    bool RequestArchivedFile(const QString& name, const QString& folder) override;

    bool SendAuditRecord(const QByteArray& lines) override;
    bool FetchAuditFiles(const QString& folder, double from, double to) override;

    bool SendAdminLogLine(const QByteArray& line) override { return Send(KrsCode::AdminLogLine, line); }
    bool FetchAdminLog(const QString& path) override;
    bool RemoveAdminLog() override;

private:
    struct Download {
        QByteArray content;
        bool whole = false; ///< as long as announced
    };

    bool Send(KrsCode code, const QByteArray& payload);
    bool SendMessageWithFile(KrsCode code, const QString& name, const QString& path);
    bool Upload(KrsCode code, const QString& path);
    std::optional<int> AskNumber(KrsCode code, const QByteArray& input = {});
    /// Asks for the size, then for the content. Nothing when a request fails.
    std::optional<Download> Fetch(KrsCode sizeCode, KrsCode contentCode, const QByteArray& name = {});
    bool AskForFiles(KrsCode code, KrsMessage::Kind answer, const QString& name, const QString& folder);

    void HandleMessageToClient2(const KrsMessage& message);
    void SendWhatIsPending();

    const std::function<void()> m_reloadUserFile;
    KRSInbox m_inbox;
    std::atomic<bool> m_sendingPending = false;
    KRSConnectionManager m_manager;
    Connection<KRSClient> m_served{*this};
};
