#pragma once

#include "common/geometry/color.h"

// Everything drawn in a trend gets a shade of its colour that nothing else has. GUI thread.

class CProject;

/// Gives trip lines, user curves, channels and enabled alarm levels their display colours.
void AssignUniqueColors(CProject& project);

/// The next unused shade of the colour; the first is the colour itself. They repeat after `ColorVariantCount`.
Color GetUniqueColor(CProject& project, Color color);
