#include "drivers/mx_mw/mw/mw_outputs.h"

#include "common/format.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/mx_mw/mw/mw_settings.h"
#include "drivers/mx_mw/setup/mx_setup_row.h"

QByteArray MWOutputWriter::TakeCommand(const DriverCall& call, DeviceOutputInfo& job)
{
    const MWDeviceConfig& settings = DriverWithSettings<MWDeviceConfig>::SettingsOf(call.own);
    if (job.kind == DeviceOutputInfo::Kind::Digital) {
        while (const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job)) {
            ++job.position;
            if (output->outputNumber < std::ssize(settings.digitalOutputs))
                return FormatBytes("VD %02d,%s", settings.digitalOutputs[output->outputNumber],
                                   output->on ? "ON" : "OFF");
        }
        return {};
    }
    while (const AnalogOutputItem* item = CurrentAnalogItem(job)) {
        const std::size_t number = item->outputNumber;
        if (number < settings.analogOutputs.size()) {
            ++job.position;
            const bool isKnown = number < settings.analogOutputDecimals.size();
            const int decimals = isKnown ? settings.analogOutputDecimals[number] : MWDeviceConfig::UsualOutputDecimals;
            return FormatBytes("SP %02d,%d", settings.analogOutputs[number], MXToLevel(item->value, decimals));
        }
        // Taken out, so that it does not count as sent.
        job.analog.erase(job.analog.begin() + job.position);
    }
    return {};
}
