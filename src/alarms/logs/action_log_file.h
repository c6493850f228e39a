#pragma once

#include "alarms/action_log.h"

/// Appends each record to the month's ".aal" file, in one write. A record that cannot be written is lost. Any thread.
class ActionLogFile final : public ActionLog {
public:
    void SaveAlarmActionLog(const ActionLogRecord& record) override;
};

/// The file that takes the records written at that time.
QString GetActionLogFileName(TimeValue time);
