#pragma once

// A project's list of alarm occurrences, and their acknowledgement. Any thread. Where `history.lock` is needed as well,
// it is taken before `ChannelAlarmLock`.

#include "engine/project/model/state/project_alarms.h"

#include <optional>
#include <span>

class CProject;
struct Channel;

/// The bits of a level that the alarm pass and acknowledgements keep among its settings.
inline constexpr Flags RunTimeLevelFlags{ALARM_FLAG_ACK_DELAY_RUNNING, ALARM_FLAG_ENTRY_PENDING,
                                         ALARM_FLAG_RETRIGGER_PENDING};

/// The next number of the program-wide counter.
int TakeAlarmId();

/// Null when the list does not hold it. The caller holds `ChannelAlarmLock`.
ChannelAlarmInfo* FindCurrentAlarm(CProject& project, int alarmId);
const ChannelAlarmInfo* FindCurrentAlarm(const CProject& project, int alarmId);

/// Enters the occurrence of a level that has just come, if the level has a message action and the run lists alarms.
/// Follow one call or many with `TrimCurrentAlarms`.
void AddCurrentAlarm(CProject& project, Channel& channel, int level);
/// Cuts the list to the configured size: acknowledged alarms that have gone first, then those whose level has come
/// again since. It stays longer rather than lose the last unacknowledged alarm of a level.
void TrimCurrentAlarms(CProject& project);

/// An alarm that came and went in filled gap data.
struct GapFilledAlarm {
    int channelNumber = 0;
    int level = 0;
    TimeValue start = 0;
    TimeValue end = 0;
    float limit = 0;
    float extremeValue = ValueNotSet;
};

void AddGapFilledCurrentAlarm(CProject& project, const GapFilledAlarm& alarm);

struct AcknowledgeOptions {
    std::optional<QString> userName = {}; ///< none for the logged-in user's
    std::optional<QString> userId = {};
    QString comment = {};   ///< for the database; the alarm files get it as a line of their own
    bool runActions = true; ///< the acknowledge output, the alarm outputs and the device's own acknowledgement
    bool markBackupDue = true;
};

/// Acknowledges one occurrence. Nothing happens for an unknown or an acknowledged one. Hold no lock of the project.
void UpdateAlarmState(CProject& project, int alarmId, const AcknowledgeOptions& options = {});
/// The same for many, with one pass over the outputs for all of them.
void AcknowledgeAlarms(CProject& project, std::span<const int> alarmIds, const AcknowledgeOptions& options = {});

inline constexpr int AllAlarmLevels = -1;

/// Clears the run state of one level or of all. With a project, limits and delays are evaluated afresh.
void ResetAlarmLevels(Channel& channel, const CProject* project, int level = AllAlarmLevels);
/// Resets all levels, takes the channels' values away and empties the list of current alarms.
void ResetAlarmStates(CProject& project);

/// Finds the channels of current alarms, also after the channels were renumbered, without a search for each.
class AlarmChannelFinder {
public:
    explicit AlarmChannelFinder(CProject& project) : m_project(project) {}

    /// Null when the channel is gone. Brings the alarm's channel number up to date, so hold `ChannelAlarmLock`.
    Channel* Find(ChannelAlarmInfo& alarm);

private:
    CProject& m_project;
    std::map<int, int> m_numbersById; ///< filled on first need
};
