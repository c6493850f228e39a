#pragma once

// Keeping an instrument's clock in step: only with the program's option, and at most once an hour.

#include "common/time/time_value.h"
#include "drivers/kit/driver_call.h"

#include <functional>
#include <stop_token>

/// The dialogue that sets the clock of the selected device; with `query` it asks first and leaves a clock that is
/// right. It may wait, and has a time-out of ten seconds. True when the clock was set, which the kit then logs.
using ClockSetter = std::function<bool(const DriverCall& call, bool query, std::stop_token stop)>;

/// For `DEV_CMD_PREPARE_MEASUREMENT`, with the device selected: if the block asks for it, whatever the hour.
void SetClockAtStart(const DriverCall& call, const ClockSetter& setter);
/// The answer to `DEV_CMD_SET_CLOCK`. The setter runs as a job (device_jobs.h).
DeviceStatus SetClockWhenDue(const DriverCall& call, const ClockSetter& setter);
/// For `SteppedPoll::ScanDone`: starts that job, without a query, when the newest record's time is further than
/// `tolerance` seconds from the program's.
void FollowScanClock(const DriverCall& call, double tolerance, const ClockSetter& setter);

/// The first six numbers of a line, whatever stands between them, as year, month, day, hour, minute and second.
std::optional<TimeValue> ParseRecorderTime(QByteArrayView line);
/// Sends the query; whether its answer is off by `tolerance` seconds or more. Nothing without a readable answer.
std::optional<bool> IsRecorderClockOff(int index, const QByteArray& query, double tolerance);
/// What a recorder takes to set its clock, in seconds.
inline constexpr double RecorderClockLead = 1.99;
/// "SD24/12/31", the separator and "23:59:59", so many seconds ahead.
QByteArray MakeClockCommand(char separator, double lead = RecorderClockLead);
/// Sends it. False unless the recorder accepts.
bool SendClock(const DriverCall& call, char separator);
