#pragma once

// The transmitter's web server, which shows its channels and their values as XML.

#include "drivers/t6000/t6000_settings.h"

#include <optional>

inline constexpr char T6000ChannelRequest[] = "GET /data/getviewchannels HTTP/1.1\r\n\r\n";
inline constexpr char T6000SerialRequest[] = "GET /data/getserialnumber HTTP/1.1\r\n\r\n";

struct T6000Channel {
    T6000ChannelInfo info;
    std::optional<float> value; ///< Nothing when the transmitter shows no number.
};

/// Up to the first channel that lacks an element.
std::vector<T6000Channel> T6000ParseChannels(QByteArrayView reply);

struct T6000Reply {
    enum class State {
        Incomplete,
        Invalid, ///< Longer than any reply can be.
        Complete
    };

    static constexpr int LongestReply = 20000;

    State state = State::Incomplete;
    QByteArrayView body = {};

    static T6000Reply Parse(QByteArrayView received);
};

// These wait for the transmitter. Any thread but the measurement thread.

/// The body of the reply; nothing without one. The transmitter is open.
std::optional<QByteArray> T6000HttpGet(int index, const QByteArray& request);
/// Opens the transmitter. Nothing unless it has told both its channels and its serial number.
std::optional<T6000Settings> T6000ReadConfiguration(int index);
