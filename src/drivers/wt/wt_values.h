#pragma once

// What the power meters answer to a request for their values. A value that is missing or no number is never valid.

#include "drivers/wt/wt_models.h"
#include "engine/devices/table/scan_record.h"

/// The values of the newer models: a row of floats behind a head that tells its length.
struct WTBlock {
    enum class State {
        Incomplete,
        Invalid,
        Complete
    };

    State state = State::Incomplete;
    QByteArrayView values = {};
};
WTBlock FindWTBlock(QByteArrayView received, DeviceType type, WTTransport transport, int wantedValues);
/// Up to `count` values, for the channels from `first` on.
void ConvertWTBlock(QByteArrayView values, const DeviceInterfaceData& device, int first, int count, ScanRecord record);

/// The values of the older models: the text before "END"; nothing while that has not come.
std::optional<QByteArrayView> FindWTText(QByteArrayView received);
/// One field for each channel in use.
void ConvertWTText(QByteArrayView text, const DeviceInterfaceData& device, ScanRecord record);
/// Fields that begin with the channel's code, as from the WT1030.
void ConvertWTCodedText(QByteArrayView text, const DeviceInterfaceData& device, ScanRecord record);
