#pragma once

class QTemporaryDir;

/// Logs and lists of many thousand lines, of which that of the alarms must be there, and a recording of half a
/// gigabyte.
void MeasureLongFiles(const QTemporaryDir& folder);
