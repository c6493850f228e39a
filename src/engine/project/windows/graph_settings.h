#pragma once

// What a trend is opened or printed with. Plain values.

#include "common/files/graphic_print_options.h"
#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/geometry/logical_font.h"
#include "common/time/time_value.h"
#include "engine/project/windows/graph_kinds.h"

#include <QString>

#include <array>
#include <optional>
#include <vector>

/// The line of text at the top of a trend.
struct GraphInfoBar {
    QString text; ///< may hold text tokens; empty for no bar
    LogicalFont font{.height = 18, .weight = LogicalFont::BoldWeight, .faceName = QStringLiteral("Tahoma")};
    Color textColor = 0;
    Color backColor = 0xFFD2A0;
};

/// How a printout is spread over pages.
struct TrendPrintOptions {
    bool optionBit = false; ///< the program-wide graphic print option
    GraphicPrintOptions::PageMode splitMode = GraphicPrintOptions::PageMode::PageCount;
    int pageCount = 1;
    float pageSpanValue = 10;
    GraphicPrintOptions::TimeUnit pageSpanUnit = GraphicPrintOptions::TimeUnit::Minutes;
};

struct GraphScreenSettings {
    int axisCount = 1;
    bool grid = false;
    ScreenKind kind = ScreenKind::Analog;
    std::array<int, MaxValueAxes> axisChannels{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}; ///< channel numbers, outermost first
    QString groupPath;
    std::vector<int> channels; ///< 0-based positions to tick; empty leaves it to the group
};

/// The settings of a trend window, as window layouts and print jobs keep them.
struct GraphSettings {
    DisplayType displayType = DisplayType::AbsoluteTime;
    int screenCount = 1;
    Flags<GraphDisplayFlag> displayFlags{GraphDisplayFlag::ConnectPoints};
    int markerSpacing = 15;
    bool groupManagerShown = false;
    bool xAutoScale = true;
    bool instantRedraw = true;
    bool locked = false;
    double xSpan = 0;     ///< of an online window, in units of its x axis; 0 for the default
    int xAxisChannel = 0; ///< 0 for none
    int axisLines = 10;
    int axisLabelStep = 1;
    EventTextPosition eventTextPosition = EventTextPosition::AboveTrend;
    std::array<GraphScreenSettings, MaxGraphScreens> screens;

    bool channelsByScript = false; ///< the screens' channels hold without a group tree too; not stored
    int timeRangeMode = 0;         ///< not 0: the range runs over the automatic files
    TimeValue start = 0;           ///< 0 for not given
    TimeValue end = 0;

    QString dafName;
    QString title;
    GraphInfoBar infoBar;
    TrendPrintOptions print;
};

/// A request to print a trend, with a window of its own or with none.
struct GraphicPrintJobInfo {
    /// The print mode in which the window stays in front and shows the print dialog.
    static constexpr int WithDialog = 2;

    std::vector<int> channels; ///< numbers from 1; empty for all
    bool ignoreChannels = false;
    bool showDAFLimits = false;
    QString dafName;
    QString dataFile; ///< an automatic file; empty for the project's data file
    QString layoutFile;
    std::optional<GraphSettings> settings;
    int printMode = 0;
    bool deleteAfterPrint = false;
    bool optionBit = false;
    QString printer;
    QString jobName;
};
