#pragma once

#include "drivers/kit/library_thread.h"
#include "drivers/kit/thermal/camera_session.h"

/// The images of a camera whose library may wait: its thread fetches one whenever the session asks.
class FetchedFrames : public FrameSource {
public:
    /// Called on the library's thread, again while it is `DEV_STATUS_BUSY`. It must own what it uses.
    using Fetch = std::function<DeviceStatus(std::span<std::byte> frame)>;

    FetchedFrames(std::shared_ptr<LibraryThread> thread, std::size_t frameSize, Fetch fetch);
    FetchedFrames(const FetchedFrames&) = delete;
    FetchedFrames& operator=(const FetchedFrames&) = delete;
    ~FetchedFrames() override;

    void Request() override;
    DeviceStatus Take(std::span<std::byte> frame) override;

private:
    struct Exchange;

    const std::shared_ptr<LibraryThread> m_thread;
    const std::shared_ptr<Exchange> m_exchange;
};
