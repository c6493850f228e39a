#include "features/cloud/cloud_feature.h"

#include "common/connector.h"
#include "engine/hooks/data_logging.h"
#include "engine/project/logging/logging_threads.h"
#include "features/cloud/cloud_uploader.h"

namespace {

class CloudFeature final : public CloudUpload {
public:
    CloudFeature()
    {
        for (int connection = 0; connection < BaseConfigInfo::LoggingConnectionCount; ++connection)
            m_threads.Add("CloudThread",
                          std::bind_front(&CloudUploader::RunPass, std::make_shared<CloudUploader>(connection)));
    }

    bool StartCloudUploadThread() override
    {
        m_threads.Start();
        return true;
    }

    void StopCloudUploadThread() override { m_threads.Stop(); }

private:
    LoggingThreads m_threads;
    Connection<CloudUpload> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterCloudUpload()
{
    return std::make_shared<CloudFeature>();
}
