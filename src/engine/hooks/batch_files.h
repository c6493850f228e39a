#pragma once

#include "engine/hooks/stored_batch.h"

#include <QString>

#include <memory>

class CProject;
struct BatchRestoreInfo;

/// Batch files and the batch database as the engine sees them, reached by `Connected<BatchFiles>()`. Unconnected, there
/// are none, and nothing is reported as done.
class BatchFiles {
public:
    virtual ~BatchFiles() = default;

    /// Files a finished data file as an electronic record. GUI thread.
    virtual bool MakeEresFile(CProject&, const QString& /*dataFile*/, int /*options*/ = 0) { return false; }
    /// Reads the batch's header and record into a project that was opened from a batch file.
    virtual bool ReadStoredRecord(CProject&) { return false; }
    /// For the text tokens; empty for a project without a batch. GUI thread.
    virtual StoredBatch BatchOf(const CProject&) { return {}; }
    /// Replaces a member of the batch file from which the project was opened; `mode` tells which.
    virtual bool ModifyBatchFileHeader(const QString& /*memberFile*/, const QString& /*batchFile*/, int /*mode*/,
                                       CProject&)
    {
        return false;
    }
    /// The same for its event log.
    virtual bool ReplaceEventLogMember(const QString& /*logFile*/, CProject&) { return false; }
    /// The project's configuration was saved.
    virtual void OnProjectModified(CProject&) {}
    /// A batch file has come home from the alternative saving directory: enters it into the database, and appends the
    /// alarms, the event log and the data of the project `home`. Save thread or GUI thread.
    virtual bool CompleteRelocatedBatchFile(CProject& /*home*/, const BatchRestoreInfo&) { return false; }
    /// Brings one batch file that had to be written to the alternative saving directory to its place. Save thread.
    virtual void RecoverBatchFile() {}

    virtual std::shared_ptr<CProject> OpenBatchFile(const QString& /*database*/, const QString& /*file*/)
    {
        return nullptr;
    }
    virtual void OpenBatchDatabase(const QString& /*path*/) {}
    /// Empty while none is open.
    virtual QString OpenDatabaseFile() const { return {}; }
    virtual void CloseBatchDatabase() {}
    /// After a login: another user may have other display filters.
    virtual void RefreshForUser(bool /*userChanged*/) {}
    /// The program does not end meanwhile.
    virtual bool IsWritingBatchFile() { return false; }
};
