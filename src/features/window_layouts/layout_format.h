#pragma once

// The text of a window-layout file, without its checksum. Any thread.

#include "features/window_layouts/layout_records.h"

#include <span>

/// Leaves foreign layouts out.
QByteArray FormatWindowLayouts(std::span<const PWMLayoutInfo> layouts);

/// Appends the layouts that have windows. False for another kind of file, and where the text ends early or names an
/// unknown kind of window; the layouts before that place are kept.
bool ParseWindowLayouts(const QByteArray& text, std::vector<PWMLayoutInfo>& layouts);
