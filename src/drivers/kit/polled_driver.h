#pragma once

#include "drivers/kit/device_channels.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/stepped_poll.h"

/// Base of the driver of an instrument that a `SteppedPoll` reads.
template <LocalSettings Record>
class PolledDriver : public DriverWithSettings<Record> {
public:
    using DriverWithSettings<Record>::DriverWithSettings;

protected:
    /// When a measurement begins: sets the open device up, and returns its poll. Null when it cannot be measured.
    virtual std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) = 0;
    virtual ScanRoom RoomForScans(const DriverCall&) const { return {}; }

    DriverAnswer PrepareMeasurement(const DriverCall& call) override
    {
        if (call.device.openState != OpenState::Closed && call.device.driverRuntime)
            return DEV_STATUS_CONTINUE;
        if (OpenWithScanRecords(call, RoomForScans(call)) != DEV_STATUS_CONTINUE)
            return DEV_STATUS_ERROR;
        call.own.driverRuntime = StartPoll(call);
        if (call.device.driverRuntime)
            return DEV_STATUS_CONTINUE;
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }

    DriverAnswer GetData(const DriverCall& call) override
    {
        auto* const poll = dynamic_cast<SteppedPoll*>(call.device.driverRuntime.get());
        return poll ? poll->Step(call) : DEV_STATUS_ERROR;
    }

    DriverAnswer EndMeasurement(const DriverCall& call) override { return CloseAndFreeScanRecords(call); }
};
