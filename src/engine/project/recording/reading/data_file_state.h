#pragma once

#include "engine/project/model/state/recorded_data.h"

#include <QString>

// What a project knows of its recorded data. Any thread that may read the project's settings; these take
// `DataFileLock` themselves, and must not be called under `AutoFileListLock` alone.

class CProject;

/// Reads anew the times and the block count of the data file, and with automatic files their list, and sets the
/// project's flags by them. True when the count has changed.
bool UpdateDataFileInfo(CProject& project, bool showProgress = false);

/// Cuts a torn end off the file that was written last and off its second copy, since blocks appended behind it would
/// be out of step. Unlike the repair on opening, it needs no start-up key.
void RepairBeforeRecording(CProject& project);

/// The earliest and the latest scan of all automatic files, or of the data file that is read. Looks into the files.
TimeRange RecordedRange(const CProject& project, bool allFiles);

/// Whether the data file or any automatic file is not empty.
bool HasAnyData(const CProject& project);

/// Where the recording sections of a file begin; the first entry is the start of the file.
std::vector<IndexInfo> BuildSegmentIndex(const CProject& project, const QString& dataFile, bool showProgress = false);

/// The same for a file of so many blocks, without reading it when the project has that index already.
std::vector<IndexInfo> GetSegmentIndex(const CProject& project, const QString& dataFile, std::int64_t blockCount);

/// Whether the list of start times tells sections of which the files do not: their first scans may not be saved.
/// Elsewhere it would mistake the scans of a time that the clock has passed twice.
bool UsesMeasurementStarts(const CProject& project);

/// By how much the stored start time of a measurement may lie after its first scan.
double MeasurementStartTolerance(const CProject& project);

/// When the measurement began of which a file's first scan is `firstScan`, or the file that goes on with it. The scans
/// before that may not be saved.
TimeValue FindMeasurementStart(const CProject& project, TimeValue firstScan);

/// The section that holds the time, among these or in the project's data file.
IndexInfo FindSegmentStart(std::span<const IndexInfo> segments, TimeValue time);
IndexInfo FindSegmentStart(const CProject& project, TimeValue time);

/// The number of blocks from the one at `from` to the one at `to`, both included: in that file, else in all data.
std::int64_t FindDataTimeRange(CProject& project, TimeValue from, TimeValue to, const QString& file = {});

/// The 0-based number of the block at a time, counted from the one at `start`, or from the first of all.
std::int64_t GetBlockIndexAtTime(CProject& project, TimeValue time, TimeValue start = 0, const QString& file = {});
