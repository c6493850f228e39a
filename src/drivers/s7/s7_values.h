#pragma once

#include "drivers/s7/s7_settings.h"

#include <span>

struct S7Value {
    std::optional<float> number; ///< Scaled; nothing for what is no number.
    QString text = {};           ///< Of a string; null otherwise.
};

/// What the channel makes of the bytes at its place.
S7Value DecodeS7Value(const S7ChannelInfo& channel, std::span<const std::uint8_t> bytes);

/// What an output writes for a value. Nothing when the variable cannot hold it.
std::optional<s7::WriteItem> EncodeS7Output(const S7ChannelInfo& channel, float value);
