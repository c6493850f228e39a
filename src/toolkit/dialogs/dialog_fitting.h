#pragma once

#include "toolkit/controls/window_helpers.h"

#include <QRect>

class QWidget;

// Keeping a dialog, and so its buttons, inside the work area of its monitor. GUI thread only.

/// The largest size that a dialog near `place` may have, so that its frame fits too.
QSize RoomForDialog(const QRect& place);
/// Where to move a dialog of that place and size.
QPoint PlaceForDialog(const QRect& place, MonitorFit fit);

/// Gives `body`, an item of the dialog's layout, scroll bars if the dialog needs more than the room. True when it did.
bool ScrollBodyIfTooLarge(QWidget& dialog, QWidget& body, QSize room);

/// The same whenever the open dialog grows, with another page or more controls.
void KeepFittingWhileOpen(QWidget& dialog, QWidget& body);
