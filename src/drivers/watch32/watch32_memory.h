#pragma once

// The stored scans of a station, which it sends block by block in binary frames.

#include "common/time/calendar.h"
#include "engine/project/model/channels/channel_value.h"

#include <QByteArray>
#include <QString>

#include <optional>
#include <vector>

/// Stands for a value that the station calls invalid.
inline constexpr float Watch32InvalidValue = 3.4028235e37F;

struct Watch32DownloadChannel {
    int code = 0;
    ScanChannelInfo value;
};

struct Watch32DownloadScan {
    TimeValue time = 0;
    std::vector<Watch32DownloadChannel> channels;
};

struct Watch32Block {
    bool isLast = false;
    int position = 0; ///< For the progress window.
    std::vector<Watch32DownloadScan> scans;
};

/// The number of blocks, from the reply to the request for a range.
std::optional<int> ParseWatch32BlockCount(QByteArrayView payload);
/// Nothing when the payload ends before its last record.
std::optional<Watch32Block> ParseWatch32Block(QByteArrayView payload);
/// "S1Tf"; the code itself when it has no name.
QString Watch32ChannelCodeName(int code);
