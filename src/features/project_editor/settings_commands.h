#pragma once

// The commands that open the project's settings dialogs, and note what those have changed. GUI thread.

#include "features/project_editor/config_session.h"

/// Notes an area for the change log, and that there is something to save.
void MarkChanged(ConfigSession& session, ChangeMark area);

void EditPaths(ConfigSession& session);
void EditAutoFile(ConfigSession& session);
void EditDataReduction(ConfigSession& session);
void EditAutoTimes(ConfigSession& session);
void EditAlarmSettings(ConfigSession& session);
/// A user column whose type was changed loses its values.
void EditExtras(ConfigSession& session, std::optional<ConfigColumn> column = std::nullopt);
void EditDefaults(ConfigSession& session);
void EditAutomation(ConfigSession& session);
void EditChannelAlarms(ConfigSession& session, Channel& channel);

/// Runs the script of that event, if it is switched on, for the edited project and waits for its end.
void RunConfigScript(ConfigSession& session, ScriptEvent event, int runValue = 0);
