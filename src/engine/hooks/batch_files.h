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

    /// Files a data file as an electronic record: the automatic file of that suffix, or the online file. GUI thread.
    virtual bool MakeEresFile(CProject&, const QString& /*suffix*/, bool /*interactive*/) { return false; }
    /// For a project that is being read from a batch file: points it at its data and at the unpacked math files.
    virtual void UseBatchMembers(CProject&) {}
    /// Reads the batch's header and record into a project that was opened from a batch file.
    virtual bool ReadStoredRecord(CProject&) { return false; }
    /// For the text tokens; empty for a project without a batch. GUI thread.
    virtual StoredBatch BatchOf(const CProject&) { return {}; }
    /// Where the thermal images lie in the project's batch file. Any thread.
    virtual std::vector<StoredImages> ImagesOf(const CProject&) { return {}; }

    /// Puts the saved project file into the batch file from which the project was opened.
    virtual bool ReplaceProjectMember(CProject&) { return false; }
    /// The same for its event log.
    virtual bool ReplaceEventLogMember(const QString& /*logFile*/, CProject&) { return false; }
    /// The project's configuration was saved.
    virtual void OnProjectModified(CProject&) {}
    /// The project `home` is back from the alternative saving directory, where a batch file was left for it: writes
    /// that to its place with the alarms, the event log and the data, and files it. Save thread or GUI thread.
    virtual bool CompleteRelocatedBatchFile(CProject& /*home*/, const QString& /*waitingFile*/, const BatchRestoreInfo&)
    {
        return false;
    }
    /// Brings one batch file that had to be written to the alternative saving directory to its place. Save thread.
    virtual void RecoverBatchFile() {}

    virtual std::shared_ptr<CProject> OpenBatchFile(const QString& /*database*/, const QString& /*file*/)
    {
        return nullptr;
    }
    /// As a temporary file, which the caller deletes; empty when the user was told of a failure.
    virtual QString ExtractProjectFile(const QString& /*batchFile*/) { return {}; }
    virtual void OpenBatchDatabase(const QString& /*path*/) {}
    /// Empty while none is open.
    virtual QString OpenDatabaseFile() const { return {}; }
    virtual void CloseBatchDatabase() {}
    /// After a login: another user may have other display filters.
    virtual void RefreshForUser(bool /*userChanged*/) {}
    /// The program does not end meanwhile.
    virtual bool IsWritingBatchFile() { return false; }
};
