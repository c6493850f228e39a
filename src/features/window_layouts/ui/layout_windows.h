#pragma once

// Between the open windows and the records of a layout. GUI thread only.

#include "common/time/calendar.h"
#include "engine/project/model/channels/formula_references.h"
#include "features/window_layouts/layout_records.h"

class CProject;
class MDIFrame;
class XView;

/// The open project of a layout's window; null for none. Views are known by their identity and server.
std::shared_ptr<CProject> FindProjectOf(const PWMBaseInfo& window);
/// Nothing for a window that layouts do not keep.
std::optional<PWMBaseInfo> CaptureWindow(const XView& view, const MDIFrame& frame);
/// The program-wide windows, and those of the project or, without one, of all projects.
std::vector<PWMBaseInfo> CaptureWindows(const CProject* project);

/// False when it names no channels.
bool RenumberChannels(PWMBaseInfo& window, const ChannelRenumbering& renumber);

struct LayoutShowing {
    CProject* project = nullptr;         ///< takes the place of the projects that the records name
    bool skipSilently = false;           ///< no warning about online windows of a project that does not measure
    std::optional<TimeRange> range = {}; ///< for the trends of recorded data
    std::vector<std::vector<int>> screenChannels = {}; ///< for those too: the positions to show on each screen
};

/// Closes windows as the layout says and opens its own through the window registry. It takes a copy, since a question
/// on the way may let the lists of layouts change.
void ShowLayout(PWMLayoutInfo layout, const LayoutShowing& showing);
