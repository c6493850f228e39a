#pragma once

// What a project owes when it is closed or the program ends: rows and alarms that its database or cloud service has not
// taken yet, and the electronic records of files that are out of reach. It waits in the working folder until the
// project is opened again.

#include <stop_token>

class CProject;
class QUuid;

/// Keeps what the project owes now, and the alarms that were kept before. Any thread that holds no lock.
void KeepBacklog(const CProject& project, const std::stop_token& stop = {});
/// All alarms that were kept have got through. Any thread.
void ForgetKeptAlarms(const QUuid& project);
/// Has the project go on with what was kept, and the services start that it is for. GUI thread.
void RestoreBacklog(CProject& project);
