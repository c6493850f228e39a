#pragma once

// The windows of the logs that belong to no project. GUI thread only.

class MDIFrame;

// Null, after a message, when there is no such log.
MDIFrame* OpenAdminLogWindow();
MDIFrame* OpenActionLogWindow();

/// Handles the two commands that open them.
void RegisterProgramLogWindows();
