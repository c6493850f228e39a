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

    /// For the work itself, at most once in each part: does what builds on the same in the parts before, after them.
    void DoInTurn(std::int64_t part, const std::function<void()>& work);

private:
    static constexpr int SlotsPerThread = 3;

    bool MayBegin() const { return m_begun < m_partCount && m_begun < m_taken + SlotCount(); }
    void DoNext(int thread, std::unique_lock<std::mutex>& lock);
    void PassTurn(std::int64_t part);
    void Work(int thread);
    bool TakeResults(const Take& take);

    const std::int64_t m_partCount;
    const Do m_work;
    std::mutex m_lock;
    std::condition_variable m_changed;
    std::vector<bool> m_done; ///< by slot
    std::int64_t m_begun = 0;
    std::int64_t m_taken = 0;
    std::int64_t m_turn = 0;    ///< the first part that may still have something to do in turn
    std::vector<bool> m_passed; ///< by slot: that part has not, though others before it may
    bool m_stop = false;
    std::exception_ptr m_failure;
};
