#pragma once

#include "common/geometry/color.h"
#include "common/geometry/logical_font.h"

/// The font dialog with a button for the text's colour. False, with nothing changed, when cancelled. GUI thread only.
bool ChooseFontAndColor(LogicalFont& font, Color& color);

/// The size that window layouts store beside the font.
int TenthsOfPoints(const LogicalFont& font, int dotsPerInch);
