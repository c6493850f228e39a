#pragma once

#include "engine/devices/table/scan_record.h"

#include <QByteArrayView>

/// One quantity of a wireless sensor's binary record, which is given as hexadecimal text. The status is `Error` for a
/// malformed record and `NoData` when records of its type do not carry the quantity. Any thread.
DeviceScanValue DecodeSensorValue(QByteArrayView hexText, QByteArrayView quantity);
