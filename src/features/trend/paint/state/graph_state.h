#pragma once

#include "common/numbers/bit_buffer.h"
#include "engine/project/alarms/alarm_colors.h"
#include "engine/project/dataops/autofiles/auto_file_steps.h"
#include "engine/project/model/channels/trend_channel_display.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/windows/graph_settings.h"
#include "toolkit/paint/chart/trend_curve_state.h"
#include "toolkit/paint/chart/x_cross.h"

#include <QStringList>

#include <chrono>
#include <functional>
#include <memory>

class CProject;
class CurvePixels;
class PageLayout;
class RecordedDataReader;

/// One of the stacked parts of a trend. Screen 0 is the lowest, and its x axis serves all.
struct GraphScreen {
    static constexpr int NeutralScroll = 1000;

    ScreenKind screenKind = ScreenKind::Analog;
    int axisCount = 1;
    bool grid = false;
    /// Each step away from neutral shifts the linear value axes by one division.
    int scrollPosition = NeutralScroll;
    int firstDigitalLine = 0;

    // Bit n stands for the channel at position n. A change shows with the next redraw.
    BitBuffer groupSelection; ///< ticked in the screen's group tree; empty without a tree
    BitBuffer channelBits;    ///< chosen by a script or a request; goes before the tree; empty for none
    QString groupPath;        ///< of the item selected in the tree; chooses the event texts of a group

    /// The channel numbers that the next configuration puts into the axis slots; it then clears them.
    std::vector<int> wishedAxes;

    // Results of the layout.
    Rect screenRect;
    int treePanelWidth = 0;
    int visibleLines = 0; ///< of a digital screen
    int exposedLeft = 0;  ///< after a scroll, where the new part of the plot begins; else 0

    /// A value range is changed through a curve's `rangeMinimum`, `rangeMaximum` and `scaleFlags`, an axis through
    /// `axisSlots`. Pointers to curves end with a redraw under `GraphUpdate::Channels`.
    XCross chart;

    bool IsDigital() const { return screenKind == ScreenKind::Digital; }
    const Rect& Plot() const { return chart.layout.plotRect; }
};

/// A measuring cursor, which stands on one recorded scan.
struct GraphCursor {
    bool on = false;
    int channel = 1; ///< number
    TimeValue time = 0;
    std::int64_t block = 0; ///< of its reader; tells the two passes through a repeated hour apart
    float value = 0;
    std::uint8_t status = 0;
    std::vector<ScanChannelInfo> scan;          ///< all channels, by position
    std::shared_ptr<RecordedDataReader> reader; ///< see `MakeCursorReader`
    bool computing = false;                     ///< it has its time, but no values yet: see `ComputeCursorValues`
};

/// A file of a comparison window.
struct GraphicCompareInfo {
    QString fileName;
    TimeValue startTime = 0;
    TimeValue endTime = 0;
    bool shown = true;
};

/// What a trend takes from the program settings.
struct GraphLook {
    Color backgroundColor = 0;
    Color axisColor = 0; ///< of texts too
    Color gridColor = 0;
    int lineWidth = 1;
    int timeFontSize = 15;
    int descriptionFontSize = 15;
};

enum class GraphTarget {
    Window,
    Image, ///< an export: no controls, no group trees
    Printer,
};

/// The surface that was painted last, and how it was divided.
struct GraphLayout {
    /// Of the scroll bars at the left of each screen and along the bottom.
    static constexpr int ScrollBarSize = 16;
    static constexpr int ScreenPixelsPerInch = 96;

    GraphTarget target = GraphTarget::Window;
    Rect plotArea;
    int pixelsPerInchY = ScreenPixelsPerInch;
    double printScale = 1;
    int charWidthMax = 1;
    int charHeight = 1;
    int infoBarHeight = 0;
    QFont labelFont;
    QFont descriptionFont;
    QFont infoBarFont;

    Rect headlineRect;
    Rect cursorReadoutRect;
    Rect eventBandRect;
    Rect alarmRangeBandRect;
    Rect profileLabelBandRect;
    Rect groupCornerRect;

    /// What so many pixels of a screen are on this surface.
    int Scaled(int screenPixels) const { return screenPixels * pixelsPerInchY / ScreenPixelsPerInch; }
};

/// Everything that a trend needs to be drawn, with or without a window. Its operations are free functions, one header
/// for each topic. GUI thread.
struct GraphState {
    /// Takes the look from the program settings. The project must outlive the state.
    explicit GraphState(CProject& shownProject);

    CProject& project;
    int channelCount = 0;
    bool embedded = false;      ///< in a process screen
    bool controlsShown = false; ///< leaves room for the scroll bars

    // How it was opened.
    bool online = false;
    bool longTerm = false;
    GraphWindowKind windowKind = GraphWindowKind::Trend;
    std::optional<GraphSettings> openSettings;
    int timeRangeMode = 0; ///< not 0: the range runs over the automatic files
    TimeValue requestedStart = 0;
    TimeValue requestedEnd = 0;
    bool sectionGiven = false;

