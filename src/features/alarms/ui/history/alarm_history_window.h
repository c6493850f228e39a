#pragma once

// Reading alarm files for the history window. GUI thread only.

#include "engine/project/alarms/alarm_file_reader.h"

#include <optional>

struct LoadedAlarms {
    AlarmHistory entries;
    QString file;
    QString title; ///< for the window
};

/// The newest global alarm file, or the one that the user picks. Nothing when cancelled, or after a message.
std::optional<LoadedAlarms> LoadGlobalAlarms(bool choose);

/// Enters `WindowKind::AlarmHistory` into the registry. A request without a project is for the global files.
void RegisterAlarmHistoryWindow();
