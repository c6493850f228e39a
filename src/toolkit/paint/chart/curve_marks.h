#pragma once

// The symbols and notes on a curve.

#include "toolkit/paint/chart/trend_curve_state.h"

class QPainter;
class XCross;

/// In the curve's symbol colour and the painter's font.
void DrawCurveSymbol(QPainter& painter, Point at, const TrendCurveState& curve, int symbolSize, float value,
                     bool writeValue);

/// Where a note goes, for a point of a chart. The painter has the chart's label font.
Rect PlaceCurveNote(const QPainter& painter, const XCross& chart, const CurveNote& note, Point at, int lineHeight);
void DrawCurveNote(QPainter& painter, const XCross& chart, const CurveNote& note, Point at, int lineHeight,
                   Color dotColor);
