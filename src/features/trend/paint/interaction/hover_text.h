#pragma once

#include "common/geometry/rect.h"

#include <QString>

class QImage;
struct GraphState;

/// What the program settings ask to be told about the curve at that point of a trend's picture, which is found by its
/// colour. Empty when there is none. GUI thread.
QString MakeHoverText(const GraphState& state, const QImage& picture, Point point);
