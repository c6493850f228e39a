#pragma once

// Acknowledging and commenting alarms that are only in the alarm files any more. GUI thread.

#include "engine/project/alarms/alarm_file_reader.h"

#include <optional>
#include <span>

class CProject;
struct Channel;
struct SqlAlarmUpdate;

/// Asks until there is a comment, or the user confirms that there is none. Nothing when cancelled.
std::optional<QString> AskHistoryComment(const CProject& project, const QString& hint = {});

/// The channel of an entry, whose number may have changed since. One that is gone is stood in for by the channel that
/// has the number now; null without one.
const Channel* FindAlarmChannel(const CProject& project, const AlarmHistoryListInfo& entry);

/// Appends the acknowledgement of the alarm with that start time, and its comment, to the alarm files and updates its
/// SQL record, both with the present time. Without `loggedName` the level's present name is taken. False when the
/// project logs no alarms.
bool AcknowledgeHistoryAlarm(CProject& project, const Channel& channel, int level, SqlAlarmUpdate alarm,
                             const QString& loggedName = {});

/// The same for a remote client, which names the alarm by the number of its channel when it came.
bool AcknowledgeLoggedAlarm(CProject& project, int loggedNumber, int level, SqlAlarmUpdate alarm);

/// Acknowledges those of the chosen entries that are not yet, for the logged-in user, and updates them. Stops with a
/// message at an alarm that is still current, and at a failure.
void AcknowledgeHistoryEntries(CProject& project, AlarmHistory& entries, std::span<const int> chosen,
                               const QString& comment);

/// Replaces the comment of an acknowledged alarm in its alarm file, which is first copied beside it.
/// `request` may come from a remote client. Its fields, separated by tabs: channel number, alarm name, start, end,
/// limit, peak, user name, user ID, new comment, and one of the project's alarm files. False when nothing was changed.
bool ChangeAlarmComment(CProject& project, const QString& request);

/// The same for the logged-in user, on the server for a remote view.
bool ChangeEntryComment(CProject& project, const AlarmHistoryListInfo& entry, const QString& comment);
