#pragma once

#include "engine/hooks/action_log.h"

#include <optional>
#include <vector>

/// Appends each record to the month's ".aal" file, in one write. A record that cannot be written is lost. Any thread.
class ActionLogFile final : public ActionLog {
public:
    void SaveAlarmActionLog(const ActionLogRecord& record) override;
};

/// The file that takes the records written at that time.
QString GetActionLogFileName(TimeValue time);

struct ActionLogContent {
    std::vector<ActionLogRecord> records; ///< in file order, with line breaks as blanks
    bool damaged = false;                 ///< some record was left out
};

/// Nothing when the file cannot be read.
std::optional<ActionLogContent> ReadActionLog(const QString& path);

// A code that no writer gives is shown as its number.
QString ActionKindText(const ActionLogRecord& record);
QString ActionStatusText(const ActionLogRecord& record);
