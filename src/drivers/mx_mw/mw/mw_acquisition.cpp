#include "drivers/mx_mw/mw/mw_acquisition.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mw/mw_card.h"
#include "drivers/mx_mw/mw/mw_scan_groups.h"
#include "drivers/mx_mw/texts.h"
#include "engine/settings/messages/messages.h"

namespace {

constexpr double SettingsTimeout = 5;
constexpr double StartTimeout = 15;
constexpr double RecordingEndTimeout = 90;
constexpr int SettlePause = 500;
constexpr int StopChecks = 10;
constexpr int StopPause = 1000;

struct Setting {
    QByteArray line;
    QByteArray query;
    bool mayBeUnknown = false; ///< Without an answer it counts as right.
};

/// "500mS", "2S"
QByteArray RateWord(int rate)
{
    return ToCodePage(MXSampleRateName(rate).replace('s', 'S'));
}

QByteArray MathWord(const MWDeviceConfig& settings, std::size_t groups)
{
    return settings.mathChannels == 0 ? "OFF" : QByteArray::number(static_cast<int>(groups));
}

std::vector<Setting> MakeSettings(const MWDeviceConfig& settings)
{
    const std::vector<int> rates = MWGroupRates(settings);
    std::vector<Setting> lines{{"XV1," + RateWord(rates.front()), "XV 1?"},
                               {"XV2," + (rates.size() > 1 ? RateWord(rates.back()) : "OFF"), "XV 2?"}};
    for (int slot = 0; slot < MXSlotCount; ++slot) {
        if (MXIsInputModule(settings.modules[slot].kind))
            lines.push_back(
                {FormatBytes("XI %d,%d", slot, IsInFirstMWGroup(settings, slot) ? 1 : 2), FormatBytes("XI%d?", slot)});
    }
    lines.push_back({"VM" + MathWord(settings, rates.size()), "VM?", true});
    for (std::size_t group = 1; group <= rates.size(); ++group)
        lines.push_back({FormatBytes("MW%d,ON,DIRECT,ROTATE,1", group), FormatBytes("MW%d?", group)});
    lines.push_back({QByteArray("ML") + MWDeviceConfig::FileLengths[settings.fileLength], "ML?"});
    return lines;
}

bool IsInForce(int index, const Setting& setting)
{
    const QByteArray answer = QueryMW(index, setting.query);
    if (setting.mayBeUnknown && answer.isEmpty())
        return true;
    // "XI0,1,..." has more fields than the setting.
    if (setting.line.startsWith("XI"))
        return LeadingInt(answer.split(',').value(1)) == LeadingInt(setting.line.split(',').value(1)) &&
               answer.startsWith("XI");
    return answer.trimmed() == setting.line;
}

/// False only when the unit is silent.
bool SendSettings(const DriverCall& call, const std::vector<Setting>& settings)
{
    for (const Setting& setting : settings) {
        WriteTrace(FromCodePage(setting.line), call.device.name);
        const RecorderReply reply = AskRecorder(call.index, setting.line);
        if (reply.kind == RecorderReply::Kind::None)
            return false;
        if (reply.IsRefused())
            AddDeviceMessage(MessageKind::DeviceReportsError, FromCodePage(setting.line + ": " + reply.FirstLine()),
                             call.index);
    }
    return true;
}

RecorderReply TracedCommand(const DriverCall& call, const QByteArray& command)
{
    RecorderReply reply = AskRecorder(call.index, command);
    WriteTrace(FromCodePage(command + ": " + reply.FirstLine()), call.device.name);
    return reply;
}

bool StartAcquiring(const DriverCall& call)
{
    if (IsMWAcquiring(call.index) == true)
        return true;
    const RecorderReply reply = TracedCommand(call, "DS0");
    if (!reply.IsRefused())
        return reply.kind != RecorderReply::Kind::None;
    const QString answer = FromCodePage(reply.FirstLine());
    AddDeviceMessage(MessageKind::DeviceReportsError, answer, call.index);
    if (!call.block.quiet)
        ServiceMessageText(answer);
    return false;
}

void StartRecording(const DriverCall& call, MWDeviceConfig& settings, std::optional<Flags<MWState>> states)
{
    const bool wasRecording = GetMWStatus(call.index).Has(MWState::Recording);
    const bool hasCard = settings.cardBackup && CheckMWCard(call.index);
    if (settings.cardBackup && !hasCard)
        AddDeviceMessage(MessageKind::DeviceBackupInactive, LoadResourceText(text::NoCardAvailable), call.index);
    if (states ? states->Has(MWState::Recording) : hasCard) {
        if (!wasRecording)
            CleanupMWCard(call, settings);
        TracedCommand(call, "PS 0");
        WaitForMWRecording(call, settings);
    } else if (!settings.cardBackup) {
        TracedCommand(call, "PS 1");
    }
}

} // namespace

bool ApplyMWAcquisitionSettings(const DriverCall& call, MWDeviceConfig& settings)
{
    WriteTrace("MWID1", call.device.name);
    FlushDeviceInput(call.index);
    const RaisedTimeout timeout(call.index, SettingsTimeout);
    const std::vector<Setting> wanted = MakeSettings(settings);
    const bool inForce =
        std::ranges::all_of(wanted, [&call](const Setting& setting) { return IsInForce(call.index, setting); });
    // The unit's blocks are to be big-endian.
    if (AskRecorder(call.index, "BO 0").kind == RecorderReply::Kind::None)
        return false;
    if (!inForce) {
        StopDAQ(call);
        if (!SendSettings(call, wanted))
            return false;
    }
    if (!settings.noKeyLock)
        AskRecorder(call.index, "XK ON");
    const bool started = StartDAQ(call, settings);
    SleepMilliseconds(SettlePause);
    return started;
}

bool StartDAQ(const DriverCall& call, MWDeviceConfig& settings, std::optional<Flags<MWState>> states)
{
    const RaisedTimeout timeout(call.index, StartTimeout);
    if (!StartAcquiring(call))
        return false;
    if (states ? states->Has(MWState::Computing) : settings.mathFound > 0)
        TracedCommand(call, "EX 0");
    StartRecording(call, settings, states);
    AskRecorder(call.index, "CE 0");
    return true;
}

Flags<MWState> StopDAQ(const DriverCall& call)
{
    WriteTrace("StopDAQ", call.device.name);
    const Flags<MWState> before = GetMWStatus(call.index);
    if (before.Has(MWState::Recording)) {
        const RaisedTimeout timeout(call.index, RecordingEndTimeout);
        TracedCommand(call, "PS 1");
    }
    const RaisedTimeout timeout(call.index, SettingsTimeout);
    if (before.Has(MWState::Computing))
        TracedCommand(call, "EX1");
    for (int check = 0; check < StopChecks; ++check) {
        if (!GetMWStatus(call.index).HasAny({MWState::Recording, MWState::Computing}))
            break;
        SleepMilliseconds(StopPause);
    }
    TracedCommand(call, "DS1");
    SleepMilliseconds(SettlePause);
    TracedCommand(call, "CE 0");
    return before;
}
