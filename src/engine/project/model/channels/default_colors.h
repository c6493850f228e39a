#pragma once

#include "common/geometry/color.h"

// The colours that new channels get in turn. Any thread.

/// Builds the list to suit the trend background, whose brightness is 0 to 100. Called at start-up and when that
/// setting changes; until then the list suits the default background.
void BuildDefaultColorList(int backgroundBrightness);

Color TakeNextChannelColor();
