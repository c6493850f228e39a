#pragma once

// Outputs change on any thread, but are written by the measurement thread between two polls. In between they wait as
// jobs in the device's queue. While it is suspended or away, newer states and values replace those that wait there. A
// device outside a measurement is opened for its jobs and closed after the last.

#include "drivers/kit/driver.h"

#include <functional>
#include <span>

inline constexpr int MaxOutputJobs = 11;

// `DEV_STATUS_ERROR` when the device cannot be opened.
/// The answer to `DEV_CMD_SET_DIGITAL_OUTPUTS`. Where the queue is full, the change joins one that waits there.
DeviceStatus QueueDigitalOutputJob(const DriverCall& call);
/// The answer to `DEV_CMD_WRITE_OUTPUT_VALUE`: takes the device's pending analog outputs. After an error, or
/// where the queue is full, they are still pending.
DeviceStatus QueueAnalogOutputJob(const DriverCall& call);

enum class OutputProgress {
    Running,
    Finished,
    Refused, ///< The device has answered, but not taken everything.
    Failed
};

/// The answer to `DEV_CMD_WRITE_OUTPUTS`: has `step` work on the oldest job, without waiting. A job that failed is
/// dropped and sets `outputFailed`, and its values are put back; those of one that finished count as sent.
DeviceStatus WriteOutputJobs(const DriverCall& call, const std::function<OutputProgress(DeviceOutputInfo&)>& step);

/// For a driver that takes items out of a job as they are written.
void NoteAnalogOutputsSent(std::span<const AnalogOutputItem> items);
/// For a write that failed: while the device is measured, what these outputs have by now is due again. But only once,
/// unless the device was silent before. Any thread.
void PutBackOutputs(int deviceIndex, std::span<const AnalogOutputItem> items, bool wasSilent = false);

struct DigitalSwitch {
    int outputNumber = 0;
    int outputKind = 0;
    bool on = false;
};

/// Moves an analog job's position to the next item with a valid value, if it is not on one, and returns that.
const AnalogOutputItem* CurrentAnalogItem(DeviceOutputInfo& job);
/// Moves a digital job's position to the next output that is to be switched, if it is not on one, and returns that.
std::optional<DigitalSwitch> CurrentDigitalSwitch(DeviceOutputInfo& job);
