#pragma once

#include "engine/hooks/automatic_export.h"

#include <list>
#include <memory>
#include <mutex>
#include <vector>

/// The exports of the automation. The main tick writes them a slice at a time, so that neither the measurement nor
/// the windows wait for a large file.
class ExportQueue : public AutomaticExport {
public:
    ExportQueue();
    ~ExportQueue() override;

    bool ExportProjectDataWhenIdle(CProject& project, const ExportRequest& request) override;
    void QueueExport(CProject& project, const QString& dataFile) override;
    bool DeleteAfterExport(const QString& dataFile, const QStringList& files) override;
    void DropExports(const QString& dataFile) override;
    void ServeExports() override;
    void FinishExports(const CProject& project) override;
    /// Before the program ends. GUI thread.
    void FinishAll();

private:
    struct Entry;

    /// The beginning of its data is on a drive that is away.
    struct AwaitedExport {
        std::weak_ptr<CProject> project;
        QString dataFile;
        QStringList filesToDelete = {};
    };

    /// Queues what is complete now, and all of `project` unless that is measuring.
    void QueueAwaited(const CProject* project);
    /// Of any project when it is null. None while an export is at work further up the stack.
    /// With `mayWait`, only what cannot be exported later.
    Entry* FirstOf(const CProject* project, bool mayWait = false);
    /// Null while all wait for drives.
    Entry* NextEntry();
    bool ReachesFolder();
    void ReportFolder();
    void FinishAllOf(const CProject* project);
    /// True when the folder has refused the export, which then waits for another try. It never does without `mayWait`.
    bool Work(Entry& entry, std::chrono::steady_clock::time_point deadline, bool mayWait);

    std::mutex m_mutex; ///< of the lists and their entries' files to delete; only the GUI thread removes entries
    std::list<Entry> m_entries;
    std::vector<AwaitedExport> m_awaited;
    bool m_working = false;
    bool m_isReported = false; ///< that the folder takes no files
    double m_nextRetry = 0;    ///< of what it has refused; on the steady clock
};
