#pragma once

class CProject;

/// Asks for the source and the settings, and fills the project's gaps. GUI thread only.
void RunGapFillingCommand(CProject& project);
