#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <array>

inline constexpr int RMSBattery = 999;
/// With the battery, of a logger as of a probe.
inline constexpr int MostRMSQuantities = 3;

/// "---" for a code that is not known.
QString RMSQuantityName(int code);
QString RMSQuantityUnit(int code);

/// A probe that reports through a gateway.
struct GWDeviceInfo {
    int serialNumber = 0; ///< 0 when only the gateway knows it.
    QString address;      ///< One character.
    int spare = 0;        ///< Of the stored lines.
    /// Their codes, the battery first.
    std::vector<int> quantities = {};
};

struct RMSChannel {
    QString name;
    int quantity = 0;
    /// Of the gateway's device that measures it; empty for a logger's own.
    QString address = {};
};

struct RMSDeviceSettings : DriverData {
    static constexpr int LeastInterval = 10;
    static constexpr int LongestInterval = 3600;

    int sampleInterval = 60; ///< Seconds; the logger fetches it from the push server.
    bool onlineActive = true;
    QString numberText; ///< A second number that the logger tells.
    std::vector<int> quantities = {RMSBattery, 1, 2};
    std::vector<GWDeviceInfo> gatewayDevices; ///< Of a gateway, which has no channels of its own.

    /// Each has a name of its own, cut to the length that projects keep.
    std::vector<RMSChannel> Channels(DeviceType type) const;
    QStringList ChannelNames(DeviceType type) const;

    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};
