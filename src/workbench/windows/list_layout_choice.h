#pragma once

#include "toolkit/printing/list_layouts.h"

/// Asks for the page layout of a list that can fill only one frame. False when the user cancels, when the window has
/// closed meanwhile, and after the message that the layout has several frames. GUI thread only.
bool ChooseSingleFrameLayout(XListView& view, ListLayoutSlot slot);
