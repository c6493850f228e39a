#pragma once

/// What `ZSERV_MSG_PROGRAM_SETTINGS` tells a service of, in its value.
enum class SettingsPart {
    File = 0,
    Trace = 2,
    ClocksAndAlarmLogs = 3,
    DeletedMessages = 4,
};
