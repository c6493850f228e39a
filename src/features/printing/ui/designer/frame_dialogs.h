#pragma once

#include "features/printing/paint/layout.h"

/// Runs the dialog of the output frame's type. False, with nothing changed, when cancelled. GUI thread only.
bool RunFrameDialog(LayoutItem& frame);
