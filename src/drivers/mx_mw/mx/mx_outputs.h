#pragma once

#include "drivers/kit/output_jobs.h"

/// Writes the output jobs of one device, each in a job of its own thread (device_jobs.h). Measurement thread.
class MXOutputWriter {
public:
    /// For `WriteOutputJobs`.
    OutputProgress Step(const DriverCall& call, DeviceOutputInfo& job);

private:
    std::atomic<bool> m_isWritten = false;
};
