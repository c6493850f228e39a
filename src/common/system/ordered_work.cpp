#include "common/system/ordered_work.h"

#include <algorithm>
#include <thread>

OrderedWork::OrderedWork(std::int64_t partCount, Do work)
    : m_partCount(partCount), m_work(std::move(work)), m_done(static_cast<std::size_t>(SlotCount())),
      m_passed(m_done.size())
{
}

int OrderedWork::ThreadCount()
{
    static const int count = std::max(static_cast<int>(std::thread::hardware_concurrency()), 1);
    return count;
}

bool OrderedWork::Run(const Take& take)
{
    m_stop = false;
    {
        std::vector<std::jthread> threads;
        const std::int64_t wanted = std::min<std::int64_t>(ThreadCount() - 1, m_partCount - m_begun - 1);
        try {
            for (int thread = 0; thread < wanted; ++thread)
                threads.emplace_back([this, thread] { Work(thread); });
        } catch (const std::exception&) {
            // The computer has no more, so those that there are do it.
        }
        try {
            TakeResults(take);
        } catch (...) {
            const std::scoped_lock lock(m_lock);
            m_failure = std::current_exception();
        }
        const std::scoped_lock lock(m_lock);
        m_stop = true;
        m_changed.notify_all();
    }
    if (m_failure)
        std::rethrow_exception(std::exchange(m_failure, nullptr));
    return m_taken == m_partCount;
}

bool OrderedWork::TakeResults(const Take& take)
{
    while (m_taken < m_partCount) {
        const int slot = static_cast<int>(m_taken % SlotCount());
        {
            std::unique_lock lock(m_lock);
            while (!m_done[slot] && !m_failure) {
                if (MayBegin())
                    DoNext(ThreadCount() - 1, lock);
                else
                    m_changed.wait(lock);
            }
            if (m_failure)
                return false;
        }
        const bool more = take(m_taken, slot);
        const std::scoped_lock lock(m_lock);
        m_done[slot] = false;
        ++m_taken;
        m_changed.notify_all();
        if (!more)
            return false;
    }
    return true;
}

void OrderedWork::DoNext(int thread, std::unique_lock<std::mutex>& lock)
{
    const std::int64_t part = m_begun++;
    const int slot = static_cast<int>(part % SlotCount());
    lock.unlock();
    std::exception_ptr failure;
    try {
        m_work(thread, part, slot);
    } catch (...) {
        failure = std::current_exception();
    }
    lock.lock();
    m_done[slot] = true;
    if (part >= m_turn)
        PassTurn(part);
    if (failure)
        m_failure = failure;
    m_changed.notify_all();
}

void OrderedWork::DoInTurn(std::int64_t part, const std::function<void()>& work)
{
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [&] { return m_turn == part || m_failure; });
    // Nobody takes what is left out then.
    if (m_failure)
        return;
    lock.unlock();
    work();
    lock.lock();
    PassTurn(part);
    m_changed.notify_all();
}

void OrderedWork::PassTurn(std::int64_t part)
{
    m_passed[part % SlotCount()] = true;
    for (; m_passed[m_turn % SlotCount()]; ++m_turn)
        m_passed[m_turn % SlotCount()] = false;
}

void OrderedWork::Work(int thread)
{
    std::unique_lock lock(m_lock);
    for (;;) {
        m_changed.wait(lock, [this] { return m_stop || m_failure || m_begun == m_partCount || MayBegin(); });
        if (m_stop || m_failure || m_begun == m_partCount)
            return;
        DoNext(thread, lock);
    }
}
