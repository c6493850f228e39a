#pragma once

#include "features/trend/paint/state/graph_state.h"

#include <QImage>
#include <QPainter>

#include <chrono>
#include <memory>

class CurveSource;

/// Paints a whole trend in one go: for an export or a page. A window's picture is made by the same painters. The
/// state's layout is that of this surface afterwards, so a window redraws.
void PaintTrend(GraphState& state, QPainter& painter, const Rect& area, GraphTarget target);

/// The same for an image, a piece at a time: the windows answer in between. GUI thread.
class TrendPieces {
public:
    /// Paints what lies under the curves.
    TrendPieces(GraphState& state, QImage& image);
    ~TrendPieces();

    /// Goes on for about a slice of the state's. False at the end.
    bool PaintNext();

private:
    GraphState& m_state;
    QPainter m_painter;
    std::unique_ptr<CurveSource> m_source;
};

/// What a trend window shows, apart from its controls and cursors, in one image of the window's size. GUI thread.
///
///     picture.Layout(size);             // the screens' rectangles are known: place trees and scroll bars
///     picture.BeginRedraw();            // the empty charts are there: place the axis controls, show the image
///     while (state.redrawBusy)          // from a timer
///         picture.ContinueRedraw(20ms);
///
/// Nothing runs between the calls, so the state may be changed there; begin a new redraw then.
class TrendPicture {
public:
    explicit TrendPicture(GraphState& state);
    ~TrendPicture();

    const QImage& Image() const { return m_image; }

    /// Stops a running redraw. On a scaled display, the image has so many pixels for each of the size.
    void Layout(QSize size, double pixelRatio = 1);
    /// Draws all but the curves, and sets `redrawBusy` when there are some to draw; without `instantRedraw` it sets
    /// `redrawDeferred` instead. Clears `updateFlags`, but for `CloseAfterPaint`.
    void BeginRedraw();
    /// Draws curves for about that long. Clears `redrawBusy` at their end, or when `GraphUpdate::Abort` is set.
    void ContinueRedraw(std::chrono::milliseconds slice);
    /// Ends the redraw where it is, and lets go of the files.
    void Stop();
    /// Of the running redraw, 0 to 100.
    int Progress() const;

    /// Online: adds the scans that have arrived, scrolling as time passes. Its cost is by the new scans. It may begin
    /// a redraw instead, so look at `redrawBusy` afterwards. False when the image is as it was.
    bool PaintNewScans();

    void RedrawInfoBar();
    /// After an axis slot was given another curve; the curves stay. False when it takes a whole redraw.
    bool RedrawValueAxes(int screen);

private:
    /// The charts were configured for another surface, or the project has changed.
    bool IsOutdated() const;
    /// False when there was nothing to draw.
    bool Advance(std::chrono::milliseconds slice);

    GraphState& m_state;
    QImage m_image;
    Rect m_area; ///< that the image covers in the window
    std::unique_ptr<CurveSource> m_source;
    int m_configuration = -1;
};
