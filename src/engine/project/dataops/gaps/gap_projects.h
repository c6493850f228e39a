#pragma once

#include "common/time/calendar.h"

#include <QByteArray>
#include <QStringList>

// A gap-data project holds what a device has recorded itself. It waits in the temporary folder until every running
// project of that device has imported it.

class CProject;

struct GapData {
    int deviceIndex = 0;
    QStringList channelNames = {};
    QByteArray blocks = {}; ///< fixed blocks in the format of a new project
    double scanInterval = 1;
    QString setupText = {}; ///< empty for the device's information text
};

/// Asks the device to deliver that time from its memory. Any thread.
void RequestGapFilling(int deviceIndex, TimeRange gap);

/// Asks the project's devices again for what they had not delivered when the program ended.
void ResumeGapDownloads(const CProject& project);

/// Writes such a project and announces it. For the download threads of drivers.
bool CreateGapDataProject(const GapData& data);

/// To every running project that scans the device. False when there is none. Any thread.
bool AnnounceGapDataProject(const QString& path, int deviceIndex);

/// Announces again what the project had not imported when it or the program ended.
void ResumeGapImports(CProject& project);
/// After the import, or when it will never be possible. True when no project waits for the data any more.
bool EndGapImport(const CProject& project, const QString& path);
/// True of all files of a gap-data project that is yet to be imported, for a month at most.
bool AwaitsGapImport(const QString& file);
