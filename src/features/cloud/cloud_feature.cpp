#include "features/cloud/cloud_feature.h"

#include "common/connector.h"
#include "common/system/pass_thread.h"
#include "engine/hooks/data_logging.h"
#include "features/cloud/cloud_uploader.h"

namespace {

constexpr std::chrono::seconds PassPause{2};

class CloudFeature final : public CloudUpload {
public:
    bool StartCloudUploadThread() override
    {
        m_thread.Start();
        return true;
    }

    void StopCloudUploadThread() override { m_thread.Stop(); }

private:
    PassThread m_thread{"CloudThread", PassPause,
                        std::bind_front(&CloudUploader::RunPass, std::make_shared<CloudUploader>())};
    Connection<CloudUpload> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterCloudUpload()
{
    return std::make_shared<CloudFeature>();
}
