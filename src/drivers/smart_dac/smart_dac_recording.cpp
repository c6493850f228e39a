#include "drivers/smart_dac/smart_dac_recording.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/calendar.h"
#include "common/time/waits.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/smart_dac/smart_dac_configuration.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr double RecordingTimeout = 5;
constexpr int MostStateQueries = 61;
constexpr int StartPauseMilliseconds = 100;
constexpr int StopPauseMilliseconds = 500;
constexpr double LeastClockDifference = 2;

enum class Recording : int {
    On = 0,
    Off = 1
};

std::optional<Recording> ReadRecording(int index)
{
    const QByteArrayList fields = AskSmartDac(index, "ORec?").split(',');
    if (fields[0] != "ORec" || fields.size() < 2)
        return std::nullopt;
    return fields[1].trimmed() == "0" ? Recording::On : Recording::Off;
}

/// A recorder that is in the wanted state already may refuse the command.
bool SwitchRecording(int index, Recording wanted, int pauseMilliseconds)
{
    const bool accepted = AskRecorder(index, wanted == Recording::On ? "ORec,0" : "ORec,1").IsAccepted();
    for (int query = 0; query < MostStateQueries; ++query) {
        const std::optional<Recording> state = ReadRecording(index);
        if (!state || state == wanted || !accepted)
            return state == wanted;
        SleepMilliseconds(pauseMilliseconds);
    }
    return false;
}

} // namespace

bool StartSmartDacBackup(int index)
{
    const RaisedTimeout timeout(index, RecordingTimeout);
    WriteTrace("SmartDac StartBackup", GetDevice(index).name);
    // A recorder without math channels refuses the first.
    AskRecorder(index, "OMath,0");
    const bool started = SwitchRecording(index, Recording::On, StartPauseMilliseconds);
    // A clock that is set now would split the recording.
    GetDevice(index).lastClockSetTime = GetLocalTimeSeconds();
    WriteTrace("SmartDac DAQStarted", GetDevice(index).name);
    return started;
}

bool StopSmartDacBackup(int index)
{
    const RaisedTimeout timeout(index, RecordingTimeout);
    WriteTrace("SmartDac StopBackup", GetDevice(index).name);
    const bool stopped =
        ReadRecording(index) == Recording::Off || SwitchRecording(index, Recording::Off, StopPauseMilliseconds);
    AskRecorder(index, "OMath,1");
    WriteTrace("SmartDac DAQStopped", GetDevice(index).name);
    return stopped;
}

bool PrepareSmartDacForScans(const DriverCall& call, SmartDacBackupMode mode)
{
    const std::optional<double> interval = ReadSmartDacScanInterval(call.index);
    if (interval)
        call.own.deviceScanInterval = *interval;
    if (mode != SmartDacBackupMode::NoChanges)
        StartSmartDacBackup(call.index);
    return interval.has_value();
}

bool SetSmartDacClock(const DriverCall& call, bool query, std::stop_token)
{
    const double tolerance = std::max(LeastClockDifference, 2 * call.device.deviceScanInterval);
    if (query && IsRecorderClockOff(call.index, "OSetTime?", tolerance) != true)
        return false;
    const TimeFields now = SplitTimeValue(GetLocalTimeSeconds());
    return AskRecorder(call.index, FormatBytes("OSetTime,%02d/%02d/%02d %02d:%02d:%02d", now.year, now.month, now.day,
                                               now.hour, now.minute, now.second))
        .IsAccepted();
}
