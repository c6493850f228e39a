#include "workbench/project/log_deletion.h"

#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/project.h"

void DeleteEventLog(CProject& project)
{
    if (RemoveProjectData(project))
        TheAuditTrail().LogProjectAction(AuditAction::EventLogDeleted, &project);
    else
        ServiceMessage(text::OperationFailed);
}

void DeleteAlarmHistory(CProject& project)
{
    const qsizetype before = GetAlarmFiles(project).size();
    const bool deleted = (project.IsRemoteView() || !IsRecordedElsewhere(project)) && DeleteAlarmFiles(project);
    if (deleted || GetAlarmFiles(project).size() < before)
        TheAuditTrail().LogProjectAction(AuditAction::AlarmHistoryDeleted, &project);
    if (!deleted)
        ServiceMessage(text::OperationFailed);
}
