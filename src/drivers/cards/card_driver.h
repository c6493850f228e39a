#pragma once

#include "drivers/cards/card_family.h"
#include "drivers/kit/polled_driver.h"
#include "drivers/kit/setup_data.h"

/// What a driver's settings offer beyond `LocalSettings`: they know the type of the instrument, and its inputs.
template <class T>
concept CardInstrumentSettings = LocalSettings<T> && std::constructible_from<T, DeviceType> &&
    requires(const T settings)
{
    {
        settings.ChannelNames()
        } -> std::convertible_to<QStringList>;
};

/// Base of the drivers of instruments with plug-in cards. Their inputs are those of the cards.
template <CardInstrumentSettings Record>
class CardDriver : public PolledDriver<Record> {
public:
    using PolledDriver<Record>::PolledDriver;
    using PolledDriver<Record>::SettingsOf;

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override
    {
        return TakeOver(call, std::make_unique<Record>(call.device.type));
    }

    DriverAnswer ReadLocalConfig(const DriverCall& call) override
    {
        // A running measurement keeps the settings with which it was prepared.
        if (call.device.inUse)
            return DEV_STATUS_CONTINUE;
        auto settings = std::make_unique<Record>(call.device.type);
        LocalLinesReader reader(call.block.bytes);
        settings->Read(reader);
        return TakeOver(call, std::move(settings));
    }

    DriverAnswer GetChannelNames(const DriverCall& call) override
    {
        constexpr double ReopenGapSeconds = 0.2;
        // Not the driver's own defaults, which would replace the device's interface too.
        if (!call.device.driverSettings)
            TakeOver(call, std::make_unique<Record>(call.device.type));
        call.own.channelNames = SettingsOf(call.own).ChannelNames();
        call.own.reopenGap = ReopenGapSeconds;
        return DEV_STATUS_CONTINUE;
    }

    DriverAnswer TypeCommand(DeviceCommandBlock& block) override { return ShowSetupWithoutDevice(block); }

private:
    static DriverAnswer TakeOver(const DriverCall& call, std::unique_ptr<Record> settings)
    {
        call.ChangeSettings().channels = static_cast<int>(settings->ChannelNames().size());
        call.own.driverSettings = std::move(settings);
        return DEV_STATUS_CONTINUE;
    }
};
