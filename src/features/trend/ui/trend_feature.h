#pragma once

/// Enters the trend windows into the window registry and gives the main window their toolbars. GUI thread.
void RegisterTrendWindows();
