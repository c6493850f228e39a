#pragma once

#include "common/time/calendar.h"
#include "engine/project/windows/graph_settings.h"

#include <QStringList>

#include <functional>
#include <optional>

/// What a trend window is opened with.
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
