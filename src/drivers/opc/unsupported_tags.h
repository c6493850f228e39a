#pragma once

#include <QStringList>

/// Tells the user which tags the server of a device does not know: in a window or, where nobody looks at one, in the
/// message log. Any thread.
void ReportUnsupportedTags(int deviceIndex, const QStringList& tags);
