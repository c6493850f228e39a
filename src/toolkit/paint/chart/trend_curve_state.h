#pragma once

// What the owner of a chart hands to TrendCurvePainter, and what carries a curve from one sample to the next.

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/geometry/rect.h"

#include <QString>

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class QPen;
struct XCrossMarker;

inline constexpr int MaxTrendCharts = 5;
/// No point lies further outside its plot than this.
inline constexpr int OffPlotPixels = 10000;

template <class T>
using PerChart = std::array<T, MaxTrendCharts>;

enum class CurveFlag : int {
    CommonValue = 0x1, ///< every curve takes the value passed with the sample
    Connect = 0x2,     ///< without it every curve starts anew with a dot
    NoSymbols = 0x4,
    ChannelAxis = 0x8, ///< a curve's x is its channel number
    Bars = 0x10,       ///< with ChannelAxis
    BarBaseline = 0x20,
    ReferenceLines = 0x40,
    SymbolValues = 0x80,
};

enum class CurveStatus : std::uint8_t {
    Valid = 0x1,
    NoValue = 0x2,
    NotShown = 0x4,
    HasBands = 0x8,
    Suppressed = 0x10, ///< keeps its digital row but is not drawn
};

enum class CurveSymbol : std::uint8_t {
    None,
    Cross,
    Square,
    FilledSquare,
    Text,
    Triangle,
    Dot
};

enum class NotePlacement : int {
    BelowLeft,
    AboveLeft,
    BelowRight,
    AboveRight,
    Above,
    Below,
    PlotTop,
    PlotBottom,
    Upwards,
    Downwards,
};

/// A channel event, written beside the curve.
struct CurveNote {
    QString text;
    double time = 0;
    Color color = 0;
    NotePlacement placement = NotePlacement::BelowLeft;
    Rect box; ///< where it was written last
    std::bitset<MaxTrendCharts> drawnInChart;
};

/// A second line that follows a curve, such as one side of a tolerance band.
struct BandTrace {
    const QPen* pen = nullptr;
    Color color = 0;
    double value = 0;
    bool present = false;
    bool previous = false; ///< written by the painter, like lastY
    PerChart<int> lastY{};
};

/// A level drawn across a curve's bar.
struct ReferenceLine {
    std::optional<double> value;
    Color color = 0;
};

struct PlacedSymbol {
    int x = -OffPlotPixels;
    int y = -OffPlotPixels;
    float value = 0;
};

struct TrendCurveState {
    // May change with every sample.
    double value = 0;
    Flags<CurveStatus> status;
    const QPen* pen = nullptr; ///< must stay unchanged until the painter is flushed; null draws in `color`
    Color color = 0;           ///< of dots, bars and note dots
    int layer = 0; ///< of these two: where the curve changes its look, the higher lies above, whichever came last

    // Written by the painter.
    Flags<CurveStatus> previousStatus;
    PerChart<int> lastY{};
    PerChart<PlacedSymbol> lastSymbol{};

    // Fixed for the life of a painter.
    std::bitset<MaxTrendCharts> chartsShown;
    PerChart<const XCrossMarker*> axis{}; ///< null where the chart does not have the curve
    CurveSymbol symbol = CurveSymbol::None;
    Color symbolColor = 0;
    QString symbolText;
    QString unitText;
    int decimals = 0;
    int valueFormat = 0; ///< the `ValueFormat` bits of the channel's number format
    bool ownBarColor = false;

    std::vector<CurveNote> notes;
    std::array<BandTrace, 2> bands;
    std::vector<ReferenceLine> references;
};

struct TrendPaintState {
    // Set for each sample.
    double xValue = 0;
    double noteWindowStart = 0; ///< notes with a time in this window are written at this sample
    double noteWindowEnd = 0;

    // Written by the painter.
    int lastX = -OffPlotPixels;
    double previousXOffset = 0;
    std::bitset<MaxTrendCharts> labelsStarted;

    int rowHeight = 0;      ///< of a digital row, and of a line of a note
    int labelledCurves = 0; ///< how many curves carry symbols; 0 switches them off
    int symbolSize = 96;    ///< the device's pixels per inch
    bool keepNoteBoxes = false;
    bool selectChartClip = false;
    bool growing = false; ///< what later painters add lies below the symbols, too
    Color barBackgroundColor = 0;
    float barBaseline = 0;
};

/// Lets every note be written again. Call it once before each paint; null entries are passed over.
void ResetCurveNoteFlags(std::span<TrendCurveState* const> curves);
