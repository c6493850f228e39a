#include "drivers/mx_mw/mw/mw_link.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "engine/devices/last_device_error.h"
#include "platform/clock.h"

namespace {

constexpr double GreetingTimeout = 5;
constexpr double LoginTimeout = 15;
constexpr double ClockTolerance = 4;

/// "02:00": the zone's hours and minutes east of UTC.
QByteArray ZoneText()
{
    constexpr int MinutesPerHour = SecondsPerHour / SecondsPerMinute;
    const auto now = static_cast<std::int64_t>(GetTimeSecondsUtc());
    const int minutes = platform::Clock().ZoneOffsetSeconds(now) / SecondsPerMinute;
    return FormatBytes("%02d:%02d", minutes / MinutesPerHour, std::abs(minutes % MinutesPerHour));
}

} // namespace

QByteArray QueryMW(int index, const QByteArray& query)
{
    return AskRecorder(index, query).Data().value_or(QByteArray());
}

Flags<MWState> GetMWStatus(int index)
{
    constexpr int StateField = 4;
    // "000.000.000.000.006" or with commas
    return Flags<MWState>::FromRaw(LeadingInt(QueryMW(index, "IS 0").replace('.', ',').split(',').value(StateField)));
}

std::optional<bool> IsMWAcquiring(int index)
{
    const RecorderReply reply = AskRecorder(index, "DS?");
    WriteTrace(FromCodePage(reply.FirstLine()), "MW DS");
    return reply.IsList() || reply.IsRefused() ? std::optional(reply.Begins("DS0")) : std::nullopt;
}

DeviceStatus LogInToMW(const DriverCall& call, const MWDeviceConfig& settings)
{
    if (call.device.interfaceType != InterfaceType::ETHERNET)
        return DEV_STATUS_CONTINUE;
    const RecorderReply greeting = [&call] {
        const RaisedTimeout timeout(call.index, GreetingTimeout);
        return ReadRecorderReply(call.index);
    }();
    if (greeting.IsAccepted())
        return DEV_STATUS_CONTINUE;
    if (!greeting.Begins("E1 501"))
        return DEV_STATUS_ERROR;
    const QByteArray login = "CC 1," + CleanCommandText(settings.user, ",") + ',' + CleanCommandText(settings.password);
    const RaisedTimeout timeout(call.index, LoginTimeout);
    const RecorderReply reply = AskRecorder(call.index, login, TextSecrecy::Secret);
    if (reply.IsAccepted())
        return DEV_STATUS_CONTINUE;
    if (reply.kind == RecorderReply::Kind::None)
        return DEV_STATUS_ERROR;
    SetLastDeviceError(FromCodePage(reply.FirstLine()));
    return DEV_STATUS_REFUSED;
}

bool SetMWClock(const DriverCall& call, bool query, std::stop_token)
{
    if (query && IsRecorderClockOff(call.index, "SD?", ClockTolerance) != true)
        return false;
    const RecorderReply reply = AskRecorder(call.index, MakeClockCommand(',') + ',' + ZoneText());
    WriteTrace(FromCodePage(reply.FirstLine()), call.device.name);
    return reply.IsAccepted();
}
