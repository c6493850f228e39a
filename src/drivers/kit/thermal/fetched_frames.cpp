#include "drivers/kit/thermal/fetched_frames.h"

#include "common/log/guarded.h"

struct FetchedFrames::Exchange {
    /// True when nothing is wanted any more.
    bool Step()
    {
        std::unique_lock lock(mutex);
        const int wanted = request;
        if (!isWanted) {
            isFetching = false;
            return true;
        }
        lock.unlock();
        const DeviceStatus result = Guarded(
            "FetchFrame", [this] { return fetch(incoming); }, DeviceStatus{DEV_STATUS_ERROR});
        lock.lock();
        // An image from before the present request is an old one.
        if (result == DEV_STATUS_BUSY || wanted != request)
            return false;
        newest.swap(incoming);
        status = result;
        isWanted = isFetching = false;
        return true;
    }

    Fetch fetch;
    std::vector<std::byte> incoming; ///< the thread's own

    std::mutex mutex;
    int request = 0;
    bool isWanted = false;
    bool isFetching = false;
    DeviceStatus status = DEV_STATUS_BUSY;
    std::vector<std::byte> newest;
};

FetchedFrames::FetchedFrames(std::shared_ptr<LibraryThread> thread, std::size_t frameSize, Fetch fetch)
    : m_thread(std::move(thread)), m_exchange(std::make_shared<Exchange>())
{
    m_exchange->fetch = std::move(fetch);
    m_exchange->incoming.resize(frameSize);
    m_exchange->newest.resize(frameSize);
}

FetchedFrames::~FetchedFrames()
{
    const std::scoped_lock lock(m_exchange->mutex);
    m_exchange->isWanted = false;
}

void FetchedFrames::Request()
{
    {
        const std::scoped_lock lock(m_exchange->mutex);
        ++m_exchange->request;
        m_exchange->isWanted = true;
        m_exchange->status = DEV_STATUS_BUSY;
        if (std::exchange(m_exchange->isFetching, true))
            return;
    }
    m_thread->Start([exchange = m_exchange] { return exchange->Step(); });
}

DeviceStatus FetchedFrames::Take(std::span<std::byte> frame)
{
    const std::scoped_lock lock(m_exchange->mutex);
    if (m_exchange->status != DEV_STATUS_DONE)
        return m_exchange->status;
    if (m_exchange->newest.size() != frame.size())
        return DEV_STATUS_ERROR;
    std::ranges::copy(m_exchange->newest, frame.begin());
    return DEV_STATUS_DONE;
}
