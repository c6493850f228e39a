#include "drivers/flir/flir_thread.h"

#include "common/log/guarded.h"
#include "common/time/clock.h"

#include <condition_variable>
#include <deque>
#include <future>

using namespace std::chrono_literals;

namespace {

/// Covers a change of the measuring range.
constexpr auto LongestStart = 60s;
constexpr auto LongestRequest = 10s;
/// A camera that is gone takes longer, and nobody needs to wait for it.
constexpr auto LongestDisconnect = 2s;
constexpr auto Rest = 100ms;
constexpr double ReconnectSeconds = 10;

} // namespace

struct FlirThread::State {
    void Pass(const std::stop_token& stop)
    {
        std::unique_lock lock(mutex);
        wake.wait_for(lock, stop, Rest, [this] { return !work.empty() || (imageWanted && !lost); });
        if (!work.empty()) {
            const auto next = std::move(work.front());
            work.pop_front();
            lock.unlock();
            next();
        } else if (lost) {
            lock.unlock();
            Reconnect();
        } else if (imageWanted) {
            lock.unlock();
            if (!ReadImage())
                PauseUnlessStopped(stop, Rest / 10);
        }
    }

    bool ReadImage()
    {
        const bool isRead = camera->ReadImage(incoming);
        const std::scoped_lock lock(mutex);
        if (!isRead || lost)
            return false;
        newest.swap(incoming);
        hasImage = true;
        imageWanted = false;
        return true;
    }

    void Reconnect()
    {
        if (std::exchange(isConnected, false))
            camera->Disconnect();
        if (afterLoss == AfterLoss::StayClosed || GetPerformanceSeconds() < nextAttempt)
            return;
        ThermoViewSettings image = layout;
        const bool isBack = camera->Connect() && camera->StartImages(image) && image.FrameSize() == incoming.size();
        // Also after a failure, since a part of it may have worked.
        isConnected = true;
        nextAttempt = GetPerformanceSeconds() + ReconnectSeconds;
        const std::scoped_lock lock(mutex);
        lost = !isBack;
        isFresh = isBack;
    }

    std::mutex mutex;
    std::condition_variable_any wake;
    std::deque<std::function<void()>> work;
    bool imageWanted = false;
    bool hasImage = false;
    std::vector<std::byte> newest;
    bool lost = false;
    bool isFresh = false; ///< connected again since the last request
    std::atomic<double> nextAttempt = 0;
    AfterLoss afterLoss = AfterLoss::StayClosed;

    // The thread's own.
    std::unique_ptr<FlirCamera> camera;
    bool isConnected = false;
    ThermoViewSettings layout;
    std::vector<std::byte> incoming;
};

FlirThread::FlirThread(std::unique_ptr<FlirCamera> camera, AfterLoss afterLoss)
    : m_state(std::make_shared<State>()),
      m_thread("FlirThread", 0ms, [state = m_state](const std::stop_token& stop) { state->Pass(stop); })
{
    m_state->camera = std::move(camera);
    m_state->afterLoss = afterLoss;
    m_thread.Start();
}

bool FlirThread::Do(Work work, std::chrono::seconds longest)
{
    const auto task = std::make_shared<std::packaged_task<bool()>>([state = m_state.get(), work = std::move(work)] {
        return Guarded("FlirThread", [&] { return work(*state->camera); });
    });
    std::future<bool> result = task->get_future();
    {
        const std::scoped_lock lock(m_state->mutex);
        m_state->work.emplace_back([task] { (*task)(); });
        m_state->wake.notify_all();
    }
    return result.wait_for(longest) == std::future_status::ready && result.get();
}

bool FlirThread::Connect()
{
    return Do(
        [state = m_state.get()](FlirCamera& camera) {
            state->isConnected = true;
            return camera.Connect();
        },
        LongestStart);
}

bool FlirThread::StartImages(ThermoViewSettings& image)
{
    const auto start = [state = m_state.get(), layout = image](FlirCamera& camera) {
        state->layout = layout;
        if (!camera.StartImages(state->layout))
            return false;
        state->incoming.resize(state->layout.FrameSize());
        const std::scoped_lock lock(state->mutex);
        state->newest = state->incoming;
        return true;
    };
    if (!Do(start, LongestStart))
        return false;
    CopyImageLayout(m_state->layout, image);
    return true;
}

QString FlirThread::ReadSerial()
{
    const auto serial = std::make_shared<QString>();
    const auto read = [serial](FlirCamera& camera) {
        *serial = camera.ReadSerial();
        return true;
    };
    return Do(read, LongestRequest) ? *serial : QString();
}

void FlirThread::Disconnect()
{
    if (m_hasEnded.exchange(true))
        return;
    Do(
        [state = m_state.get()](FlirCamera& camera) {
            if (std::exchange(state->isConnected, false))
                camera.Disconnect();
            return true;
        },
        LongestDisconnect);
    m_thread.Stop(1s);
}

void FlirThread::MoveFocus(FlirFocus focus)
{
    Do(
        [focus](FlirCamera& camera) {
            camera.MoveFocus(focus);
            return true;
        },
        0s);
}

void FlirThread::RequestImage()
{
    const std::scoped_lock lock(m_state->mutex);
    m_state->imageWanted = true;
    m_state->hasImage = false;
    m_state->isFresh = false;
    m_state->wake.notify_all();
}

DeviceStatus FlirThread::TakeImage(std::span<std::byte> frame)
{
    const std::scoped_lock lock(m_state->mutex);
    if (m_state->lost || m_state->newest.size() != frame.size())
        return DEV_STATUS_ERROR;
    if (!std::exchange(m_state->hasImage, false))
        return DEV_STATUS_BUSY;
    std::ranges::copy(m_state->newest, frame.begin());
    return DEV_STATUS_DONE;
}

void FlirThread::GiveUp()
{
    const std::scoped_lock lock(m_state->mutex);
    m_state->lost |= !m_state->isFresh;
}

bool FlirThread::IsLost() const
{
    const std::scoped_lock lock(m_state->mutex);
    return m_state->lost;
}

void FlirThread::ReconnectNow()
{
    m_state->nextAttempt = 0;
}
