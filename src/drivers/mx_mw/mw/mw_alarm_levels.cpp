#include "drivers/mx_mw/mw/mw_alarm_levels.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mw/mw_card.h"
#include "drivers/mx_mw/mw/mw_link.h"
#include "drivers/mx_mw/mw/mw_unit.h"

namespace {

constexpr double RecordingTimeout = 90;
constexpr int ErrorTextColumn = 7;

} // namespace

bool MWAlarmLevels::Begin(const DriverCall& call)
{
    const RaisedTimeout timeout(call.index, RecordingTimeout);
    return !m_settings.cardBackup || AskRecorder(call.index, "PS 1").kind != RecorderReply::Kind::None;
}

void MWAlarmLevels::End(const DriverCall& call)
{
    if (!m_settings.cardBackup)
        return;
    const RaisedTimeout timeout(call.index, RecordingTimeout);
    CleanupMWCard(call, m_settings);
    AskRecorder(call.index, "PS 0");
    WaitForMWRecording(call, m_settings);
}

std::optional<int> MWAlarmLevels::ReadLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    const QString name = call.device.channelNames.value(level.deviceInput);
    const auto ask = [&](const QByteArray& query) -> std::optional<QByteArray> {
        const RecorderReply reply = AskRecorder(call.index, query);
        if (!reply.IsList())
            NoteFailure(level, reply);
        return reply.Data();
    };
    const std::optional<QByteArray> channel = ask(FormatBytes("FE 1,%s,%s", name, name));
    const std::optional<int> decimals = channel ? MWChannelDecimals(*channel) : std::nullopt;
    const std::optional<QByteArray> held = decimals ? ask(FormatBytes("SA %s,%d?", name, level.level + 1)) : channel;
    if (!decimals || !held)
        return std::nullopt;
    // "SA001,1,H,1500,OFF"
    const QByteArrayList fields = held->toUpper().split(',');
    const QByteArray type = fields.value(2).trimmed();
    level.deviceOn = !type.isEmpty() && type != "OFF";
    level.deviceTypeText = level.deviceOn ? FromCodePage(type) : QString();
    level.deviceLimit = level.deviceOn ? static_cast<float>(LeadingInt(fields.value(3)) / PowerOfTenInt(*decimals)) : 0;
    return decimals;
}

QString MWAlarmLevels::TypeText(const DeviceUpdateInfo& level)
{
    static constexpr std::array Words{"H", "L", "DH", "DL", "RH", "RL", "TH", "TL"};
    return Words.at(level.alarmType);
}

RecorderReply MWAlarmLevels::SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit)
{
    const QString name = call.device.channelNames.value(level.deviceInput);
    if (!level.on)
        return AskRecorder(call.index, FormatBytes("SA %s,%02d,OFF", name, level.level + 1));
    return AskRecorder(call.index, FormatBytes(name.startsWith('A') ? "SA %s,%d,%s,%d," : "SA0%s,%d,%s,%d,", name,
                                               level.level + 1, level.typeText, rawLimit));
}

QString MWAlarmLevels::RefusalText(const RecorderReply& reply)
{
    return FromCodePage(reply.FirstLine().mid(ErrorTextColumn));
}
