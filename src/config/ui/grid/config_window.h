#pragma once

// The way into the configuration window of a project. GUI thread.

class CProject;

/// Enters `WindowKind::Configuration` into the window registry.
void RegisterConfigurationWindow();

/// Takes the project's configuration lock and opens the window, or activates the one that is open. False, after any
/// message, when there is no window afterwards.
bool OpenConfiguration(CProject& project);
