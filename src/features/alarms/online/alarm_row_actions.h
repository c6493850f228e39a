#pragma once

// What the user does with rows of the online alarm window. The caller checks the rights. GUI thread only.

#include "features/alarms/online/alarm_rows.h"

#include <map>
#include <optional>
#include <span>

/// The question, or the comment window where the settings demand a comment. Nothing when the user gives up.
std::optional<QString> AskToAcknowledge(const AlarmListInfo& row);
/// For all rows, once the command has asked its question: only the comment window. The rows are read before it opens.
std::optional<QString> AskToAcknowledgeAll(std::span<const AlarmListInfo> rows);

/// The alarms that there are at one time. By default those of all times.
class AlarmsSoFar {
public:
    static AlarmsSoFar Now();
    bool Has(int connection, int alarmId) const;

private:
    std::map<int, int> m_lastIds; ///< by connection
};

/// Acknowledges the unacknowledged rows and, unless every occurrence has its own row, the other occurrences of their
/// channel levels, as far as they are among `soFar`. Rows of projects that have closed are passed over.
void AcknowledgeAlarmRows(std::span<const AlarmListInfo> rows, AlarmDisplayMode display, const QString& comment,
                          const AlarmsSoFar& soFar = {});

/// Asks for a text and enters it into the event log of the row's project.
void InputUserEvent(const AlarmListInfo& row);

/// Drops the acknowledged alarms that have gone from the projects of these rows.
void RemoveSettledAlarms(std::span<const AlarmListInfo> rows);

/// Null for a remote row, and when the project has closed.
std::shared_ptr<CProject> OpenProjectOf(const AlarmListInfo& row);

/// The input window alone, which also takes an empty comment. Nothing when cancelled.
std::optional<QString> InputAcknowledgeComment(const QStringList& choices, const QString& hint);
/// The same in one project, without a new list.
void DropSettledAlarms(CProject& project);
