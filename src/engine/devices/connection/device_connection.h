#pragma once

// Opening, selecting, closing and reconnecting a device. Any thread: devices on one port take turns by selecting it,
// and an ordinary open asks the measurement to step aside until the close.

#include "engine/devices/ports/port.h"

#include <QByteArray>

enum class ConnectResult;

enum class OpenResult : std::uint8_t {
    Failed = 0,
    Ok = 1,
    Busy = 3,        ///< Another device has the port selected.
    NotPossible = 7, ///< Closed, blocked, without a link, or the station did not answer its address.
    LoginRefused = 10,
    Connecting = 11,
    TooEarly = 12, ///< The pause before a reconnect is not over.
    RepeatLogin = 14,
};

OpenResult ToOpenResult(ConnectResult result);

struct OpenOptions {
    OpenFlags flags = {};
    bool select = false;
    bool waitForDevice = false;   ///< Lets a keep-alive exchange end first, for five seconds at most.
    bool connectBorrowed = false; ///< May connect a link that belongs to another device.
};

/// For dialogs, tests and transfers: borrows the device from a running measurement and selects it.
inline constexpr OpenOptions OpenForDialogue{.select = true};
/// For the measurement itself.
inline constexpr OpenOptions OpenForMeasurement{.flags = OpenFlag::NonBlocking};
/// The same, but a network connect that is not through at once gives `Connecting`; call again.
inline constexpr OpenOptions OpenWithoutWaiting{.flags = {OpenFlag::NonBlocking, OpenFlag::NoWait}};

/// Asks the driver, and otherwise opens the port of the device's interface.
OpenResult OpenDevice(int index, const OpenOptions& options = OpenForDialogue);
/// Tries again while the port is busy, for a minute at most: a download may hold it for hours.
OpenResult OpenDeviceWait(int index, const OpenOptions& options = OpenForDialogue);

struct CloseOptions {
    bool force = false;   ///< Also when it counts as closed, or is only borrowed from the measurement.
    bool handOver = true; ///< A network link goes to another device that shares it.
    bool block = false;   ///< Leaves it `OpenState::Blocked`.
    bool resume = true;   ///< Gives it back to the measurement.
};

void CloseDevice(int index, const CloseOptions& options = {});

/// Makes a device usable for outputs outside a measurement, until `ReleaseDevice`.
bool AcquireDevice(int index);
void ReleaseDevice(int index);

/// Reserves the port and addresses the station. `Ok`, `Busy` or `NotPossible`.
OpenResult SelectDevice(int index, double waitSeconds = 0);
/// `NotPossible` when the station's echo was wrong; the port is free in any case.
OpenResult DeselectDevice(int index);
bool IsDevicePortBusy(int index);
/// Whether another device on its port is being polled.
bool IsDevicePortPolled(int index);
/// The text that opens or closes the device's station; empty for a type that has none.
QByteArray MakeSelectString(int index, bool close);

/// One step towards a working connection: closes a broken one, and opens it again once its pause is over. On the
/// network there is none with `atOnce`, for a connection that the device has ended in good order.
OpenResult ReconnectDevice(int index, bool select = false, bool atOnce = false);
/// Tries the blocked devices every 30 seconds. Measurement thread, in every pass.
void ReconnectBlockedDevices();
