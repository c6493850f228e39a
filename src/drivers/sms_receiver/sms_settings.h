#pragma once

#include "engine/devices/table/device_interface_data.h"

class LocalLinesReader;
class LocalLinesWriter;

enum class SMSDifferenceMode : int {
    Off = 0,
    PerHour = 1,
    PerDay = 2
};

/// Where a channel's value stands in the messages.
struct SMSDRVChannelInfo {
    static constexpr int MaxDecimals = 5;

    QString name;
    QString senderId; ///< Part of the sender's number or of the text; empty: every message.
    QString searchText;
    int count = 0; ///< The value follows the search text for the so manyth time.
    int start = 0;
    int length = 8;
    // Two points of a scaling.
    float x1 = 0;
    float x2 = 1;
    float y1 = 0;
    float y2 = 1;
    int decimals = 2;
    QString unit;
    SMSDifferenceMode differenceMode = SMSDifferenceMode::Off;

    /// The number that the message holds for the channel; nothing when it has none.
    std::optional<float> FindValue(const QString& sender, const QString& message) const;
};

struct SMSDeviceSettings : DriverData {
    bool holdValues = true;
    float timeoutHours = 48; ///< A sender that is silent for longer is reported.
    std::vector<SMSDRVChannelInfo> channels;

    /// As projects know them: none twice, though the user gives them.
    QStringList ChannelNames() const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
