#pragma once

class MDIFrame;

/// Call it for a frame that has closed. When a server's project is loaded anew while the user edits one of its windows
/// in a dialog, his choices go on to the window that takes its place. GUI thread only.
void PassOnOpenDialog(MDIFrame& closed);
