#pragma once

/// Gives the main window the toolbars of the numeric and the text window, and the single button of the solo and the
/// bar window. GUI thread only.
void AddValueToolBars();
