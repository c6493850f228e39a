#pragma once

#include "common/geometry/logical_font.h"

#include <QFont>

inline constexpr int PointsPerInch = 72;

/// The nearest installed font, sized in pixels of the device it is used on. Any thread. The escapement is not part of
/// a QFont: see TextOutRotated.
QFont MakeFont(const LogicalFont& font);

/// A positive height is that of a line, a negative one that of the characters.
QFont MakeFont(const QString& faceName, int height, int weight = LogicalFont::NormalWeight);

/// The record to store for a font that the user chose on a screen of this resolution.
LogicalFont ToLogicalFont(const QFont& font, int dotsPerInch = 96);
