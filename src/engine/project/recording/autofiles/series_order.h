#pragma once

#include "engine/project/model/state/auto_file_state.h"

#include <optional>

// The order in which the files of an extended series were written. Their times alone do not tell it, for the clock may
// have been set back; nor do their numbers, for a series wraps round or is begun anew. Any thread.

/// When the file was last written, in UTC milliseconds; 0 for none.
std::int64_t ModifiedTime(const QString& path);

/// `IsSamePath`, quick enough for the thousands of files of a long series: the names tell nearly all apart.
bool IsFileAt(const AFInfo& file, const QString& path);

/// The project's list and, while it is in the alternative folder, its files at home by the names that they would have.
std::vector<AFInfo> ListSeries(const CProject& project);

/// Scans have gone into the project's file of that name, or will at once. False when it was the last one already.
bool NoteRecordedFile(CProject& project, const QString& name);

/// The measurement goes on in the project's present file, which may not get its first scan.
void NoteFileBeginning(CProject& project, TimeValue time);

/// After the program was killed: gives the files whose places are not known theirs, with `last` at the end, as long as
/// the clock still tells them. True when there were any.
bool CompleteRecordedOrder(CProject& project, std::vector<AFInfo> list, const AFInfo& last);

/// Of the files that hold scans. Where the project does not know the order of all, it asks the disk for their times.
std::optional<AFInfo> FindLastWritten(const CProject& project, const std::vector<AFInfo>& list);

/// Oldest first: in the order in which they were recorded, as far as it is known, and else by their times. Whatever has
/// happened to the clock, the file `newest` comes last, and with `numbered` the run of numbers that leads up to it
/// comes before it.
void SortByAge(std::vector<AFInfo>& files, const QStringList& recordedOrder, const QString& newest, bool numbered);

int HighestAutoFileNumber(const std::vector<AFInfo>& list);
