#pragma once

#include "engine/project/logging/catch_up.h"
#include "engine/settings/program/settings.h"
#include "features/cloud/cloud_connection.h"

/// The work of the cloud upload's thread.
class CloudUploader {
public:
    /// Sends what the projects have due, then a slice of one pending range, and closes the connections.
    void RunPass(const std::stop_token& stop = {});

private:
    struct Link {
        CloudConnection connection;
        std::optional<double> failedAt; ///< on the steady clock

        bool IsResting() const;
    };

    /// Both leave the connection alone for half a minute after a failure.
    bool Login(int index, const std::stop_token& stop);
    bool Upload(int index, const QString& message);

    bool UploadDueMessages(CProject& project, int index, const std::stop_token& stop);
    void UploadCloudHistory(CProject& project, const std::stop_token& stop);

    std::array<Link, BaseConfigInfo::LoggingConnectionCount> m_links;
    CatchUp m_catchUp{LoggingService::Cloud};
};
