#pragma once

// The ".daf" file of an entry of `settings.dynamicAlarmFiles`. GUI thread, or whoever adds the project to the
// measurement before it is scanned.

class CProject;
class QString;
struct DAFInfo;

/// An entry's name becomes part of a file name, so it must not lead into another folder.
bool IsValidDAFName(const QString& name);

/// Also rebuilds the entry's list of checked channels. A failure leaves the old file.
bool SaveDAF(CProject& project, int index);

/// Reads the zones and names the reference files. After a failure the entry has no zones.
bool LoadDAF(CProject& project, int index);

/// The same for an entry that is in no project; nothing is reported.
bool WriteDAFFile(const QString& path, DAFInfo& entry, int channelCount);
bool ReadDAFFile(const QString& path, DAFInfo& entry);
