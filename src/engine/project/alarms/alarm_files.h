#pragma once

// The monthly alarm files: "Boiler.alm2024_05" beside the project, "2024_05.alm" for all projects. Any thread.

#include "engine/project/alarms/alarm_lines.h"

#include <QSet>
#include <QStringList>

#include <functional>

enum class AlarmFileOwner {
    Project,
    None, ///< the lines are written even when the project has been closed by then
};

/// Hands the lines to the save manager, for the files of the month of `time`; 0 means now.
void SaveAlarms(CProject& project, const AlarmLines& lines, TimeValue time = 0,
                AlarmFileOwner owner = AlarmFileOwner::Project);
/// Writes the closing line of every logged alarm that is still active, for a project that stops or for channels that
/// go. The others are given by their unique ids.
void LogActiveAlarmsAsEnded(CProject& project, const QSet<int>& remainingChannels = {});

/// The alarm file of that month for a project or alarm-file path.
QString MakeMonthlyAlarmFileName(const QString& path, TimeValue time);

/// The alarm files that share the path's title: the ".alm" file of earlier versions, then, oldest first, the months
/// that may hold lines of alarms in the range. A time of 0 leaves that end open.
QStringList ListAlarmFiles(const QString& path, TimeValue from = 0, TimeValue to = 0);
QStringList GetAlarmFiles(const CProject& project);
/// Runs `work`, which reads them. The windows stay painted while it takes long. Hold no lock.
void AwaitAlarmReading(const CProject& project, const std::function<void()>& work);

void DeleteAlarmFilesInDataRange(CProject& project);
/// Also closes the project's alarm history windows, and has the server of a remote view delete its files. False when
/// some stay.
bool DeleteAlarmFiles(CProject& project);
