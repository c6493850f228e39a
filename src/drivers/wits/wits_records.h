#pragma once

// The texts that are exchanged: blocks of lines between "&&" and "!!", each with an item's code and its value.

#include "drivers/wits/wits_settings.h"
#include "engine/devices/table/scan_record.h"

#include <QDateTime>

#include <mutex>
#include <optional>

/// Stores the values of a record text in the channels of their items; the other channels keep theirs. False for a text
/// without a record.
bool WITSTakeRecord(QByteArrayView text, const std::vector<WITSItemInfo>& readItems, ScanRecord latest);

struct WITSOutput {
    int item = 0; ///< Its place among the write items.
    float value = 0;
};

/// One record for each record number that occurs, with those header items that the user writes too.
QByteArray WITSWriteRecords(const std::vector<WITSItemInfo>& writeItems, const std::vector<WITSOutput>& outputs,
                            int sequenceNumber, const QDateTime& utc);

/// Makes lines of what one connection receives.
class WITSLineCollector {
public:
    /// Returns the lines that are complete now. One that never ends is dropped.
    QByteArray Take(QByteArrayView received);

private:
    QByteArray m_partialLine;
};

/// The lines that wait to be read as records. Any thread.
class WITSReceiveText {
public:
    /// Drops everything when nobody reads it.
    void Append(const QByteArray& lines);
    /// The oldest text up to its "!!" line.
    std::optional<QByteArray> TakeRecord();
    QByteArray TakeAll();

private:
    std::mutex m_mutex;
    QByteArray m_text;
};
