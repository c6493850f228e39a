#pragma once

// Opening trend windows. The window registry opens them too: the kinds Graph, AlarmGraph, OfflineProfile, Trend,
// LongTermTrend and Profile take a `GraphWindowOptions` or a `GraphSettings` as their parameters. GUI thread.

#include "common/time/calendar.h"
#include "views/trend/paint/state/graph_settings.h"

#include <QRect>
#include <QStringList>

#include <functional>
#include <optional>

class CGraphFrame;
class CProject;

struct GraphWindowOptions {
    GraphWindowKind windowKind = GraphWindowKind::Trend;
    std::optional<GraphSettings> settings = {};

    // For recorded data.
    std::optional<TimeRange> section = {}; ///< what is in view at first
    bool withDigitalScreen = false;        ///< an analog screen with a digital one above it
    QStringList compareFiles = {};         ///< the paths of a comparison
    int dafIndex = -1;                     ///< the entry that the editor of a dynamic alarm file works on
    std::optional<GraphicPrintJobInfo> printRequest = {};
    std::function<void()> onPrintFinished = {}; ///< a print window is done, whatever came of it
};

/// A window of recorded data. It may ask which automatic files to show. Null when none was opened.
CGraphFrame* OpenGraphWindow(CProject& project, const GraphWindowOptions& options = {},
                             const std::optional<QRect>& placement = {});
/// A window of the running measurement.
CGraphFrame* CreateGraphWindow(CProject& project, bool longTerm = false, const GraphWindowOptions& options = {},
                               const std::optional<QRect>& placement = {});

/// An open window of that kind, such as the project's comparison; a null project stands for any.
CGraphFrame* FindGraphWindow(const CProject* project, GraphWindowKind windowKind);
