#pragma once

// The blocks in which a recorder sends its setup and its files. They wait for the open device.

#include <QByteArray>
#include <QString>

#include <optional>

struct TransferHead {
    qsizetype dataSize = 0;
    bool isLast = false;
};

/// Nothing when it does not come, or announces a size that cannot be.
std::optional<TransferHead> ReadTransferHead(int index);
/// The two bytes behind the data.
bool SkipTransferEnd(int index);

enum class FileTransfer {
    Complete,
    Refused, ///< The user was told why.
    Silent,  ///< The recorder does not answer any more.
    NotStored,
};

/// Asks for a file, and with `next` for each of its further blocks. Only a complete one takes the place of what is at
/// the path. GUI thread.
FileTransfer ReceiveRecorderFile(int index, const QByteArray& request, const QByteArray& next, const QString& path);
