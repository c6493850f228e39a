#pragma once

#include "engine/project/logging/catch_up.h"
#include "engine/settings/program/settings.h"
#include "features/cloud/cloud_connection.h"

/// The work of the cloud upload's threads.
class CloudUploader {
public:
    /// For the projects that use this connection; without one, for all.
    explicit CloudUploader(std::optional<int> connection = std::nullopt) : m_onlyConnection(connection) {}

    /// Sends what the projects have due, then a slice of one pending range, and closes the connections.
    void RunPass(const std::stop_token& stop = {});

private:
    struct Link {
        CloudConnection connection;
        std::optional<double> failedAt; ///< on the steady clock

        bool IsResting() const;
    };

    /// Nothing for a project that is not served.
    std::optional<int> ConnectionOf(const CProject& project) const;
    /// Both leave the connection alone for half a minute after a failure.
    bool Login(int index, const std::stop_token& stop);
    bool Upload(int index, const QString& message);
    void NoteFailure(int index);

    bool UploadDueMessages(CProject& project, int index, const std::stop_token& stop);
    void UploadCloudHistory(CProject& project, const std::stop_token& stop);

    const std::optional<int> m_onlyConnection;
    std::array<Link, BaseConfigInfo::LoggingConnectionCount> m_links;
    CatchUp m_catchUp{LoggingService::Cloud};
};
