#include "engine/project/recording/writing/copies_to_save.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

namespace {

/// Others are made quickly, or would keep too much from the rest of the program.
constexpr qsizetype SmallestKept = 1 << 16;
constexpr qsizetype LargestKept = 1 << 24;
constexpr std::size_t MostKept = 8;

struct KeptCopies {
    std::mutex lock; ///< for a moment only
    std::vector<QByteArray> copies;
};

KeptCopies& TheKeptCopies()
{
    static KeptCopies& kept = *new KeptCopies; // A measurement thread that was abandoned may come back to it.
    return kept;
}

/// Nobody else has it any more.
QByteArray TakeFreeCopy(qsizetype bytes)
{
    auto& [lock, copies] = TheKeptCopies();
    const std::scoped_lock locked(lock);
    const auto free = std::ranges::find_if(
        copies, [bytes](const QByteArray& copy) { return copy.isDetached() && copy.capacity() >= bytes; });
    if (free == copies.end())
        return {};
    std::atomic_thread_fence(std::memory_order_acquire); // after the save thread has let go of it
    QByteArray copy = std::move(*free);
    copies.erase(free);
    return copy;
}

void Keep(const QByteArray& copy)
{
    auto& [lock, copies] = TheKeptCopies();
    const std::scoped_lock locked(lock);
    // Those of projects that have ended make way.
    if (copies.size() >= MostKept)
        copies.erase(copies.begin());
    copies.push_back(copy);
}

bool IsKept(qsizetype bytes)
{
    return bytes >= SmallestKept && bytes <= LargestKept;
}

} // namespace

void PrepareCopyToSave(qsizetype bytes)
{
    if (!IsKept(bytes))
        return;
    const QByteArray free = TakeFreeCopy(bytes);
    Keep(free.isNull() ? QByteArray(bytes, '\0') : free);
}

QByteArray MakeCopyToSave(std::span<const std::uint8_t> bytes)
{
    const qsizetype size = std::ssize(bytes);
    QByteArray copy = IsKept(size) ? TakeFreeCopy(size) : QByteArray();
    if (copy.isNull())
        copy = QByteArray(size, Qt::Uninitialized);
    copy.resize(size);
    std::ranges::copy(bytes, copy.begin());
    if (IsKept(size))
        Keep(copy);
    return copy;
}
