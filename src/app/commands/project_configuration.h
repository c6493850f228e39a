#pragma once

class CProject;

/// Opens the project's configuration window, or brings it back. False when somebody else is editing the project. The
/// window sets `edit.configOpenTime` back to 0 when it closes. GUI thread only.
bool OpenProjectConfiguration(CProject& project);
