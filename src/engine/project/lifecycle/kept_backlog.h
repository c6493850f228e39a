#pragma once

// What a project owes when it is closed or the program ends: rows and alarms that its database or cloud service has not
// taken yet, and the electronic records of files that are out of reach. It waits in the working folder until the
// project is opened again.

#include "common/time/calendar.h"

#include <functional>
#include <stop_token>

class CProject;
class QUuid;

/// Keeps what the project owes now, and the alarms that were kept before. Any thread that holds no lock.
void KeepBacklog(const CProject& project, const std::stop_token& stop = {});
/// All alarms that were kept have got through. Any thread.
void ForgetKeptAlarms(const QUuid& project);
/// Has the project go on with what was kept, and the services start that it is for. GUI thread.
void RestoreBacklog(CProject& project);

/// Whether an active database or cloud service lacks rows of what was recorded then, and its file has to stay for them.
/// No outage counts for longer than a week, nor while the disk is short of room for the next scans. Any thread.
bool OwesRows(const CProject& project, TimeRange recorded);
/// Calls `work` once that is over: now, or in a main tick. Not for a project that is closed before. GUI thread.
void OnceRowsAreSent(CProject& project, TimeRange recorded, const std::function<void()>& work);
/// That main tick's share.
void FollowSentRows();
