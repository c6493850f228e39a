#include "workbench/project/log_deletion.h"

#include "common/files/files.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/project.h"

#include <algorithm>

void DeleteEventLog(CProject& project)
{
    if (RemoveProjectData(project))
        TheAuditTrail().LogProjectAction(AuditAction::EventLogDeleted, &project);
    else
        ServiceMessage(text::OperationFailed);
}

void DeleteAlarmHistory(CProject& project)
{
    const QStringList files = GetAlarmFiles(project);
    if (project.IsRemoteView() || !IsRecordedElsewhere(project))
        DeleteAlarmFiles(project);
    // The server deletes those that a client may only read.
    const auto left = project.IsRemoteView() ? 0 : std::ranges::count_if(files, FileExists);
    if (left == 0 || left < files.size())
        TheAuditTrail().LogProjectAction(AuditAction::AlarmHistoryDeleted, &project);
    if (left > 0)
        ServiceMessage(text::OperationFailed);
}
