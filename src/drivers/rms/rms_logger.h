#pragma once

// What an RMS logger answers.

#include "common/time/calendar.h"
#include "drivers/rms/rms_settings.h"
#include "engine/devices/table/scan_record.h"

#include <functional>

/// The value of four bytes; the marks of the program and what is no number have none.
DeviceScanValue DecodeRMSValue(QByteArrayView bytes);

// These wait, with the device selected. Any thread but the measurement thread.

struct RMSInformation {
    QString serialNumber;
    QString number;
    std::vector<int> quantities; ///< The battery first.
};
std::optional<RMSInformation> ReadRMSInformation(int index);

struct RMSSample {
    TimeValue time = 0;
    std::array<DeviceScanValue, MostRMSQuantities - 1> values = {};
};
/// The samples of a time from the logger's memory, the oldest first. Nothing when the logger does not answer as it
/// should or `progress` returns false.
std::optional<std::vector<RMSSample>> ReadRMSSamples(int index, TimeRange range,
                                                     const std::function<bool(double done, double total)>& progress);
