#pragma once

#include <condition_variable>
#include <cstdint>
#include <exception>
#include <functional>
#include <mutex>
#include <vector>

/// Numbered parts of one piece of work, done by several threads and taken over in their order by the thread that owns
/// it, and which helps whenever the next result is not ready. The threads live only inside `Run`, so between its calls
/// the owner may change whatever they use.
class OrderedWork {
public:
    /// Called by a thread of that number, for a result slot that nobody else uses until it was taken.
    using Do = std::function<void(int thread, std::int64_t part, int slot)>;
    /// False to go on with the next call of `Run`.
    using Take = std::function<bool(std::int64_t part, int slot)>;

    OrderedWork(std::int64_t partCount, Do work);

    static int ThreadCount();
    static int SlotCount() { return SlotsPerThread * ThreadCount(); }

    /// True once all parts were taken. Passes on what the work has thrown.
    bool Run(const Take& take);

private:
    static constexpr int SlotsPerThread = 3;

    bool MayBegin() const { return m_begun < m_partCount && m_begun < m_taken + SlotCount(); }
    void DoNext(int thread, std::unique_lock<std::mutex>& lock);
    void Work(int thread);
    bool TakeResults(const Take& take);

    const std::int64_t m_partCount;
    const Do m_work;
    std::mutex m_lock;
    std::condition_variable m_changed;
    std::vector<bool> m_done; ///< by slot
    std::int64_t m_begun = 0;
    std::int64_t m_taken = 0;
    bool m_stop = false;
    std::exception_ptr m_failure;
};
