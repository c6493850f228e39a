#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <vector>

struct TR7ChannelInfo {
    static constexpr int Battery = 999;

    int kind = 0;
    QString name;
    int reserved = 0;
};

struct TR7DeviceInfo : DriverData {
    int interval = 10; ///< Seconds between two records of the logger.
    bool keyDisabled = false;
    bool serialChannel = false; ///< The last three bytes of the serial number are a channel.
    QString setupText;
    std::vector<TR7ChannelInfo> channels{{0, "Ch.1"}, {0, "Ch.2"}, {TR7ChannelInfo::Battery, "Bat"}};

    int ChannelCount() const { return static_cast<int>(channels.size()) + (serialChannel ? 1 : 0); }
    /// As projects know them, with "S/N" when it is one. Those of the logger may differ only behind their tenth letter.
    QStringList ChannelNames() const;
    /// The same number, names and kinds.
    bool HasSameChannels(const std::vector<TR7ChannelInfo>& other) const;

    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};

inline constexpr char TR7SerialChannelName[] = "S/N";

/// "Humidity"
QString TR7KindName(int kind);
/// "%"
QString TR7KindUnit(int kind);
/// The value of the channel "S/N".
float TR7SerialValue(const QString& serialNumber);
