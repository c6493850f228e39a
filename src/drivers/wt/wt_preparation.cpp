#include "drivers/wt/wt_preparation.h"

#include "common/format.h"
#include "common/time/waits.h"
#include "drivers/wt/wt_driver.h"
#include "drivers/wt/wt_exchange.h"
#include "drivers/wt/wt_items.h"
#include "drivers/wt/wt_models.h"
#include "engine/devices/table/device_types.h"

namespace {

using enum DeviceType;

constexpr int SettlePause = 1000;

void PrepareHarmonics(const DriverCall& call, const WTSettings& settings)
{
    const DeviceType type = call.device.type;
    if (type == WT1600)
        return;
    if (settings.harmonics) {
        if (type != WT3000) {
            const bool hasTwoAnalysers = IsAnyTypeOf(type, {WT1800, WT5000});
            WTSendCommand(call.index,
                          FormatBytes(hasTwoAnalysers ? ":HARMONICS1:ORDER 1,%d" : ":HARMONICS:ORDER 1,%d",
                                      settings.harmonicOrder) +
                              "\r\n",
                          WTAcknowledge::Expected);
        }
        WTAsk(call.index, ":HARMONICS:ORDER?\r\n");
        WTSendCommand(call.index, FormatBytes(":NUMERIC:LIST:ORDER %d\r\n", settings.harmonicOrder),
                      WTAcknowledge::Expected);
    }
    // Their replies tell nothing new, but come only when all of the above is done.
    WTAsk(call.index, "*IDN?\r\n");
    WTAsk(call.index, ":NUM:NUM?\r\n");
    if (IsWT330Family(type))
        SleepMilliseconds(SettlePause);
}

} // namespace

/// "COMMUNICATE" belongs to no bus, which has lines of its own for this.
void LockWTPanel(const DriverCall& call, bool lock)
{
    if (call.device.type == DPM2531 || call.device.interfaceType == InterfaceType::GPIB)
        return;
    const QByteArrayList commands = lock ? QByteArrayList{"COMMUNICATE:LOCKOUT ON\r\n", "COMMUNICATE:REMOTE ON\r\n"}
                                         : QByteArrayList{"COMMUNICATE:REMOTE OFF\r\n", "COMMUNICATE:LOCKOUT OFF\r\n"};
    for (const QByteArray& command : commands)
        WTSendCommand(call.index, command, WTAcknowledge::Expected);
}

void PrepareWTMeasurement(const DriverCall& call)
{
    const bool isNewer = IsNewerWT(call.device.type);
    if (!isNewer || WTDriver::SettingsOf(call.own).remoteLockout)
        LockWTPanel(call, true);
    if (isNewer)
        PrepareHarmonics(call, WTDriver::SettingsOf(call.own));
}

bool RestoreWTMeasurement(const DriverCall& call)
{
    const bool isNewer = IsNewerWT(call.device.type);
    if (isNewer && !WTAsk(call.index, "*IDN?\r\n"))
        return false;
    if (call.device.type == WT1600)
        PrepareWTHarmonics(call, WTDriver::SettingsOf(call.own));
    if (isNewer)
        LimitWTItems(call);
    PrepareWTMeasurement(call);
    return CompareWTChannels(call);
}
