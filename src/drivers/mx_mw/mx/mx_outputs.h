#pragma once

// The outputs of an MX100 that the program drives: relays, and channels of analog output modules.

#include "drivers/kit/output_jobs.h"
#include "drivers/mx_mw/mx/mx_settings.h"

void ListMXDigitalOutputs(const DriverCall& call, const MXDeviceConfig& settings);
void ListMXAnalogOutputs(const DriverCall& call, const MXDeviceConfig& settings);

/// Writes the output jobs of one device, each in a job of its own thread (device_jobs.h). Measurement thread.
class MXOutputWriter {
public:
    /// For `WriteOutputJobs`.
    OutputProgress Step(const DriverCall& call, DeviceOutputInfo& job);

private:
    bool m_isWriting = false;
    std::atomic<bool> m_isWritten = false;
};
