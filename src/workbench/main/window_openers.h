#pragma once

// Opening the windows of a project by their kind. Each gives the frame, or null when nothing opened. GUI thread only.

#include "toolkit/frames/window_registry.h"
#include "workbench/main/window_requests.h"

class XView;
struct GraphWindowOptions;

enum class WindowReuse {
    AlwaysNew,
    BringBack
};

/// The newest view of that kind that has a frame of its own; null for none. A null project means program-wide.
XView* FindViewOfKind(const CProject* project, WindowKind kind);
/// Restores the view's frame and brings it to the front.
MDIFrame* ActivateView(XView& view);

MDIFrame* OpenWindow(const WindowRequest& request, WindowReuse reuse);
MDIFrame* OpenProjectWindow(CProject& project, WindowKind kind, WindowReuse reuse = WindowReuse::AlwaysNew,
                            std::any parameters = {});

// Recorded data. These check the project first, which tells the user what is wrong.
/// The project's layout for recorded data, if it has one, takes the place of the window.
void OpenRecordedTrend(CProject& project, const GraphWindowOptions& options,
                       WindowReuse reuse = WindowReuse::AlwaysNew);
/// Asks for the time range first.
void OpenRecordedTrendOfRange(CProject& project);
void OpenRecordedNumeric(CProject& project, WindowReuse reuse = WindowReuse::AlwaysNew);
void OpenRecordedProfile(CProject& project, WindowReuse reuse = WindowReuse::AlwaysNew);
void OpenRecordedImage(CProject& project);
void CompareAutoFileRecords(CProject& project);
void OpenEventLog(CProject& project);
/// A request with a range always opens a new window; without one the user is asked for it.
MDIFrame* OpenStatisticsWindow(CProject& project, StatisticsRequest request, WindowReuse reuse);

/// The active thermal cameras among the project's devices, as indexes into the device table.
std::vector<int> ThermalCamerasOf(const CProject& project);
/// Of several cameras the user chooses one, unless all are wanted.
void OpenLiveImageWindow(CProject& project, bool allCameras);
