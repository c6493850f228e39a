#pragma once

// Setting the instrument up, and what it then measures.

#include "drivers/ke2700/ke2700_settings.h"
#include "drivers/kit/driver_call.h"

#include <stop_token>

enum class KE2700Start {
    WithProgram, ///< Each scan is triggered by a query.
    Standalone,  ///< The caller still gives it a scan list and a timer.
};

/// Resets the instrument and sets up all channels of the selected device. False when it does not confirm them, or when
/// it was stopped. It waits for several seconds, with slow channels for half a minute.
bool InitKE2700(int index, const KE2700SetupInfo& settings, KE2700Start start, const std::stop_token& stop = {});

/// The answer to `DEV_CMD_GET_DEVICE_INFO`: checks the cards, sets the instrument up and makes a trial scan, which
/// tells what measures and how long that takes.
DeviceStatus KE2700GetDeviceInfo(const DriverCall& call, KE2700SetupInfo& settings);

/// The kinds of `DeviceChannelInfo`.
enum KE2700InputKind {
    ReadingInput = 0,
    CounterInput = 1,
    DigitalLineInput = 2,
};

inline constexpr char KE2700ScanFormat[] = "FORMAT:ELEMENTS READ,CHAN";
