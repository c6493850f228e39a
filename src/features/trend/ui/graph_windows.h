#pragma once

// Opening trend windows. The window registry opens them too: the kinds Graph, AlarmGraph, OfflineProfile, Trend,
// LongTermTrend and Profile take a `GraphWindowOptions` or a `GraphSettings` as their parameters. GUI thread.

#include "workbench/main/graph_window_options.h"

#include <QRect>

#include <optional>

class CGraphFrame;
class CProject;

/// A window of recorded data. It may ask which automatic files to show. Null when none was opened.
CGraphFrame* OpenGraphWindow(CProject& project, const GraphWindowOptions& options = {},
                             const std::optional<QRect>& placement = {});
/// A window of the running measurement.
CGraphFrame* CreateGraphWindow(CProject& project, bool longTerm = false, const GraphWindowOptions& options = {},
                               const std::optional<QRect>& placement = {});

/// An open window of that kind, such as the project's comparison; a null project stands for any.
CGraphFrame* FindGraphWindow(const CProject* project, GraphWindowKind windowKind);
