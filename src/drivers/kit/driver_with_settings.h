#pragma once

#include "drivers/kit/driver.h"
#include "drivers/kit/local_lines.h"
#include "engine/devices/config/local_config.h"

#include <concepts>

/// A driver's own settings of one device: a copyable record, with its defaults, that reads and writes its lines.
template <class T>
concept LocalSettings = std::derived_from<T, DriverData> && std::copyable<T> &&
    requires(T settings, const T stored, LocalLinesReader& reader, LocalLinesWriter& writer)
{
    settings.Read(reader);
    stored.Write(writer);
};

/// Serves the commands that create, store, copy and free a driver's settings.
template <LocalSettings Record>
class DriverWithSettings : public Driver {
public:
    using Driver::Driver;

    /// The defaults when the device has no settings yet, as after a block without "#LOCAL:" section.
    static Record& SettingsOf(const DriverState& own)
    {
        if (!dynamic_cast<Record*>(own.driverSettings.get()))
            own.driverSettings = std::make_unique<Record>();
        return static_cast<Record&>(*own.driverSettings);
    }

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override
    {
        call.own.driverSettings = std::make_unique<Record>();
        return DEV_STATUS_CONTINUE;
    }

    DriverAnswer FreeDeviceData(const DriverCall& call) override
    {
        call.own.driverSettings.reset();
        return DEV_STATUS_CONTINUE;
    }

    /// A running measurement keeps the settings with which it was prepared, but for those that the record takes over
    /// in a `TakeWhileMeasured` of its own.
    DriverAnswer ReadLocalConfig(const DriverCall& call) override
    {
        auto settings = std::make_unique<Record>();
        LocalLinesReader reader(call.block.bytes);
        settings->Read(reader);
        if (!call.device.inUse)
            call.own.driverSettings = std::move(settings);
        else if constexpr (requires(Record own, const Record stored) { own.TakeWhileMeasured(stored); })
            SettingsOf(call.own).TakeWhileMeasured(*settings);
        return DEV_STATUS_CONTINUE;
    }

    /// Unhandled without settings, so that a section which could not be read is written back as it was.
    DriverAnswer WriteLocalConfig(const DriverCall& call) override
    {
        const auto* settings = dynamic_cast<const Record*>(call.device.driverSettings.get());
        if (!settings)
            return NotHandled;
        LocalLinesWriter writer;
        writer.TextLine(LocalConfigKey);
        settings->Write(writer);
        call.block.bytes = writer.Bytes();
        return DEV_STATUS_CONTINUE;
    }

    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override
    {
        target.driverSettings = std::make_unique<Record>(SettingsOf(call.own));
        target.channels = call.device.channels;
        return DEV_STATUS_CONTINUE;
    }
};
