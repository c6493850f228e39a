#pragma once

class CProject;

/// Gives the example a small process screen, a print layout and a script, which a button of the screen runs.
bool AddTour(CProject& project);
