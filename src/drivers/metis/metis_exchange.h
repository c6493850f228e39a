#pragma once

// The commands of a pyrometer: its station as two digits, letters and a carriage return. So ends each answer, a number.

#include "drivers/metis/metis_settings.h"
#include "engine/devices/table/scan_record.h"

#include <optional>

/// The rest that the pyrometer wants before each command, in seconds.
inline constexpr double MetisRest = 0.03;

QByteArray MakeMetisCommand(int station, QByteArrayView letters);
/// Asks the open device, and waits.
std::optional<QByteArray> AskMetis(int index, QByteArrayView letters);
/// An answer that is no number has no value.
DeviceScanValue DecodeMetisValue(MetisValueKind kind, QByteArrayView answer);

struct MetisIdentity {
    int type = 0;
    int revision = 0;
    int serialNumber = 0;
};

/// Opens the device. Nothing when it doesn't answer.
std::optional<MetisIdentity> ReadMetisIdentity(int index);
