#pragma once

#include <QString>

// Changing one alarm level of an open project, also while it runs: for scripts, automation and remote clients.
// Channels count from 1, levels from 0. False for a channel or a standard level that does not exist. A remote view
// passes the change on to its server, an open configuration window takes it over. GUI thread.

class CProject;
struct AlarmLevelSettings;
struct Channel;

struct AlarmLevelRef {
    CProject& project;
    int channel;
    int level;
    bool tellsServer = true;
};

/// `on` below 0 and a `type` that does not exist change nothing. The text is the limit, if any, and after a ';'
/// perhaps a 1, which leaves the device's own limit for a later update. Also false when a server was not reached.
bool ApiSetChannelAlarmValue(const AlarmLevelRef& target, int on, int type, const QString& text);
bool ApiSetChannelAlarmDelay(const AlarmLevelRef& target, const QString& delay);
bool ApiSetChannelAlarmHysteresis(const AlarmLevelRef& target, float hysteresis);
/// Seven numbers, as `ApiGetChannelAlarmExtendedDelay` gives them.
bool ApiSetChannelAlarmExtendedDelay(const AlarmLevelRef& target, const QString& text);
/// For all eleven levels, in the bits of `ApiGetChannelAlarmFlags`. Also false when a server was not reached.
bool ApiSetChannelAlarmFlags(const AlarmLevelRef& target, int bits);

QString ApiGetChannelAlarmExtendedDelay(const AlarmLevelSettings& level);
/// From bit 0: counts for saving, next automatic file, log, set in the device, stop, start after the delay.
int ApiGetChannelAlarmFlags(const AlarmLevelSettings& level);

/// Takes a change over into the copy that an open configuration window shows and will save, where channels may have
/// other numbers. What else the window has changed stays. `before` is the level as it was. GUI thread.
void ChangeLevelInWorkingCopy(const CProject& project, const Channel& channel, int level,
                              const AlarmLevelSettings& before);

/// Clients that watch the project are sent the level as it is at the next main tick. The functions above do it
/// themselves.
void NoteChangedAlarmLevel(CProject& project, int channel, int level);
