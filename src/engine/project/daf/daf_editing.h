#pragma once

#include <QStringList>
#include <optional>
#include <vector>

// Making and changing dynamic alarm files. GUI thread.

class CProject;
struct DAFZoneInfo;

/// Adds the entry that another instance has described, builds its band and makes it the active one. False, with the
/// project unchanged, when the text is malformed or the band cannot be built.
bool ImportDAF(CProject& project, const QString& definition);

/// Merges data files of the project, block by block, into the largest and the smallest valid value of each channel.
/// The band is as long as the shortest source. A source that cannot be read leaves both files as they were.
bool BuildDAFBandFiles(const CProject& project, const QStringList& sources, const QString& upperFile,
                       const QString& lowerFile);

/// Lets a new zone begin at `time`, with the tolerances of the one that it shortens. In an entry without zones it ends
/// there, and checks nothing yet. Returns its index; nothing when no zone ends after that time.
std::optional<int> SplitDAFZone(CProject& project, int entryIndex, double time);

/// The zone before it takes over its time, or for the first the one after it. The only zone stays.
void RemoveDAFZone(std::vector<DAFZoneInfo>& zones, int index);

/// Whether the running measurement checks against that entry, which must then stay as it is.
bool IsDAFInUse(const CProject& project, int entryIndex);
