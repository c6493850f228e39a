#pragma once

// The items that a power meter delivers, and the channel table that follows from them. On the thread that has the
// device open; it waits.

#include "drivers/kit/driver_call.h"
#include "drivers/kit/setup_watch.h"
#include "drivers/wt/wt_settings.h"

class BusyWindow;

enum class WTItemKind {
    Normal,
    List,      ///< With their harmonics.
    Harmonics, ///< In place of the normal ones of a WT1600.
};

/// The fields "URMS,1" of a list reply, with or without headers.
QByteArrayList ParseWTItems(const QByteArray& reply);
/// Has the instrument list all its items. Nothing when the list does not come, or the window is cancelled.
std::optional<QByteArrayList> ReadWTItems(int index, WTItemKind kind, BusyWindow* window = nullptr);

/// Whether it can analyse harmonics. A WT1600 is switched to the settings' analysis or back.
bool PrepareWTHarmonics(const DriverCall& call, const WTSettings& settings);

/// Of the newer models: "1" to "255", then for each list item "H1", "H1_DC", "H1_1"...
QStringList MakeWTChannelNames(DeviceType type, const WTSettings& settings);
/// From now on an instrument of the newer models sends only what the channel table has, as floats.
void LimitWTItems(const DriverCall& call);

/// After an outage or a suspension: see `KeepsChannelTable`. False when the open instrument does not answer.
bool CompareWTChannels(const DriverCall& call);
/// Between two scans: the same with one short question; older models are asked for one channel at a time.
SetupAnswer AskForWTChannels(const DriverCall& call, int question);
/// The answer to `DEV_CMD_GET_DEVICE_INFO`.
DeviceStatus ReadWTDeviceInfo(const DriverCall& call);
