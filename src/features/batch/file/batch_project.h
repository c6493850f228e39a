#pragma once

// A batch file as a project. Its small members are unpacked beside a temporary project file, which goes when the
// project closes; data, index and images are read where they lie. GUI thread, unless said otherwise.

#include "engine/project/model/project_kinds.h"
#include "features/batch/database/batch_file_info.h"
#include "features/batch/file/batch_header.h"

#include <memory>

class CProject;

/// Looks for the file as `FindBatchFile` does, and tells the user what is wrong. The project is a document; close it
/// with `RemoveProjectDocument`. A visible one that is open already is not opened again.
std::shared_ptr<CProject> OpenBatchFile(const QString& path, OpenKind kind = OpenKind::Frameless);
/// Opens it and leaves no trace of that.
bool CanOpenBatchFile(const QString& path);
/// Opens it for somebody who is not at this computer: nobody here is told of a failure, or sees its progress. All
/// traces go with the last owner, on any thread.
std::shared_ptr<CProject> LookIntoBatchFile(const QString& path);

/// The batch's project as a temporary file, which the caller deletes; empty when the user was told of a failure.
QString ExtractBatchProjectFile(const QString& path);

/// While the project is read: points it at the members of its batch file.
void UseBatchMembers(CProject& project);
/// Reads the header and the record of the project's batch file.
bool ReadStoredRecord(CProject& project);

/// The record of a project that was opened from a batch file, else of the electronic record that was last made of it.
/// Any thread.
std::optional<BatchFileInfo> BatchRecordOf(const CProject& project);
/// In memory only. Any thread.
void SetBatchRecord(CProject& project, const BatchFileInfo& record);
/// Writes that record into the project's batch file and into the current database, if that lists the batch.
bool UpdateBatchRecord(CProject& project);

/// Makes the file, or nothing when it is missing, that member of the project's batch file.
bool ReplaceBatchMember(CProject& project, BatchMember member, const QString& file);
/// Unpacks a member again; an absent one leaves no file.
bool FetchBatchMember(const CProject& project, BatchMember member, const QString& file);
