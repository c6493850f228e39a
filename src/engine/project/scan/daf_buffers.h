#pragma once

// The buffers of the active dynamic alarm file. GUI thread.

class CProject;

/// Sizes `project.daf` for the checked channels of the active file, and switches their band levels on and those of all
/// others off. `force` builds them although the file is not in use. A file without channels is switched off.
void InitDAFBuffers(CProject& project, bool force = false);

/// Starts the reference curves anew and has their first stretch loaded: by the main tick while the project measures,
/// else at once. False, with an entry in the message log, when that load fails. With `reloadCheck`, curves that are
/// still in their first stretch only go back to its start.
bool ResetDAFState(CProject& project, bool reloadCheck = false);

/// Also switches the band levels of all channels off.
void FreeDAFBuffers(CProject& project);
