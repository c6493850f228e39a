#pragma once

#include "features/printing/paint/layout.h"

#include <QSize>

/// Runs the properties dialog of the item's type. False, with nothing changed, when cancelled. The page's size is
/// given in millimetres and in the designer's pixels. GUI thread only.
bool RunItemDialog(LayoutItem& item, QSize paper, QSize pagePixels);

/// Gives the item the picture of that file; else says that it cannot, and changes nothing.
bool LoadBitmapForItem(LayoutItem& item, const QString& file);
