#pragma once

// The polls that only wait for an answer. Meanwhile the measurement need not ask their drivers, and can rest.
// Measurement thread.

#include <span>

/// For a driver whose poll goes on: calling it again is of no use until the device's port has input, or so many seconds
/// have passed. Where the port cannot tell, or has a part of the answer, the driver is called each millisecond.
void AwaitDeviceInput(int index, double seconds);

/// Seconds for which the device's driver need not be called; 0 when it waits for nothing.
double DeviceWaitLeft(int index);

/// Ends the waits that are over. Before each pass.
void EndDeviceWaits();
/// A new poll begins.
void EndDeviceWait(int index);

std::span<const int> WaitingDevices();
/// Where the answers that they wait for will come in.
std::span<const int> AwaitedInputs();
