#pragma once

// The MW100's text commands that several tasks share. All but `MWState` talk to the open device and wait for it.

#include "common/flags.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/mx_mw/mw/mw_settings.h"

#include <stop_token>

/// What the unit does by itself.
enum class MWState : unsigned {
    Recording = 0x2, ///< On its memory card.
    Computing = 0x4,
};

/// The data line of the answer; empty after a refusal or silence.
QByteArray QueryMW(int index, const QByteArray& query);
Flags<MWState> GetMWStatus(int index);
/// Whether it measures; nothing when it does not answer.
std::optional<bool> IsMWAcquiring(int index);

/// The answer to `DEV_CMD_LOGIN`.
DeviceStatus LogInToMW(const DriverCall& call, const MWDeviceConfig& settings);
/// A `ClockSetter` of recorder_clock.h.
bool SetMWClock(const DriverCall& call, bool query, std::stop_token stop);
