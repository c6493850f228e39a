#include "platform/zeroed_memory.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>

#include <sys/mman.h>

namespace {

constexpr std::size_t BytesAtOnce = 4 << 20; ///< take no thread
/// Whoever maps memory, as for a large block, waits for the step that is under way.
constexpr std::size_t BytesPerStep = 1 << 20;

std::atomic<std::int64_t> unfetchedBytes = 0;

/// The threads that fetch pages, by the memory that they fetch.
struct Fetchers {
    std::mutex lock;
    std::map<void*, std::jthread> threads;
};

Fetchers& TheFetchers()
{
    static auto* const fetchers = new Fetchers; // outlives every buffer
    return *fetchers;
}

/// Goes on with the next step until it is told to stop.
template <typename Step>
void ForEachStep(void* memory, std::size_t bytes, const std::stop_token& stop, Step step)
{
    for (std::size_t done = 0; done < bytes && !stop.stop_requested(); done += BytesPerStep)
        step(static_cast<char*>(memory) + done, std::min(BytesPerStep, bytes - done));
}

void FetchInBackground(void* memory, std::size_t bytes)
{
    // Whoever fills it bit by bit would spend more time on coming to each small page than on filling it.
    madvise(memory, bytes, MADV_HUGEPAGE);
    unfetchedBytes += static_cast<std::int64_t>(bytes);
    const auto fetch = [memory, bytes](const std::stop_token& stop) {
        auto rest = static_cast<std::int64_t>(bytes);
        ForEachStep(memory, bytes, stop, [&rest](void* part, std::size_t size) {
            platform::FetchPages(part, size);
            rest -= static_cast<std::int64_t>(size);
            unfetchedBytes -= static_cast<std::int64_t>(size);
        });
        unfetchedBytes -= rest;
    };
    Fetchers& fetchers = TheFetchers();
    const std::scoped_lock lock(fetchers.lock);
    try {
        fetchers.threads[memory] = std::jthread(fetch);
    } catch (const std::system_error&) {
        fetch({}); // The computer has no more threads.
    }
}

void Unmap(void* memory, std::size_t bytes)
{
    ForEachStep(memory, bytes, {}, [](void* part, std::size_t size) {
        munmap(part, size);
        unfetchedBytes += static_cast<std::int64_t>(size);
    });
}

} // namespace

void* platform::AllocateZeroed(std::size_t bytes)
{
    void* const memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        throw std::bad_alloc();
    if (bytes > BytesAtOnce)
        FetchInBackground(memory, bytes);
    else
        FetchPages(memory, bytes);
    return memory;
}

void platform::FreeZeroed(void* memory, std::size_t bytes)
{
    if (bytes <= BytesAtOnce) {
        munmap(memory, bytes);
        return;
    }
    std::jthread fetcher;
    {
        Fetchers& fetchers = TheFetchers();
        const std::scoped_lock lock(fetchers.lock);
        if (const auto found = fetchers.threads.extract(memory))
            fetcher = std::move(found.mapped());
    }
    unfetchedBytes -= static_cast<std::int64_t>(bytes);
    fetcher.request_stop();
    try {
        std::thread([memory, bytes, waited = std::move(fetcher)]() mutable {
            waited = {};
            Unmap(memory, bytes);
        }).detach();
    } catch (const std::system_error&) {
        Unmap(memory, bytes);
    }
}

void platform::FetchPages(void* memory, std::size_t bytes)
{
    constexpr std::uintptr_t PageSize = 4096;
    const auto start = reinterpret_cast<std::uintptr_t>(memory);
    const std::uintptr_t first = start / PageSize * PageSize;
    // Changes nothing that has been written meanwhile. An older kernel refuses, and fetches each page at its first use.
    madvise(reinterpret_cast<void*>(first), start + bytes - first, MADV_POPULATE_WRITE);
}

std::int64_t platform::UnfetchedBytes()
{
    return unfetchedBytes;
}
