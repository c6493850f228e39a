#pragma once

// Setting the instrument up, and what it then measures. These wait.

#include "drivers/ke3706/ke3706_settings.h"
#include "drivers/kit/driver_call.h"

#include <stop_token>

/// Defines the measuring configurations, one for all channels that measure alike, and the scan list with them.
QByteArrayList MakeKE3700ScanCommands(const KE3700SetupInfo& settings);
/// Resets the selected device and sets it up. False when it does not answer afterwards.
bool InitKE3700(int index, KE3700SetupInfo& settings, std::stop_token stop = {});

/// The card type in each slot; nothing for a slot that did not answer.
std::vector<std::optional<int>> ReadKE3700SlotModels(int index);

/// The answer to `DEV_CMD_GET_DEVICE_INFO`: checks the cards, sets the instrument up and makes a trial scan, which
/// tells the units and how long a scan takes.
DeviceStatus KE3700GetDeviceInfo(const DriverCall& call, KE3700SetupInfo& settings);

/// Starts a scan and asks for its readings, which come as binary data.
QByteArray MakeKE3700ScanRequest(int readings);

struct KE3700Reply {
    enum class State {
        Incomplete,
        Invalid,
        Complete
    };

    State state = State::Incomplete;
    QByteArrayView readings = {}; ///< Four bytes each, in the program's own order.
};
/// "#0", the readings and a line end. What an instrument sent behind its last line is skipped.
KE3700Reply ParseKE3700Reply(QByteArrayView received, int readings);
qsizetype LongestKE3700Reply(int readings);

/// Asks for the identification. An instrument that ends its lines with CR alone is recognised, and remembered as such.
bool IdentifyKE3700(int index);
