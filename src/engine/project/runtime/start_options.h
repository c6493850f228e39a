#pragma once

#include "common/flags.h"

#include <cstdint>

/// How a measurement is started. Remote clients and queued commands carry the word.
enum class StartOption : std::uint32_t {
    Silent = 0x1,                 ///< no message boxes and no questions
    SuspendOnlyWithConsent = 0x2, ///< set while an unattended start has retries left
    MarkSuspended = 0x4,          ///< devices that get suspended are marked as suspended by the program
    LogSuspended = 0x10,          ///< suspended devices go to the message log instead of a dialog
    KeepAutoFile = 0x20,          ///< go on in the current automatic file
    RemoteRequest = 0x40,         ///< devices in trouble are listed for the remote caller
    NeverSuspend = 0x80,          ///< devices that do not answer are polled all the same
    WaitForStart = 0x100,         ///< join the running projects, but take no scan yet
};
using StartOptions = Flags<StartOption>;

/// For the start that a machine asks for: nobody need be there to answer a question.
inline constexpr StartOptions StartByMachine{StartOption::Silent, StartOption::NeverSuspend};

/// How a start ended. Remote clients and automation get the number.
enum class StartResult : std::int32_t {
    AlreadyRunning = 2,
    Started = 1, ///< of a step on the way: go on
    Refused = 0,
    Failed = -1,
    Cancelled = -2,
    SuspendedDevices = -100,
    SilentDevicesSuspendable = -103, ///< devices do not answer; the remote caller may have them suspended
    SilentDevices = -104,
};
