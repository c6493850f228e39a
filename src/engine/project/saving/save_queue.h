#pragma once

#include "common/time/time_value.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/saving/pending_saves.h"

#include <list>
#include <memory>
#include <optional>

/// A request with what the save thread knows of it. `project` only names the project; `owner` leads to it.
struct QueuedSave : SaveInfo {
    QueuedSave(SaveInfo request, PendingSaves& pending);

    bool IsProjectData() const { return kind == SaveKind::ProjectData && project; }

    std::weak_ptr<CProject> owner;
    QUuid projectGuid;
    std::uint32_t scanCount = 1; ///< Project data: what the sender's buffer holds.
    TimeValue lastScanTime = 0;  ///< Project data.

    std::optional<TimeValue> awaySince;    ///< A deletion: stands for a missing `lastScan` when the drive comes back.
    std::optional<PendingWrite> tornWrite; ///< An attempt whose remains could not be cut off at once.
    std::uint32_t errorCount = 0;
    double lastErrorTime = 0; ///< In performance seconds.
    bool hasMetSilence = false;
    bool giveUp = false; ///< Dropped at its next failure.
    bool diskFullReported = false;

    PendingSaves::Ticket ticket;
};

/// Oldest first.
using SaveQueue = std::list<QueuedSave>;

/// Moves the first of `incoming` into the queue: a deletion to the front, mergeable data into the request before them,
/// a replaceable request in place of the earlier ones.
void TakeInRequest(SaveQueue& queue, SaveQueue& incoming);

/// Adds `offset` to the block position of every entry, and renews the entries' CRCs.
void RebaseIndexEntries(QByteArray& entries, const IndexLayout& layout, std::int64_t offset);
