#include "features/trend/paint/charts/screen_layout.h"

#include "common/numbers/numeric.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/state/graph_axes.h"
#include "toolkit/paint/fonts.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double TenthMillimetresPerInch = 254;
constexpr int TreeMargin = 25;
constexpr int NarrowestPlotBesideTree = 100;
constexpr int LinesForReadout = 8;
constexpr int LowestAnalogScreen = 120;
constexpr int SpinInset = 6;
constexpr int SpinWidth = 12;
constexpr int SpinHeight = 30;
constexpr double MaxScrollPositions = 1e9;

void CreateFonts(GraphState& state)
{
    GraphLayout& layout = state.layout;
    const QString face = "Tahoma";
    layout.labelFont = MakeFont(face, layout.Scaled(state.look.timeFontSize));
    layout.descriptionFont = MakeFont(face, layout.Scaled(state.look.descriptionFontSize));
    LogicalFont infoBarFont = state.infoBar.font;
    infoBarFont.height = layout.Scaled(infoBarFont.height);
    layout.infoBarFont = MakeFont(infoBarFont);
}

/// Hides the trees where they have no room, and gives the width that they take.
int ReserveTreePanel(GraphState& state)
{
    const int width = state.project.settings.groupManager.variableWidth + TreeMargin;
    for (GraphScreen& screen : state.screens)
        screen.treePanelWidth = width;
    if (state.layout.target != GraphTarget::Window)
        return 0;
    if (!HasChannelGroups(state.project) || state.layout.plotArea.Width() - width < NarrowestPlotBesideTree)
        state.groupManagerShown = false;
    return state.groupManagerShown ? width : 0;
}

struct ScreenHeights {
    int analog = 0;
    int digital = 0;
};

ScreenHeights ShareHeight(const GraphState& state, int free)
{
    const int equal = free / state.screenCount;
    const auto digital = static_cast<int>(std::ranges::count_if(state.ShownScreens(), &GraphScreen::IsDigital));
    const int analog = state.screenCount - digital;
    if (digital == 0 || analog == 0)
        return {equal, equal};
    const int needed = std::max(CountDigitalChannels(state.project), 2) * state.layout.charHeight;
    const bool fits = needed < equal || (free - digital * needed) / analog > state.layout.Scaled(LowestAnalogScreen);
    const int height = fits ? needed : equal;
    return {(free - digital * height) / analog, height};
}

/// Gives the top of the highest screen.
int StackScreens(GraphState& state, const Rect& room)
{
    // The lowest screen carries the x axis, also when it is digital.
    const bool axisUnderDigital =
        state.screens.front().IsDigital() && !std::ranges::all_of(state.ShownScreens(), &GraphScreen::IsDigital);
    const int axisHeight = axisUnderDigital ? state.layout.charHeight * 7 / 2 : 0;
    const ScreenHeights heights = ShareHeight(state, std::max(room.Height() - axisHeight, 0));
    int bottom = room.bottom;
    int extra = axisHeight;
    for (GraphScreen& screen : state.ShownScreens()) {
        const int height = (screen.IsDigital() ? heights.digital : heights.analog) + std::exchange(extra, 0);
        screen.screenRect = {room.left, bottom - height, room.right, bottom};
        screen.visibleLines = height / state.layout.charHeight;
        bottom -= height;
    }
    if (GraphScreen& lowest = state.screens.front(); lowest.IsDigital())
        lowest.visibleLines = std::max(lowest.visibleLines - 3, 1);
    return bottom;
}

} // namespace

void PrepareDrawingSurface(GraphState& state, QPainter& painter, const Rect& area, GraphTarget target)
{
    GraphLayout& layout = state.layout;
    layout.target = target;
    layout.plotArea = area;
    layout.pixelsPerInchY = state.IsPrinting()
                                ? qRound(painter.device()->logicalDpiY() / painter.worldTransform().m22())
                                : GraphLayout::ScreenPixelsPerInch;
    layout.printScale = state.IsPrinting() ? layout.pixelsPerInchY / TenthMillimetresPerInch : 1;
    CreateFonts(state);
    painter.setFont(layout.labelFont);
    // Not the font's own maximum, which is that of the widest sign of all scripts.
    layout.charWidthMax = GetTextWidth(painter, "W");
    layout.charHeight = std::max(GetTextHeight(painter), 1);
    layout.infoBarHeight = GetCharCellSize(painter, layout.infoBarFont).height;
    ComputeScreenLayout(state);
}

void ComputeScreenLayout(GraphState& state)
{
    GraphLayout& layout = state.layout;
    const Rect area = layout.plotArea;
    const int line = layout.charHeight;
    const bool scrollBar = state.HasControls() && (!state.online || state.IsProfile() || state.showHistory);
    const bool readout =
        !state.online && !state.IsProfile() && (state.IsPrinting() || area.Height() >= LinesForReadout * line);
    const int eventBand = state.Has(GraphDisplayFlag::EventTexts) ? line + line / 4 : 0;
    const int alarmBand = layout.pixelsPerInchY / 10;
    const int lowerBand = state.IsProfile() ? line : state.Has(GraphDisplayFlag::AlarmRanges) ? alarmBand : 0;
    const int right = area.right - ReserveTreePanel(state);
    const int bottom = area.bottom - (scrollBar ? GraphLayout::ScrollBarSize : 0) - lowerBand;

    const int headline = area.top + (state.infoBar.text.isEmpty() ? 0 : layout.infoBarHeight);
    layout.headlineRect = {area.left, area.top, area.right, headline};
    layout.cursorReadoutRect = {area.left, headline, area.right, headline + (readout ? 2 * line : 0)};
    const int top = StackScreens(state, {area.left, layout.cursorReadoutRect.bottom + eventBand, right, bottom});
    layout.eventBandRect = {area.left, top - eventBand, right, top};
    layout.groupCornerRect = {right, bottom, area.right, area.bottom};
    // The charts give these two their left and right.
    layout.alarmRangeBandRect = {area.left, bottom, right, bottom + alarmBand};
    layout.profileLabelBandRect = {area.left, bottom, right, bottom + (state.IsProfile() ? line : 0)};
}

Rect GetAxisSpinRect(const GraphState& state, int screen, int slot)
{
    // At the foot of the axis: above it there is the cursor read-out, or the edge of the window.
    const GraphScreen& shown = state.screens[screen];
    const ChartLayout& chart = shown.chart.layout;
    const int left = chart.plotLeft - (chart.axesShown - slot) * chart.axisColumnWidth + SpinInset;
    const int top = std::min(chart.plotBottom + chart.label.height / 2 + 1, shown.screenRect.bottom - SpinHeight);
    return {left, top, left + SpinWidth, top + SpinHeight};
}

Rect GetAxisButtonRect(const GraphState& state, int screen, int slot)
{
    return GetAxisSpinRect(state, screen, slot).Translated(SpinWidth, 0);
}

TimeScrollInfo GetTimeScrollInfo(const GraphState& state)
{
    const AxisRange shown = VisibleRange(state);
    const AxisRange full = state.fullRange.IsUnset() ? shown : state.fullRange;
    const AxisRange limits{std::min(shown.start, full.start), std::max(shown.end, full.end)};
    const double unit = std::max(state.IsProfile() ? 1 : state.timeStep, limits.Span() / MaxScrollPositions);
    const auto positions = [unit](double span) { return TruncateToInt(std::round(span / unit)); };
    return {.maximum = std::max(positions(limits.Span()) - 1, 0),
            .page = std::max(positions(shown.Span()), 1),
            .position = positions(shown.start - limits.start),
            .unit = unit,
            .limits = limits};
}
