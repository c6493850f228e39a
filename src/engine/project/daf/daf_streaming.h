#pragma once

// Feeding `project.daf` from the reference curves of the active dynamic alarm file. GUI thread.

class CProject;

/// For the main tick: fills the set that is not in use with the next stretch of the curves, while the project measures,
/// when `ProjectJob::ReloadDAF` is set, or when forced. False when there is nothing at all to read. Never throws.
bool CheckDAFReload(CProject& project, bool force = false);

/// Frees the buffers of a project that neither measures nor has a live window; those of a remote view only when forced.
bool DeleteDAFields(CProject& project, bool force = false);
