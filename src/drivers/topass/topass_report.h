#pragma once

#include <QByteArrayView>
#include <QString>

#include <limits>
#include <optional>
#include <vector>

struct ToPassChannelInfo {
    QString name;
    QString unit;
    float value = std::numeric_limits<float>::quiet_NaN(); ///< As last reported; no number when there was none.

    /// Settings differ by what the user configures, not by values.
    bool operator==(const ToPassChannelInfo& other) const { return name == other.name && unit == other.unit; }
};

/// One of the sub-devices that a unit reports.
struct ToPassDeviceInfo {
    QString name;
    std::vector<ToPassChannelInfo> channels;

    bool operator==(const ToPassDeviceInfo&) const = default;
};

/// A unit's report as far as the text goes; nothing when it is none.
std::optional<std::vector<ToPassDeviceInfo>> ToPassParseReply(QByteArrayView text);

/// How projects know a channel: the beginning of the sub-device's name, then the channel's, aligned for so many.
QString ToPassMakeChannelLabel(const QString& deviceName, const QString& channelName, int channelCount);
