#pragma once

// What the header of a WAGO 750 controller's file says about the scans that follow. Any one thread.

#include "features/import/shared/recorder_values.h"

#include <QByteArrayView>

struct WagoLayout {
    QString serialNumber;
    ImportChannels channels;
    /// Of a binary scan; 0 when the scans are lines of text.
    int scanLength = 0;
    // A binary scan holds the numeric channels, then the digital ones, then the alarm bits. Lines mix the first two.
    int numericCount = 0;
    int digitalCount = 0;
};

inline constexpr int WagoFirstValueOffset = 18;

/// Binary or text, as its first bytes say. Throws when it describes no scans.
WagoLayout ParseWagoHeader(QByteArrayView header);