    // The data.
    TimeValue startTime = 0;
    TimeValue endTime = 0;
    TimeValue sectionStart = 0; ///< what an unset visible range is computed from; 0 for that end of the data
    TimeValue sectionEnd = 0;
    QString currentFile;
    std::int64_t fileBlocks = 0;
    AutoFileBrowser autoFiles{project};
    std::vector<AlarmRangeInfo> alarmRanges;
    std::optional<AlarmIntervals> alarmHistory; ///< while alarm colours come from the log file
    bool showHistory = false;
    AxisRange historyRange;

    bool compareMode = false;
    std::vector<GraphicCompareInfo> compareFiles;
    int compareCursorFile = 0;
    Color compareLegendColor = 0;
    QString missingReferenceFile; ///< of which the user has been told

    bool dafActive = false;
    bool dafEditMode = false;
    int dafIndex = -1;
    QString dafName; ///< of that entry, see `FollowDAF`

    // Display settings.
    DisplayType displayType = DisplayType::AbsoluteTime; ///< see `SetDisplayType`
    int screenCount = 1;
    Flags<GraphDisplayFlag> displayFlags{GraphDisplayFlag::ConnectPoints};
    int markerSpacing = 15;
    bool xAutoScale = true;
    bool groupManagerShown = false;
    bool instantRedraw = true;
    int xAxisChannel = 0; ///< number
    int axisLines = 10;
    int axisLabelStep = 1;
    EventTextPosition eventTextPosition = EventTextPosition::AboveTrend;
    GraphInfoBar infoBar;
    GraphLook look;
    BitBuffer channelList;               ///< by position; goes before the screens' selections; empty for none
    std::vector<float> minimumOverrides; ///< by position, in place of the display ranges
    std::vector<float> maximumOverrides;
    /// By position, as the user has set them for this window; empty for the channels' own. See `ChannelStyle`.
    std::vector<TrendChannelDisplayInfo> channelStyles;
    std::array<GraphScreen, MaxGraphScreens> screens;
    std::array<GraphCursor, 2> cursors;

    // The x axis. The visible range is that of screen 0's chart: see graph_axes.h.
    AxisRange fullRange;       ///< what can be scrolled through
    double timeStep = 1;       ///< one scan interval in x units
    double onlineSpan = 0;     ///< seconds that an online window shows at first; 0 for the default
    double relativeSpan = 0;   ///< the same for the next unset range only
    bool keepStepOnce = false; ///< the next unset range keeps its span exactly

    // Profile display.
    std::int64_t profileBlock = 0; ///< offline: which scan of the file
    TimeValue profileTime = 0;     ///< of the scan that was drawn
    float profileReference = 0;    ///< the bars' base line
    int profileReferenceChannel = 0;
    bool profileOwnColors = true; ///< bars take their channel's colour

    // Printing.
    PrintPending printPending = PrintPending::None;
    TrendPrintOptions printOptions;
    std::shared_ptr<const PageLayout> printLayout; ///< the one that the user chose last
    int printMode = 0;
    bool deleteAfterPrint = false;
    /// Set by a window: draws its cursors and their read-out into an export or onto a page.
    std::function<void(QPainter&)> paintCursors;
    /// Set while the cursor value window is open: prints it at the top of the area, and gives what is left.
    std::function<Rect(QPainter&, const Rect&)> printCursorValues;

    /// Set while the user waits for an export or a printout: takes the share that is done, keeps the windows alive and
    /// gives false to cancel. Then `outputCancelled` is set, and nothing is to be written.
    std::function<bool(double)> reportOutput;
    AxisRange outputShare{0, 1}; ///< what this picture is of the whole output
    bool outputCancelled = false;

    // Painting.
    std::chrono::milliseconds slice{20}; ///< how long a window reads before it handles events again
    Flags<GraphUpdate> updateFlags{GraphUpdate::Abort, GraphUpdate::Channels};
    bool redrawBusy = false;     ///< curves are being drawn
    bool redrawDeferred = false; ///< they were left out, since `instantRedraw` is off
    bool chartsConfigured = false;
    bool noGraphicOutput = false; ///< wanted by no channel
    int configurationCount = 0;   ///< tells a painter that the charts are no longer those it began with
    bool dataFileMissing = false; ///< found by a painter; a window then says so and closes
    GraphLayout layout;
    /// By channel position; null for a channel that is not drawn. The notes tell where channel events were written.
    std::vector<TrendCurveState*> curveRecords;
    std::vector<TrendCurveState> curveMemory; ///< holds them in one piece, which the next picture uses again
    std::shared_ptr<CurvePixels> curvePixels; ///< of the last picture, for the memory

    bool Has(GraphDisplayFlag flag) const { return displayFlags.Has(flag); }
    bool IsPrinting() const { return layout.target == GraphTarget::Printer; }
    bool HasControls() const { return controlsShown && layout.target == GraphTarget::Window; }
    bool IsProfile() const { return displayType == DisplayType::Profile; }
    bool IsXY() const { return displayType == DisplayType::XY; }
    bool HasTimeAxis() const { return !IsXY() && !IsProfile(); }
    std::span<GraphScreen> ShownScreens() { return std::span(screens).first(screenCount); }
    std::span<const GraphScreen> ShownScreens() const { return std::span(screens).first(screenCount); }
    XCross& MainChart() { return screens.front().chart; }
    const XCross& MainChart() const { return screens.front().chart; }
};
