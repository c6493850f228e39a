#pragma once

// The alarm occurrences that wait for the SQL logging. Any thread.

#include "engine/project/model/state/project_alarms.h"

#include <vector>

class CProject;
struct Channel;

struct SqlAlarmUpdate {
    TimeValue startTime = 0;
    TimeValue endTime = 0;
    float limit = 0;
    float value = 0;
    TimeValue ackTime = 0; ///< 0 leaves the acknowledgement of a record as it is
    QString userName = {};
    QString userId = {};
    QString comment = {};
    int loggedNumber = 0; ///< the channel's when the alarm came, if that was read back from a file
};

/// Creates the record of the occurrence with that start time, or updates it. Only for a logged level of a channel with
/// an SQL name, in a project with an SQL connection.
void AddSqlAlarmRecord(CProject& project, const Channel& channel, int level, const SqlAlarmUpdate& update);

/// Empties the list; oldest first.
std::vector<SQLAlarmInfo> TakeSqlAlarmRecords(CProject& project);
/// Puts those back that did not get through. They follow their channels, whose unique ids when they were taken are
/// given by position.
void ReturnSqlAlarmRecords(CProject& project, std::vector<SQLAlarmInfo> records,
                           const std::vector<int>& formerIds = {});
/// Has the records follow their channels, whose former unique ids are given by position. Those of removed channels go.
void RenumberSqlAlarmRecords(CProject& project, const std::vector<int>& formerIds);
