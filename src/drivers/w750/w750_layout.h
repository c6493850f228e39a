#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/w750/w750_settings.h"

/// Derives from the identifiers of the modules where their values lie, how their channels are called and what the
/// device counts of each kind. To be called after every change of the modules, their variants or the marker count.
void BuildModuleLayout(W750DeviceInfo& settings);

/// The channels that a scan delivers, those of markers and math channels included. Stores their number in the device.
int CountDeviceChannels(int index);

/// The names of the channels, in the order of the scan record.
QStringList W750ChannelNames(const W750DeviceInfo& settings);

/// Enters a user scaling in the channel table.
void ApplyW750Scaling(const DeviceScalingInfo& entry, DeviceChannelInfo& channel);

/// Fills the device's channel table. The texts are those of the controller's own setup, if it was read: units by
/// position, first of the channels, then of the math channels.
struct W750SetupUnits {
    std::vector<std::optional<QString>> channelUnits; ///< None leaves the module's own.
    QStringList mathUnits;
};
void FillW750ChannelTable(const DriverCall& call, W750DeviceInfo& settings, const W750SetupUnits& units = {});
