#pragma once

#include "drivers/kit/driver_call.h"

// What a driver tells the user when a device is to be measured. An unattended start has nobody to close a message, and
// its other projects would wait for that, so there the texts only go into the message log. GUI thread.

void ReportStartProblem(const QString& message);
/// For the answer to `DEV_CMD_GET_DEVICE_INFO`, which then has the text too.
void ReportStartProblem(const DriverCall& call, const QString& message);
/// False unless a user agrees.
bool ConfirmAtStart(const DriverCall& call, const QString& question);
