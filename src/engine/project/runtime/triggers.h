#pragma once

// Starting and stopping a recording when a channel reaches a value.

#include "engine/project/model/run_state.h"
#include "engine/project/model/settings/acquisition_settings.h"

class CProject;

bool HasStartTrigger(const CProject& project);

/// Arms the triggers of that kind, or disarms all when the project has none. Returns the new state. GUI thread.
TriggerState CheckTriggers(CProject& project, TriggerKind kind);

/// Lets a stop trigger that a recording has got since its start work, too. While the configuration is exchanged.
void ArmAddedTriggers(CProject& project);

/// Whether its scans come before the recording: a start trigger is awaited, or has fired just now. Measurement thread,
/// or whoever holds it off the project.
bool IsBeforeTriggeredStart(const CProject& project);

/// Before the start trigger and after the stop trigger nothing is recorded. Any thread.
bool IsRecordingHeld(const CProject& project);

/// The time of the last scan that a unit's batch records once its end is ordered, however late the GUI thread comes to
/// that order. For ever without one. Any thread.
TimeValue LastScanOfBatch(const CProject& project);

/// Tests the armed triggers after a scan and posts the command for one that fires. With `forceStart` a start trigger
/// fires whatever its channel says. Measurement thread, or whoever holds it off the project.
bool CheckStartStopTriggers(CProject& project, bool forceStart = false);
