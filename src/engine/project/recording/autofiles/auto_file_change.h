#pragma once

#include "common/time/time_value.h"

#include <limits>

// Recording into a series of data files.

class CProject;
class QString;
struct AutoFileSettings;

/// The latest change up to then that the calendar orders; 0 where only other triggers change the file.
TimeValue LastPlannedChange(const AutoFileSettings& settings, TimeValue time);

/// Tests the time triggers against `run.scanTime` and, when a change is due or was requested, begins the next file.
/// True when it did. A record that is being assembled moves along to the new `recording.usedLength`. With `followUp`
/// the finished file's script, export and printouts are started. Measurement thread; never throws.
bool CheckAutoFile(CProject& project, bool followUp = true);

/// When a file begins: of the finished ones, only as many as the settings say are kept. `newest` is the last of them.
void DeleteOldestFiles(CProject& project, const QString& newest, int atMost = std::numeric_limits<int>::max());

/// Queues the deletion of the second copy of a data file that is being replaced, and of its images: the new blocks
/// would follow the old ones there.
void DeleteSecondCopy(const CProject& project, const QString& dataFile);

/// The same for the file of that name at home, while the project is in the alternative folder.
void DeleteFileAtHome(const CProject& project, const QString& dataFile);

/// Gives the next file the name of the standard period. Where that period's file was left for another one, because the
/// length of the period was changed and changed back, it is not continued: the name gets "_2", "_3" and so on.
void NameStandardFile(CProject& project, TimeValue now);

/// Names the next file and asks for the change. Refuses a name that would leave the project's folder. Any thread.
bool RequestAutoFileChange(CProject& project, const QString& name);

enum class AutoFileStart {
    Ask, ///< as the settings and the user say
    NewSeries,
    Continue,
};

inline constexpr char SeriesEndedMessage[] = "The autofiles have reached their end number.";

enum class AutoFileResult {
    SeriesEnded = -2, ///< It stops at its end number, and nobody was to be asked.
    Cancelled = -1,   ///< in the dialog for the number
    Failed = 0,       ///< or cancelled when asked whether to append
    Done = 1,
};

/// Chooses the first file of a run. GUI thread, while the project is not measuring or is held.
AutoFileResult InitAutoFile(CProject& project, AutoFileStart start = AutoFileStart::Ask);

/// The same where the run begins a new file, but at most two go: when the user has just lowered their number, the
/// others stay until the file changes or the next starts come. GUI thread.
void DeleteOldestFilesAtStart(CProject& project);

/// Chooses it without questions, where a trigger has ended a run and the next one begins or awaits its own. What a
/// change of the file starts for the finished one is started for that of the last run, unless the next run continues
/// it.
AutoFileResult InitNextCycle(CProject& project);
