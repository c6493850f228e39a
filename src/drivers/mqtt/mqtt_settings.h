#pragma once

#include "drivers/kit/channel_names.h"
#include "engine/devices/table/device_interface_data.h"

class LocalLinesReader;
class LocalLinesWriter;

enum class MQTTValueType : int {
    Value = 0,
    String = 1
};

/// A read channel or a write channel.
struct MQTTChannelInfo {
    static constexpr int MaxDecimals = 6;

    QString name = {};
    QString topic = {}; ///< Subscribed, and matched against each message's topic; see `TopicPattern`.
    QString item = {};  ///< Where the value lies in the payload; see `PayloadItem`.
    MQTTValueType type = MQTTValueType::Value;
    int trigger = 0;    ///< Only stored.
    int arraySize1 = 0; ///< 0 for a plain channel.
    int arraySize2 = 0;
    // The raw value x1 becomes x2, and y1 becomes y2. No scaling while x1 equals y1.
    double x1 = 0;
    double y1 = 0;
    double x2 = 0;
    double y2 = 0;
    int decimals = 2;
    QString unit = {};
    int timeout = 3600; ///< Seconds after which a value that was not renewed counts as missing; 0: never.

    float Scale(float raw) const;

    bool operator==(const MQTTChannelInfo&) const = default;
};

using MQTTChannels = std::vector<MQTTChannelInfo>;

std::vector<ChannelName> NamesOf(const MQTTChannels& channels);

/// How a broker is reached.
struct MQTTBrokerAccess {
    QString brokerUrl = {}; ///< "tcp://host:1883", or "ssl://host:8883" for TLS.
    QString userName = {};
    QString password = {};
    QString caFile = {};           ///< The certificates to trust, as PEM. Empty: those of the system.
    bool verifyCertificate = true; ///< Off, any server can pose as the broker and gets the password.

    bool operator==(const MQTTBrokerAccess&) const = default;
};

struct MQTTDeviceSettings : DriverData {
    MQTTBrokerAccess access;
    MQTTChannels readChannels; ///< In the order of the scan record.
    MQTTChannels writeChannels;
    // Only stored.
    int storedValue1 = 30;
    int storedValue2 = 0;
    QString scriptText;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    /// The distinct topics of the read channels.
    QStringList Topics() const;
    /// One for each plain read channel, and one for each element of an array.
    QStringList ChannelNames() const;
};
