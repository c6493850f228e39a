#include "drivers/kit/recorder/recorder_clock.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/calendar.h"
#include "common/time/waits.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/table/scan_record.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"

#include <QRegularExpression>

namespace {

constexpr double ClockTimeout = 10;
constexpr int YearsPerCentury = 100;

bool RunSetter(const DriverCall& call, const ClockSetter& setter, bool query, const std::stop_token& stop)
{
    const RaisedTimeout timeout(call.index, ClockTimeout);
    const bool wasSet = setter(call, query, stop);
    if (wasSet)
        AddDeviceMessage(MessageKind::TimeSet, {}, call.index);
    return wasSet;
}

void NoteTurn(const DriverCall& call)
{
    call.own.lastClockSetTime = GetLocalTimeSeconds();
    call.own.lastClockCheckTime = GetLocalTimeSeconds();
}

bool StartJobWhenDue(const DriverCall& call, const ClockSetter& setter, bool query)
{
    const bool due = Settings()->devices.autoSetTime &&
                     std::abs(GetLocalTimeSeconds() - call.device.lastClockSetTime) > SecondsPerHour;
    const auto job = [setter, query](const DriverCall& jobCall, const std::stop_token& stop) {
        return RunSetter(jobCall, setter, query, stop);
    };
    if (!due || call.device.requestBusy != 0 || call.device.measurementHold == OutputState::Writing ||
        !StartDeviceJob(call.index, job))
        return false;
    NoteTurn(call);
    return true;
}

} // namespace

void SetClockAtStart(const DriverCall& call, const ClockSetter& setter)
{
    if (!call.block.setClock)
        return;
    WaitForNextSecond();
    NoteTurn(call);
    RunSetter(call, setter, true, {});
}

DeviceStatus SetClockWhenDue(const DriverCall& call, const ClockSetter& setter)
{
    // One that is silent would hold up the others on its line, and miss its turn.
    call.block.parameter = call.device.lastStatus == DEV_STATUS_CONTINUE && StartJobWhenDue(call, setter, true);
    return DEV_STATUS_CONTINUE;
}

void FollowScanClock(const DriverCall& call, double tolerance, const ClockSetter& setter)
{
    const TimeValue now = GetLocalTimeSeconds();
    if (std::abs(GetScanTime(GetScanRecord(call.own, call.device.scanCount - 1)) - now) <= tolerance)
        call.own.lastClockCheckTime = now;
    else if (call.device.autoRun.openOnDemand == 0) // or it is closed right after the poll
        StartJobWhenDue(call, setter, false);
}

std::optional<TimeValue> ParseRecorderTime(QByteArrayView line)
{
    static const QRegularExpression sixNumbers(R"((\d{1,4})\D+(\d\d?)\D+(\d\d?)\D+(\d\d?)\D+(\d\d?)\D+(\d\d?))");
    const QRegularExpressionMatch match = sixNumbers.match(QString::fromLatin1(line));
    if (!match.hasMatch())
        return std::nullopt;
    TimeFields fields;
    int number = 0;
    for (int* field : {&fields.year, &fields.month, &fields.day, &fields.hour, &fields.minute, &fields.second})
        *field = match.captured(++number).toInt();
    fields.year = ExpandTwoDigitYear(fields.year);
    return MakeTimeValue(fields);
}

std::optional<bool> IsRecorderClockOff(int index, const QByteArray& query, double tolerance)
{
    const std::optional<TimeValue> time = ParseRecorderTime(AskRecorder(index, query).Data().value_or(QByteArray()));
    return time ? std::optional(std::abs(*time - GetLocalTimeSeconds()) >= tolerance) : std::nullopt;
}

QByteArray MakeClockCommand(char separator, double lead)
{
    const TimeFields time = SplitTimeValue(GetLocalTimeSeconds() + lead);
    return FormatBytes("SD%02d/%02d/%02d%c%02d:%02d:%02d", time.year % YearsPerCentury, time.month, time.day, separator,
                       time.hour, time.minute, time.second);
}

bool SendClock(const DriverCall& call, char separator)
{
    const RecorderReply reply = AskRecorder(call.index, MakeClockCommand(separator));
    WriteTrace(FromCodePage(reply.FirstLine()), call.device.name);
    AskRecorder(call.index, "UD0");
    return reply.IsAccepted();
}
