#pragma once

#include <QStringList>
#include <optional>

// Making and changing dynamic alarm files. GUI thread.

class CProject;

/// Adds the entry that another instance has described, builds its band and makes it the active one. False, with the
/// project unchanged, when the text is malformed or the band cannot be built.
bool ImportDAF(CProject& project, const QString& definition);

/// Merges data files of the project, block by block, into the largest and the smallest valid value of each channel.
/// The band is as long as the shortest source. A source that cannot be read leaves both files as they were.
bool BuildDAFBandFiles(const CProject& project, const QStringList& sources, const QString& upperFile,
                       const QString& lowerFile);

/// Lets a new, unchecked zone begin at `time`; in an entry without zones it ends there. Returns its index; nothing
/// when no zone ends after that time.
std::optional<int> SplitDAFZone(CProject& project, int entryIndex, double time);
