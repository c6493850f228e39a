#pragma once

#include "engine/project/model/channels/channel.h"

/// For a pass over the channels of a scan: how many channels ahead it calls `FetchScanData`. With many channels it
/// would otherwise spend most of its time waiting for memory.
inline constexpr int ChannelsAhead = 10;

/// Asks for what each scan looks at in a channel, without waiting for it.
inline void FetchScanData(const Channel& channel)
{
    __builtin_prefetch(&channel);
    __builtin_prefetch(&channel.prepared);
    __builtin_prefetch(&channel.run);
}
