#pragma once

// A dialogue that has to wait for the instrument (setting it up again, setting its clock, fetching a gap, cleaning its
// card) has no place on the measurement thread. As a job it runs on a thread of its own, where it may use every
// blocking function, while the kit's polls, keep-alives and output jobs keep off the device. A device has one job at a
// time.

#include "drivers/kit/driver_call.h"

#include <functional>
#include <mutex>
#include <stop_token>

/// The device is selected and logged in. A long job looks at `stop`, which the end of the measurement sets. It leaves
/// the poll's fields and the scan records alone.
using DeviceJob = std::function<bool(const DriverCall& call, std::stop_token stop)>;

/// For an open device that the caller is not talking to, or is done with. False while another job runs. A job that
/// `canWait` lets the polls of other devices on its port end first, and is dropped once that gives false.
bool StartDeviceJob(int index, DeviceJob job, std::function<bool()> canWait = {});
bool IsDeviceJobRunning(int index);
/// The result of the last job; false also when the device could not be selected or refused the login.
bool HasDeviceJobSucceeded(int index);
/// Asks a running job to stop and waits for it. `Driver` does so before it prepares, ends or frees a device.
void FinishDeviceJob(int index);

// For the kit.
/// Held by a job and by an `OpenedDevice`, so that two threads never talk to one device.
std::recursive_timed_mutex& DialogueMutex(int index);
/// A login waits, so that of a connection which the measurement thread has restored is left to the next job.
void SetLoginDue(int index, bool due);
bool IsLoginDue(int index);
