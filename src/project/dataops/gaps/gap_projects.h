#pragma once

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

/// Writes such a project and announces it. For the download threads of drivers.
bool CreateGapDataProject(const GapData& data);

/// To every running project that scans the device. Any thread.
void AnnounceGapDataProject(const QString& path, int deviceIndex);

/// For the main tick: imports the project's first announcement once it is due, and deletes its files when no other
/// project waits for them. GUI thread.
void ImportAnnouncedGapData(CProject& project);
