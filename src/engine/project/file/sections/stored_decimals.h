#pragma once

#include "engine/project/model/channels/channel_settings.h"

// A channel's record keeps the number of decimals and their automatic choice in one field.

inline constexpr int StoredDecimalsMask = 0xF;
inline constexpr int AutomaticDecimalsBit = 0x10;

inline int GetStoredDecimals(const ChannelSettings& channel)
{
    return (channel.decimals & StoredDecimalsMask) | (channel.automaticDecimals ? AutomaticDecimalsBit : 0);
}

inline void SetStoredDecimals(ChannelSettings& channel, int stored)
{
    channel.decimals = stored & StoredDecimalsMask;
    channel.automaticDecimals = (stored & AutomaticDecimalsBit) != 0;
}
