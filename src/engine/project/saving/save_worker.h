#pragma once

#include "engine/project/saving/alternative_saving.h"
#include "engine/project/saving/replaced_files.h"
#include "engine/project/saving/request_writer.h"

#include <QSet>

#include <atomic>
#include <functional>
#include <map>

/// A save thread's work on its queue: order, retries, and what follows a success or a failure. Under its lock.
class SaveWorker {
public:
    /// What all save threads share.
    struct Surroundings {
        PendingSaves& pending;
        AlternativeSaving& alternative;
        ReplacedFiles& replaced;
        WrittenLengths& lengths;
        std::function<bool(const QString& path)> serves; ///< whether the file is this worker's
    };

    SaveWorker(Surroundings surroundings, FileSyncer& syncer)
        : m_pending(surroundings.pending), m_alternative(surroundings.alternative), m_replaced(surroundings.replaced),
          m_lengths(surroundings.lengths), m_serves(std::move(surroundings.serves)),
          m_writer(surroundings.lengths, syncer)
    {
    }

    /// Before the first pass of the program.
    void Resume();
    /// Once it has written one, it leaves the others to the next pass while somebody waits for that lock.
    void RunPass(const std::atomic<int>& waiting);
    /// Empties `incoming` into the queue.
    void TakeIn(SaveQueue& incoming);
    bool ResolveFailedSaves(CProject& project);
    void GiveUpSecondCopy(const CProject& project);
    /// Before anybody adds to a data file: what was to be replaced there goes. Its images begin anew by themselves
    /// unless they are brought there afterwards.
    void DeleteReplaced(const QString& path, bool withImages);

    /// While the program ends, a failed request is neither kept waiting nor given more attempts.
    void SetShuttingDown(bool on) { m_shuttingDown = on; }
    std::size_t RequestCount() const { return m_queue.size(); }
    /// Rises whenever a request enters or leaves the queue, or gets a new target.
    std::uint64_t Progress() const { return m_progress; }
    /// The requests that were dropped unwritten.
    std::uint64_t LostCount() const { return m_lostCount; }
    /// Their data are written, but their files were in use, so that the next pass looks after them.
    bool HasUntendedProjects() const { return !m_writtenProjects.empty(); }

private:
    /// What becomes of the loop over the queue after an attempt.
    enum class Outcome {
        Done,
        Kept,
        QueueChanged
    };

    struct WrittenProject {
        std::weak_ptr<CProject> project;
        TimeValue lastScanTime = 0;
    };

    /// A second copy that made way.
    struct MovedCopy {
        QString keptFile; ///< one of those that it has now
        double time = 0;  ///< on the steady clock
    };

    void RestoreAuditTrail();
    void DropRequestsOfClosedProjects();
    void WriteRequests(const std::atomic<int>& waiting);
    bool IsDue(const QueuedSave& request, const CProject* project) const;
    Outcome Attempt(QueuedSave& request, CProject* project);
    Outcome Delete(QueuedSave& request);
    void MakeWayForCopy(const QString& path, const QUuid& owner = {});
    bool DeleteBeforeWriting(const QString& path);
    void CompleteBegunCopy(const QString& dataFile, const QUuid& owner);
    void CompleteLateCopies();
    void NoteSuccess(const QueuedSave& request, CProject* project);
    void BringFilesHome();
    void ClearWriteError(const QString& path);
    bool AwaitsDeletionAtHome(const CProject& project) const;
    void TendWrittenProjects();
    void ReturnIdleProjects();

    // In save_failures.cpp.
    Outcome HandleFailure(QueuedSave& request, CProject* project, WriteResult failure);
    Outcome HandleProjectDataFailure(QueuedSave& request, CProject& project, WriteResult failure);
    void ReportSilence(const QueuedSave& request, CProject* project);
    void HandleAuditFailure(const QueuedSave& request);
    void HandleFileFailure(const QueuedSave& request);
    void ReportFileError(const QString& path);
    bool IsTolerated(QueuedSave& request) const;
    template <class Predicate>
    void RetryAtOnce(Predicate matches);
    template <class Predicate>
    void Drop(Predicate matches);

    PendingSaves& m_pending;
    AlternativeSaving& m_alternative;
    ReplacedFiles& m_replaced;
    WrittenLengths& m_lengths;
    std::function<bool(const QString& path)> m_serves;
    SaveQueue m_queue;
    RequestWriter m_writer;
    std::map<const CProject*, WrittenProject> m_writtenProjects;
    QSet<QString> m_failedPaths; ///< Reported, and not written since; case-folded.
    QString m_givenUpPath;       ///< the last
    bool m_auditErrorReported = false;
    bool m_shuttingDown = false;
    std::map<QString, MovedCopy> m_copiesMoved;
    std::map<QString, QUuid> m_copiesToComplete; ///< Data files without a project file, and their projects.
    double m_lastCompletion = 0;                 ///< on the steady clock
    double m_lastReturn = 0;                     ///< on the steady clock
    std::optional<double> m_lastIdleCheck;       ///< on the steady clock
    std::uint64_t m_progress = 0;
    std::uint64_t m_lostCount = 0;
};
