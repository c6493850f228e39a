#pragma once

// The names of the files that carry a project's name. Any thread.

#include "common/time/time_value.h"

#include <QString>

class CProject;

inline constexpr char ProjectFileExtension[] = ".pro";
inline constexpr char DataFileExtension[] = ".dat";

/// Whether two paths name one file, however they spell it. Looks at the disk when the texts differ.
bool IsSamePath(const QString& first, const QString& second);

/// Titles and data file names follow the new path; the stored names are rebuilt by the next two.
void SetProjectPath(CProject& project, const QString& path);
/// What the name of the data file that is read derives from.
QString GetDataBasePath(const CProject& project);

/// Rebuilds `files.onlineDataFile`, into which new scans are written, and `autoFiles.onlineName`.
void MakeOnlineDataPath(CProject& project);
/// Rebuilds `files.dataFile`, which is read, and `files.zeroMeasurementFile`.
void MakeDataFileName(CProject& project);
/// The file being written becomes the one that is read.
void BeginNewDataFile(CProject& project);
/// Makes an entry of the list of automatic files the file that is read. False for an index that the list lacks and
/// for a file that is not usable.
bool SelectAutoFile(CProject& project, int index, bool silent);
/// As an index: looks for the files again and takes the last.
inline constexpr int NewestAutoFile = -1;

/// "base~part.dat", or "base.dat" for an empty part; `base` loses its extension.
QString MakeSubDataFileName(const QString& base, const QString& part);
/// The name part of the standard automatic file that holds this time: "2024_05_17" for a daily one.
QString MakeAutoFilePeriodName(const CProject& project, TimeValue time);
/// What follows the first '~' of the file's title. Without one: nothing if `emptyWithoutTilde`, else the title.
QString GetFileTitleAfterTilde(const QString& path, bool emptyWithoutTilde);
/// `baseName` with the automatic-file part and the extension of `dataFile`: its name in the second copy.
QString MakeCompanionFileName(const QString& baseName, const QString& dataFile);

/// The zero-measurement file.
QString GetDerivedFileName(const CProject& project);
/// Without the month, which the alarm writer adds.
QString GetAlarmFileName(const CProject& project);
QString GetChannelEventFileName(const CProject& project);
QString GetChannelEventFileName(const QString& projectPath);
QString GetEventLogFileName(const CProject& project);
QString GetLayoutFileName(const CProject& project);
QString GetRADataPointsPath(const CProject& project);
QString GetRecoveryFileName(const CProject& project);
/// With path macros and time placeholders replaced.
QString GetExportFileName(const CProject& project);
/// Where the project belongs, also while it is recorded in the alternative folder.
QString PathAtHome(const CProject& project);
/// The project file of the second copy; always ends in ".pro".
QString GetAdditionalSaveName(const CProject& project);
/// Not where the copy would be the project itself, as when that was opened from its second copy.
bool SavesSecondCopy(const CProject& project);

QString MakeDAFFileName(const CProject& project, const QString& name);
/// Names the two reference files of an entry of `settings.dynamicAlarmFiles`. GUI thread.
void MakeAFReferenceNames(CProject& project, int index);
/// The index of the dynamic alarm file of that name; else the active one's if `fallBack`; else -1.
int FindDAFEntry(const CProject& project, const QString& name, bool fallBack);

/// A free name in the temporary folder for a helper project of the device. Creates nothing.
QString MakeUniqueProjectFileName(int deviceIndex);
