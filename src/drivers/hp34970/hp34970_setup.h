#pragma once

// Setting the instrument up, and what it then measures.

#include "drivers/cards/card_setup.h"
#include "drivers/hp34970/hp34970_settings.h"
#include "drivers/kit/driver_call.h"

#include <stop_token>

/// Resets the selected device and sets up all its channels and the scan list. False when it does not confirm them, or
/// when it was stopped. It may wait for half a minute.
bool InitHP(int index, const HPDeviceSettings& settings, const std::stop_token& stop = {});

/// The answer to `DEV_CMD_GET_DEVICE_INFO`: sets the instrument up and makes a trial scan, which tells the units.
DeviceStatus HP34970ReadDeviceInfo(const DriverCall& call, const HPDeviceSettings& settings);

/// Whether a trial scan has the channels and units of the channel table. Nothing when it gets no answer.
std::optional<bool> MeasuresListedChannels(const DriverCall& call, const HPDeviceSettings& settings, CardSetup& setup);

/// One form of a reading for all scans. Any thread that has the device selected; it does not wait.
void SendHP34970ScanFormat(int index);
/// After it was set up: the form of the readings, and the totalizers.
void StartHP34970Scans(int index, const HPDeviceSettings& settings);
