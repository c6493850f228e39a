#include "drivers/flir/flir_thread.h"

#include "common/log/guarded.h"
#include "common/time/clock.h"

using namespace std::chrono_literals;

namespace {

/// Covers a change of the measuring range.
constexpr auto LongestStart = 60s;
constexpr auto LongestRequest = 10s;
/// A camera that is gone takes longer, and nobody needs to wait for it.
constexpr auto LongestDisconnect = 2s;
constexpr auto LongestEnd = 1s;
constexpr int RestMilliseconds = 100;
constexpr double ReconnectSeconds = 10;

} // namespace

struct FlirThread::Camera {
    DeviceStatus ReadImage(std::span<std::byte> frame) const
    {
        if (!device || lost)
            return DEV_STATUS_ERROR;
        return device->ReadImage(frame) ? DEV_STATUS_DONE : DEV_STATUS_BUSY;
    }

    bool ComeBack()
    {
        ThermoViewSettings image = layout;
        return device->Connect() && device->StartImages(image) && image.FrameSize() == layout.FrameSize();
    }

    /// Closes a lost camera and tries to open it again. True when there is nothing more to do.
    bool Recover()
    {
        if (!device)
            return true;
        if (std::exchange(isOpen, false))
            device->Disconnect();
        if (afterLoss == AfterLoss::StayClosed)
            return true;
        if (GetPerformanceSeconds() < nextAttempt) {
            SleepMilliseconds(RestMilliseconds);
            return false;
        }
        // Also after a failure, since a part of it may have worked.
        isOpen = true;
        const bool isBack = Guarded("FlirThread", [this] { return ComeBack(); });
        nextAttempt = GetPerformanceSeconds() + ReconnectSeconds;
        lost = !isBack;
        return isBack;
    }

    std::atomic<bool> lost = false;
    std::atomic<double> nextAttempt = 0;
    AfterLoss afterLoss = AfterLoss::StayClosed;

    // The thread's own.
    std::unique_ptr<FlirCamera> device; ///< null after the end
    bool isOpen = true;
    ThermoViewSettings layout;
};

FlirThread::FlirThread(std::unique_ptr<FlirCamera> camera, AfterLoss afterLoss) : m_camera(std::make_shared<Camera>())
{
    m_camera->device = std::move(camera);
    m_camera->afterLoss = afterLoss;
}

bool FlirThread::Connect()
{
    return m_thread->Call(LongestStart, [camera = m_camera] { return camera->device->Connect(); }).value_or(false);
}

std::unique_ptr<FrameSource> FlirThread::StartImages(ThermoViewSettings& image)
{
    class Frames final : public FetchedFrames {
    public:
        Frames(const FlirThread& thread, std::size_t frameSize)
            : FetchedFrames(
                  thread.m_thread, frameSize,
                  [camera = thread.m_camera](std::span<std::byte> frame) { return camera->ReadImage(frame); }),
              m_camera(thread.m_camera)
        {
        }
        DeviceStatus Take(std::span<std::byte> frame) override
        {
            return m_camera->lost ? DEV_STATUS_ERROR : FetchedFrames::Take(frame);
        }

    private:
        const std::shared_ptr<const Camera> m_camera;
    };

    const auto started = m_thread->Call(LongestStart, [camera = m_camera, layout = image]() mutable {
        const bool isStarted = camera->device && camera->device->StartImages(layout);
        camera->layout = layout;
        return isStarted ? std::optional(layout) : std::nullopt;
    });
    if (!started || !*started)
        return nullptr;
    CopyImageLayout(**started, image);
    return std::make_unique<Frames>(*this, image.FrameSize());
}

QString FlirThread::ReadSerial()
{
    const auto read = [camera = m_camera] { return camera->device ? camera->device->ReadSerial() : QString(); };
    return m_thread->Call(LongestRequest, read).value_or(QString());
}

void FlirThread::Disconnect()
{
    if (m_hasEnded.exchange(true))
        return;
    m_thread->Call(LongestDisconnect, [camera = m_camera] {
        if (camera->isOpen)
            camera->device->Disconnect();
        camera->device.reset();
        return true;
    });
    m_thread->Stop(LongestEnd);
}

void FlirThread::MoveFocus(FlirFocus focus)
{
    m_thread->Start([camera = m_camera, focus] {
        if (camera->device && !camera->lost)
            camera->device->MoveFocus(focus);
        return true;
    });
}

void FlirThread::GiveUp()
{
    if (!m_camera->lost.exchange(true))
        m_thread->Start([camera = m_camera] { return camera->Recover(); });
}

bool FlirThread::IsLost() const
{
    return m_camera->lost;
}

void FlirThread::ReconnectNow()
{
    m_camera->nextAttempt = 0;
}
