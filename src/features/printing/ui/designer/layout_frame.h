#pragma once

// The window of the layout designer. It belongs to no project. GUI thread only.

class MDIFrame;

/// Null without a main window.
MDIFrame* OpenLayoutDesigner();
/// The program does not end while one is.
bool IsLayoutDesignerOpen();
