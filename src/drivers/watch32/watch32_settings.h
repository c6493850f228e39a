#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <vector>

struct Watch32ChannelInfo {
    QString name;
    QString unit = {};
    QString tag = {};
    /// "1|T|3", by which the station's replies name the channel. Not stored.
    QByteArray replyKey = {};
    int decimals = 2;
};

struct Watch32Settings : DriverData {
    static constexpr int MostDecimals = 6;

    QString serial; ///< Not stored.
    std::vector<Watch32ChannelInfo> channels;
    // Stored when they differ from those of every station.
    QString user = "zelk";
    QString password = "58846519";

    /// As projects know them.
    QStringList ChannelNames() const;
    bool HasSameNames(const std::vector<Watch32ChannelInfo>& other) const;
    /// Of the channels that both have, by their reply keys.
    bool HasSameUnits(const std::vector<Watch32ChannelInfo>& other) const;
    /// Takes over what the station says of them, and keeps the decimals.
    void UpdateChannels(const std::vector<Watch32ChannelInfo>& fromStation);

    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};
