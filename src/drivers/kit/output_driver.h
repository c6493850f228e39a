#pragma once

#include "drivers/kit/output_jobs.h"

#include <map>

/// Adds to a driver's base that a changed output becomes a job (output_jobs.h).
template <class Base>
class OutputDriver : public Base {
public:
    using Base::Base;

protected:
    /// Works on the oldest job, without waiting. Measurement thread.
    virtual OutputProgress StepOutputs(const DriverCall& call, DeviceOutputInfo& job) = 0;
    /// Whether `StepOutputs` makes the device's runtime data when there are none. Outside a measurement they go with
    /// the last job, since the settings may be edited before the next one.
    virtual bool MakesRuntimeForOutputs() const { return false; }

    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override { return QueueDigitalOutputJob(call); }
    DriverAnswer WriteOutputValue(const DriverCall& call) override { return QueueAnalogOutputJob(call); }
    DriverAnswer WriteOutputs(const DriverCall& call) override
    {
        const DeviceStatus status =
            WriteOutputJobs(call, [&](DeviceOutputInfo& job) { return StepOutputs(call, job); });
        if (MakesRuntimeForOutputs() && status != DEV_STATUS_NOT_AVAILABLE && call.device.scanValues.empty())
            call.own.driverRuntime.reset();
        return status;
    }
};

/// The same with a `Writer` for each device, such as an `OutputCommandWriter`.
template <class Base, class Writer>
class OutputWriterDriver : public OutputDriver<Base> {
public:
    using OutputDriver<Base>::OutputDriver;

protected:
    OutputProgress StepOutputs(const DriverCall& call, DeviceOutputInfo& job) override
    {
        return m_writers[call.index].Step(call, job);
    }

private:
    std::map<int, Writer> m_writers; ///< By device. Measurement thread.
};
