#pragma once

#include "common/time/time_value.h"

#include <QByteArrayList>
#include <QString>
#include <QUuid>

#include <optional>
#include <vector>

struct BatchInfo;

/// One of the values by which a batch is known.
struct BatchFileIDInfo {
    static constexpr int DeviceLineFlag = 1; ///< it was also sent to the recorders

    QString name;
    QString value;
    int flag = 0;

    bool operator==(const BatchFileIDInfo&) const = default;
};

/// What the batch database knows of a batch. The batch file holds the same record.
struct BatchFileInfo {
    QUuid guid;
    QString path;      ///< of the batch file
    QString directory; ///< in the database's tree; '\' separates the levels
    QString name;
    QString batchText;
    QString lotNumber;
    QString unit;
    QString projectPath;
    TimeValue startTime = 0;
    TimeValue endTime = 0;
    bool signatures = false;
    bool mustBeSigned = false;
    std::vector<BatchFileIDInfo> identifiers;
    bool damaged = false; ///< set by the reader: the stored bytes are not those that were written

    bool operator==(const BatchFileInfo&) const = default;
};

struct BatchDirectoryInfo {
    QString path;
    QString text;
};

/// The record of a batch, with an identifier for each field that has a caption.
BatchFileInfo MakeBatchFileInfo(const BatchInfo& batch);

// An entry is a head line, tagged lines, and a line with the CRC-16 of those. Any thread.

QByteArray FormatBatchEntry(const BatchFileInfo& record);
QByteArray FormatDirectoryEntry(const BatchDirectoryInfo& directory);
/// Every byte of the text is in one of the pieces, whether that is a sound entry or not.
QByteArrayList SplitBatchEntries(const QByteArray& text);
/// A damaged entry keeps what can still be read.
BatchFileInfo ParseBatchEntry(const QByteArray& entry);
/// Nothing for a batch's entry, and for a damaged one.
std::optional<BatchDirectoryInfo> ParseDirectoryEntry(const QByteArray& entry);
