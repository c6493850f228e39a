#pragma once

// Bringing devices into the measurement, borrowing them from it and releasing them. Any thread but the measurement
// thread, unless said otherwise.

#include "engine/devices/table/device_table.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/settings/messages/messages.h"

#include <QString>

class CProject;
class MessageWindow;
enum class OpenState : std::int32_t;

/// Takes the device and all that share its interface away from the measurement, and waits for their running calls.
/// Calls nest. Returns the device's open state; `Closed` when the service that measures does not answer.
OpenState SuspendOnline(int index);
/// False when the request only went to the service.
bool ResumeDevice(int index);

/// Whether any running project scans the device, apart from `except`.
bool IsScannedByRunningProject(int index, const CProject* except = nullptr);

/// Whether the two take turns: on one serial line or GPIB, or behind one network connection.
bool ShareInterface(int index, int other);

/// Prepares the devices that run without a project.
void InitAutoRunDevices(int index = AllDevices);
/// Gives back to local operation the devices that run without a project, or one device unless a project scans it.
void ReleaseDevices(int index = AllDevices);

/// Asks the driver for the device's information text and channel table. A failure is shown unless `silent`, or logged
/// while projects are being resumed.
DeviceInfoResult ReadDeviceInfo(int index, bool silent, MessageWindow* progress = nullptr);

/// Has the measurement write the device's outputs again, as after an outage. Any thread.
void RestoreDeviceOutputs(int index);

/// Gives every device the shortest scan interval of the running projects, and of `starting`, that scan it.
void ComputeDeviceSampleRate(const CProject* starting = nullptr);

/// Counts a failed call, and logs it once enough have failed in a row. Any thread.
void ReportDeviceError(int index, const QString& text = {}, MessageKind kind = MessageKind::DeviceNotReady);
/// Logs that a device which was reported answers again. Any thread.
void ReportDeviceOk(int index, const QString& text = {});
