#pragma once

// Closing windows by what they show. Frames close whatever their locks say, and their views are gone at once from
// the project's count. GUI thread only.

#include "engine/project/model/project_kinds.h"

#include <functional>

class CProject;
class MDIFrame;
class XView;

/// Null for a view that is embedded in another or in a bar, and for one whose frame has closed.
MDIFrame* OwnFrameOf(const XView& view);

/// A null project means the program-wide windows.
void CloseViewsIf(const CProject* project, const std::function<bool(WindowKind)>& matches);

/// The windows of one project or, without one, of all; base windows stay. With no project the program-wide windows
/// close too, unless they are to be kept. A window that asks before it closes may refuse.
void CloseAllViewsAndGlobalWindows(const CProject* project = nullptr, bool keepGlobal = false);

/// Closes the project's configuration, if it is open. False when the user would rather keep his edits.
bool CloseConfiguration(const CProject& project);
