#pragma once

// What most drivers do with a device's channels and scan records.

#include "drivers/kit/driver.h"

/// Of the name and the unit of a channel that the user defines. Projects keep no more.
inline constexpr int MaxChannelTextLength = 10;
/// The `pollStep` of a driver that answers in one call, once it has done so.
inline constexpr int ScanDelivered = 1;

/// An entry of the channel table for a channel that the user has defined, with its texts cut to length.
DeviceChannelInfo MakeChannelInfo(const QString& name, const QString& unit);

/// The answer to `DEV_CMD_GET_CHANNEL_NAMES` of a driver whose channels are "1" to `channels`.
DeviceStatus PublishNumberedChannels(const DriverCall& call);
/// Rebuilds the channel table with the names "1" to `channels`, each otherwise like `model`.
void MakeNumberedChannelTable(const DriverCall& call, const DeviceChannelInfo& model = {});

/// After an outage, in which the instrument may have been set up anew. If what it lists now differs from the channel
/// table, its readings have no known scale: they are left out until the program has read the table again, and this
/// returns false.
bool KeepsChannelTable(const DriverCall& call, const std::vector<DeviceChannelInfo>& listed);
/// The same for a driver whose list also has the factors and scaling points.
bool KeepsWholeChannelTable(const DriverCall& call, const std::vector<DeviceChannelInfo>& listed);
/// The same for a driver that compares something else.
bool KeepsSetup(const DriverCall& call, bool isSame);
/// The `parameter` of a command block through which these functions only report `DEV_STATUS_CONFIG_DIFFERS`, since a
/// disturbed line can garble a list.
inline constexpr int ComparesOnly = -1;

struct ScanRoom {
    int records = 1;
    bool alarmWords = false;
    std::optional<int> channels = {}; ///< Of a record, when they are not the device's `channels`.
};

/// For a driver that opens nothing for the measurement.
void MakeScanRecords(const DriverCall& call, const ScanRoom& room = {});
/// Opens the device for a measurement and gives it room for its scans.
DeviceStatus OpenWithScanRecords(const DriverCall& call, const ScanRoom& room = {});
/// The answer to `DEV_CMD_END_MEASUREMENT`: closes the device and frees its records and its `driverRuntime`.
DeviceStatus CloseAndFreeScanRecords(const DriverCall& call);
