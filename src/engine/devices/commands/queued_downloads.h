#pragma once

#include <QStringList>

// The downloads from device memory that wait, in the drivers and in the queue of gaps. GUI thread.

/// One line for each, as `FormatDeviceGap` makes it.
QStringList ListQueuedDownloads();
void CancelDownload(int deviceIndex, int id);
