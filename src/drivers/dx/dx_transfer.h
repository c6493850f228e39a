#pragma once

// The blocks in which a recorder sends its setup and its files. They wait for the open device.

#include <QByteArray>

#include <optional>

struct DXTransferHead {
    qsizetype dataSize = 0;
    bool isLast = false;
};

/// Nothing when it does not come, or announces a size that cannot be.
std::optional<DXTransferHead> ReadDXTransferHead(int index);
/// The two bytes behind the data.
bool SkipDXTransferEnd(int index);
