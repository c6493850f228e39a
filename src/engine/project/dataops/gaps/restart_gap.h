#pragma once

class CProject;

/// Before the first scan of a restarted project: records scans without values for the time since its last one, so that
/// there is something to fill, and asks its devices for that time. False when the settings or the run rule it out.
/// GUI thread, with the scan buffers built and the measurement thread not yet at the project.
bool PresetRestartGap(CProject& project);
