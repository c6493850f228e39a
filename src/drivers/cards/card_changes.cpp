#include "drivers/cards/card_changes.h"

#include "common/connector.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/device_hooks.h"

#include <QScopeGuard>

void ChangeCardSettings(int deviceIndex, const std::function<void()>& change)
{
    if (!IsDeviceInUse(deviceIndex))
        return change();
    auto& measurement = Connected<DeviceMeasurementHooks>();
    measurement.SuspendOnline(deviceIndex);
    const auto resume = qScopeGuard([&] { measurement.ResumeDevice(deviceIndex); });
    // It may be setting the instrument up.
    FinishDeviceJob(deviceIndex);
    change();
}

DeviceStatus ConfigureCardChannels(const DriverCall& call, const CardFamily& family, std::span<Card> cards)
{
    ChangeCardSettings(call.index, [&] {
        for (const QString& line : call.block.text.split('\n', Qt::SkipEmptyParts)) {
            CardChannel wanted{.function = 0};
            ScanNumbers(line.toLatin1(), wanted.number, wanted.function, wanted.range, wanted.time);
            for (Card& card : cards) {
                const auto channel = std::ranges::find(card.channels, wanted.number, &CardChannel::number);
                if (channel == card.channels.end())
                    continue;
                channel->function = wanted.function;
                channel->range = wanted.range;
                channel->time = wanted.time;
                family.LimitIndexes(*channel);
            }
        }
        for (Card& card : cards)
            SkipSenseChannels(family, card);
    });
    SaveCfgFile();
    if ((call.block.parameter & 1) != 0)
        QueryDeviceInfo(call.index);
    return DEV_STATUS_CONTINUE;
}
