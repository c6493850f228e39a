#pragma once

// Which data a trend shows. None of it paints: the window redraws where a function has changed the state. GUI thread.

#include "common/time/time_value.h"
#include "engine/project/dataops/autofiles/auto_file_steps.h"

#include <QString>

#include <memory>
#include <vector>

struct GraphState;
class RecordedDataReader;

enum class TrendFileKind {
    Data,
    Reference,   ///< the project's reference file in a comparison
    SecondCurve, ///< the second reference curve of the dynamic alarm file that is being edited
    Band,        ///< a reference curve of a dynamic alarm file, which gives both limits
    UpperBand,
    LowerBand,
};

struct TrendFile {
    QString path; ///< empty for the automatic files of the state's range
    TimeValue start = 0;
    TimeValue end = 0;
    TrendFileKind kind = TrendFileKind::Data;
};

/// The files of an offline trend, in the order in which they are drawn. Sets `dataFileMissing`.
std::vector<TrendFile> ListDataFiles(GraphState& state);
/// Tells the user, once for each file. The message box handles events, so no painter may be at work.
void ReportMissingReferenceFile(GraphState& state);

/// Takes `startTime`, `endTime` and `fileBlocks` from `currentFile`. False when it has no readable scan.
bool ReadFileRange(GraphState& state);
/// Sets `currentFile` for a new window.
void ChooseFirstFile(GraphState& state);

/// A reader of all channels over what the cursors move in: the file shown, the range of automatic files, or the
/// cursor file of a comparison.
std::unique_ptr<RecordedDataReader> MakeCursorReader(const GraphState& state);

/// Sets the section by the project's preset time.
void SetInitialSection(GraphState& state, bool reset);

/// Takes over the project's list of automatic files when that is newer.
void RefreshAutoFileList(GraphState& state);

bool CanSelectAutoFile(const GraphState& state, AutoFileStep step);
/// Shows that file, with the x ranges cleared. False when there is none.
bool SelectAutoFile(GraphState& state, AutoFileStep step, int index = 0);

/// Whether deleting that range of the window's data would rewrite the file to which the measurement appends.
bool TouchesFileBeingRecorded(const GraphState& state, TimeRange range);

/// Takes in what was recorded since, and newer channel events. False when nothing has changed.
bool UpdateGraphData(GraphState& state);

/// When relative user curves begin anew in the automatic files that are shown: with each file, and with a measurement
/// that goes on in one. Ascending; empty where they have one beginning only.
std::vector<TimeValue> FindCurveStarts(const GraphState& state);

/// The alarm ranges of the data shown.
void LoadAlarmRanges(GraphState& state);
/// The same for the alarm colours, when the program takes them from the log file.
void LoadAlarmHistory(GraphState& state);

/// The ring that an online trend reads.
struct RingExtent {
    int ring = 0; ///< its index in the project's scan history
    int capacity = 0;
    int scans = 0; ///< that it holds
    TimeValue firstTime = 0;
    TimeValue lastTime = 0;
    TimeValue now = 0;   ///< by the clock of its scans: that of a server may have another time zone
    double interval = 1; ///< seconds from one of its scans to the next
};
RingExtent GetRingExtent(const GraphState& state);
/// Sets a section of so many seconds in which the present lies at nine tenths of what the ring covers.
void SetSectionAroundNow(GraphState& state, double span);

/// While it is on, the full range is the scan history and new scans are not drawn.
void SetShowHistory(GraphState& state, bool on);

/// For a new data file in a relative display: the axis starts again, with the span that it has.
void RestartRelativeAxis(GraphState& state);
