#pragma once

#include <memory>
#include <mutex>
#include <utility>

/// A record that many threads read and few change. Readers get an immutable snapshot, which costs one short lock and
/// no copy; a change is made on a copy that then replaces the record as a whole.
template <class Record>
class Published {
public:
    std::shared_ptr<const Record> Snapshot() const
    {
        const std::scoped_lock lock(m_pointerMutex);
        return m_current;
    }

    /// Changes are made one after the other. `change` may take snapshots, but must not start another change.
    template <class Function>
    void Change(Function&& change)
    {
        const std::scoped_lock changeLock(m_changeMutex);
        auto copy = std::make_shared<Record>(*Snapshot());
        std::forward<Function>(change)(*copy);
        std::shared_ptr<const Record> replaced = std::move(copy);
        const std::scoped_lock lock(m_pointerMutex);
        m_current.swap(replaced);
    }

private:
    std::mutex m_changeMutex;
    mutable std::mutex m_pointerMutex;
    std::shared_ptr<const Record> m_current = std::make_shared<const Record>();
};
