#pragma once

#include "engine/project/saving/save_info.h"

#include <cstddef>
#include <memory>
#include <vector>

class SaveLane;

/// Writes files on behalf of threads that must not wait for the disk: in order, with retries, and in the alternative
/// saving directory while their own place fails. Troubles go to the message log. Any thread.
class SaveManager {
public:
    /// Beyond this many waiting bytes new requests are dropped, and the user is told.
    static constexpr std::size_t DefaultMemoryLimit = std::size_t{1} << 30;

    SaveManager();
    ~SaveManager();

    /// Starts the save threads. There is one for each drive that may hang, and one for all local disks.
    void Start();
    /// Waits while the queue shrinks, ends the thread and gives what is left a last attempt, in the alternative saving
    /// directory if need be. Returns whether all is written. Call it again for requests that were made after it.
    bool FlushAndStop();
    /// One pass of each save thread. A pass writes what the pass before it has taken in. Returns whether it leaves
    /// work.
    bool RunPass();
    /// Runs passes on the calling thread until the queue is empty or stands still. Returns whether all is written.
    /// For tools and tests, which have no save thread.
    bool Drain();

    /// Queues the request and returns at once, also while a pass is under way. Project data come from the thread that
    /// owns `CProject::recording`.
    void SaveData(SaveInfo request);

    /// Projects are compared by GUID. A request is pending until it is written or dropped. Never waits.
    bool HasPendingSave(const CProject& project, SaveKind kind);
    /// Stands for all that has been queued so far, so that one can wait for it while more is queued.
    std::uint64_t SaveMark();
    bool HasPendingSave(const CProject& project, SaveKind kind, std::uint64_t upToMark);
    /// Whether any of the project's data were dropped since the last call.
    bool TakeDataLoss(const CProject& project);
    /// Whether a file or second copy lacks values since the last call, so that the next block must have them all.
    bool TakeMissingValues(const CProject& project);
    /// Whether the data that the project has queued so far were written within the time, or as long as a slow drive
    /// takes for it. One that is silent is not waited for. Without a save thread it writes them itself.
    bool WaitForProjectSaved(const CProject& project, double seconds);
    bool WaitForProjectSaved(const CProject& project, double seconds, std::uint64_t upToMark);
    /// For a project that stops: failing data writes move to the alternative saving directory or, without one, get one
    /// last attempt. Returns whether there were any.
    bool ResolveFailedSaves(CProject& project);

    /// How long the data file was after the last write to it; 0 if there was none.
    std::int64_t WrittenLength(const QString& dataFile);
    /// After the data file was changed in another way, such as by what came back from the alternative folder.
    void NoteLength(const QString& dataFile);

    /// Before a recording and its images are brought to a place: what a series has replaced there meanwhile goes.
    void DeleteReplacedFile(const QString& path);

    /// Before another recording begins in the project: what still waits for the second copy of the former one would
    /// come behind other blocks, or before them. It is dropped, and the user told.
    void GiveUpSecondCopy(const CProject& project);

    /// Whether audit records go to the alternative saving directory; kept from one run to the next.
    bool IsAuditFallback() const;
    void SetAuditFallback(bool on);
    /// Tests whether the configured alternative saving directory can be written, and remembers the answer. Called at
    /// start-up and when that setting changes.
    bool TestAlternativeDirectory();
    /// Switched on, and writable at that test or now.
    bool CanUseAlternativeDirectory() const;

    std::size_t PendingCount();
    void SetMemoryLimit(std::size_t bytes);

private:
    friend class SaveHold;
    struct State;
    std::unique_ptr<State> m_state;
};

SaveManager& TheSaveManager();

/// Holds the save threads that write the project's files, or that file, between two writes. Recursive. The windows stay
/// painted while their thread waits for it.
class SaveHold {
public:
    explicit SaveHold(const CProject& project);
    explicit SaveHold(const QString& file);
    SaveHold(const SaveHold&) = delete;
    SaveHold& operator=(const SaveHold&) = delete;
    ~SaveHold();

    /// Writes what waits there.
    void Drain();

private:
    std::vector<SaveLane*> m_lanes;
};
