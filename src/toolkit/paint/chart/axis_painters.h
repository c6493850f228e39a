#pragma once

// The parts of XCross::Draw. Each records the grid positions of what it draws in the chart's layout.

class QPainter;
class XCross;

void DrawXAxis(QPainter& painter, XCross& chart, bool clearLabelStrip);
/// The value axes, or the legend of a stacked chart.
void DrawValueAxes(QPainter& painter, XCross& chart);
