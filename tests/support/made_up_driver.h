#pragma once

#include "drivers/kit/driver.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/table/device_types.h"

#include <functional>
#include <map>

/// A driver on the kit whose answers a test of the kit writes in place.
class MadeUpDriver : public Driver {
public:
    static constexpr DeviceType Type = DeviceType::OPTILOG;

    MadeUpDriver() : Driver("Made up", {Type}) {}

    static MadeUpDriver& Register()
    {
        const auto driver = std::make_shared<MadeUpDriver>();
        RegisterDriver(driver);
        InitAllDrivers();
        return *driver;
    }

    using Driver::EnableGapDownloads;
    using Driver::Gaps;

    std::map<DeviceCommand, std::function<DriverAnswer(const DriverCall&)>> on;

private:
    DriverAnswer OtherCommand(const DriverCall& call) override
    {
        return on.contains(call.block.code) ? on.at(call.block.code)(call) : NotHandled;
    }
    DriverAnswer Login(const DriverCall& call) override { return OtherCommand(call); }
    DriverAnswer TestDevice(const DriverCall& call) override { return OtherCommand(call); }
    DriverAnswer PrepareMeasurement(const DriverCall& call) override { return OtherCommand(call); }
    DriverAnswer GetData(const DriverCall& call) override { return OtherCommand(call); }
    DriverAnswer EndMeasurement(const DriverCall& call) override { return OtherCommand(call); }
    DriverAnswer WriteOutputValue(const DriverCall& call) override { return OtherCommand(call); }
    DriverAnswer WriteOutputs(const DriverCall& call) override { return OtherCommand(call); }
};
