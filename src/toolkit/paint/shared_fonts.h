#pragma once

#include <QColor>
#include <QFont>

// The fonts and gradient colours that give all windows one look. Written during start-up, only read afterwards.

/// Start-up: switches from the grey to the blue gradient and, with `newFont` (the key "#NEWFONT:"), from the narrow to
/// the wide face. Call it once the application object exists, before InstallToolkitStyle.
void ApplyStartUpLook(bool newFont);

const QFont& BoldFont();
const QFont& DialogFont();
const QFont& LargeBoldFont();
const QFont& LargeFont();

QColor DialogGradientTop();
QColor DialogGradientBottom();
