#pragma once

#include "common/flags.h"

#include <QString>
#include <cstdint>
#include <vector>

// Working with a project's list of automatic files. Any thread; these take `AutoFileListLock` themselves.

class CProject;
struct AFInfo;
enum class ControlOption : std::uint32_t;

/// The list as it is now.
std::vector<AFInfo> CopyAutoFileList(const CProject& project);

/// Takes the file that is being written into the list, unless it is there.
void CheckAutoFiles(CProject& project);

/// After a scan of the folder: derives the current entry and the recorded range from the list. Takes `DataFileLock`
/// first.
void UpdateAutoFileRange(CProject& project);

/// The index of the entry with that name in any case; -1 for none.
int FindAutoFile(const CProject& project, const QString& name);
/// That entry's path, or the path that such a file would have.
QString GetAutoFileName(const CProject& project, const QString& name);
/// The counter at the end of a name; 0 when there is none.
int AutoFileNumberFromName(const QString& name);

/// Whether the series deletes what is older: it keeps only its latest files, or none once it is filed.
bool DeletesOlderFiles(const CProject& project);

/// Whether the online data file is left from an earlier series and may be replaced at the start of a measurement.
/// A file that was last written in the current period never is.
bool TestAFRemove(const CProject& project);

/// The index of the data file and those of all its automatic files.
void DeleteDataIndexFiles(const QString& dataFile);

/// A controlling program that names the automatic files takes their change over. GUI thread.
void SetAutomationFlags(CProject& project, Flags<ControlOption> options);

/// -1, 0 or 1.
int CompareAFInfoByFirstTime(const AFInfo& first, const AFInfo& second);
