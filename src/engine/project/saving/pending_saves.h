#pragma once

#include "engine/project/saving/save_info.h"

#include <QUuid>

#include <map>
#include <mutex>
#include <set>
#include <utility>

/// Counts the requests that are not written yet, under a lock of its own, so that asking never waits for a disk.
/// Any thread.
class PendingSaves {
public:
    /// A request counts for as long as its ticket lives.
    class Ticket {
    public:
        Ticket(PendingSaves& owner, const QUuid& project, SaveKind kind, std::size_t bytes);
        Ticket(const Ticket&) = delete;
        Ticket& operator=(const Ticket&) = delete;
        ~Ticket();

        /// When the other request's data are merged into this one's.
        void TakeBytesOf(Ticket& other) { m_bytes += std::exchange(other.m_bytes, 0); }

    private:
        PendingSaves& m_owner;
        std::pair<QUuid, SaveKind> m_key;
        std::size_t m_bytes;
        std::uint64_t m_number = 0;
    };

    bool Has(const QUuid& project, SaveKind kind) const;
    /// The number of the latest request; they count upwards.
    std::uint64_t LastNumber() const;
    bool HasUpTo(const QUuid& project, SaveKind kind, std::uint64_t number) const;
    std::size_t Count() const;
    /// Without the deletions, which may wait for a drive that is away.
    std::size_t CountWrites() const;
    std::size_t Bytes() const;

    /// Some of the project's data were dropped.
    void NoteLoss(const QUuid& project);
    /// Whether that was noted since the last call.
    bool TakeLoss(const QUuid& project);
    /// A file lacks values that the project's next blocks leave out as known: the second copy has lost some, or
    /// somebody has taken the file away.
    void NoteMissingValues(const QUuid& project);
    bool TakeMissingValues(const QUuid& project);

private:
    mutable std::mutex m_mutex;
    std::map<std::pair<QUuid, SaveKind>, std::set<std::uint64_t>> m_numbers;
    std::set<QUuid> m_losses;
    std::set<QUuid> m_missingValues;
    std::uint64_t m_lastNumber = 0;
    std::size_t m_count = 0;
    std::size_t m_bytes = 0;
};
