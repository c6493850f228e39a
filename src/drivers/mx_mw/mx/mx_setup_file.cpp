#include "drivers/mx_mw/mx/mx_setup_file.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/strings/number_lists.h"
#include "drivers/kit/local_lines.h"
#include "engine/devices/commands/device_command.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/startup/startup_settings.h"

#include <QScopeGuard>

namespace {

/// Of the alarm levels that the unit has.
constexpr int AlarmLevels = 2;
constexpr int LinesPerChannel = 6;

void WriteChannel(const MXSetupChannelInfo& channel, LocalLinesWriter& writer)
{
    const auto& [first, second, third, fourth] = channel.alarms;
    writer.Line("%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0,0", channel.channel, channel.active, channel.attribute,
                channel.kind, channel.scaleDecimals, channel.range, channel.isScaled, channel.burnout, channel.filter,
                channel.reference, channel.powerOnChoice, channel.errorChoice, channel.preset);
    writer.Line("%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0,0", channel.externalJunction, channel.junctionVoltage,
                channel.spanHigh, channel.spanLow, channel.scaleHigh, channel.scaleLow, channel.deEnergize,
                channel.hold);
    writer.Line("%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0", first.type, first.value, first.release, second.type, second.value,
                second.release, std::ssize(first.relays), std::ssize(second.relays));
    for (const MXSetupAlarm* alarm : {&first, &second}) {
        if (!alarm->relays.empty())
            writer.TextLine(JoinUIntList(alarm->relays));
    }
    for (const QString& text : {channel.unit, channel.comment, channel.tag})
        writer.TextLine(text);
}

MXSetupChannelInfo ReadChannel(LocalLinesReader& reader)
{
    MXSetupChannelInfo channel;
    int active = 0;
    int kind = 0;
    int isScaled = 0;
    reader.TakeNumbers(channel.channel, active, channel.attribute, kind, channel.scaleDecimals, channel.range, isScaled,
                       channel.burnout, channel.filter, channel.reference, channel.powerOnChoice, channel.errorChoice,
                       channel.preset);
    channel.reference = std::clamp(channel.reference, 0, MXLastChannel);
    channel.active = active != 0;
    channel.kind = static_cast<MXChannelKind>(kind);
    channel.isScaled = isScaled != 0;
    int externalJunction = 0;
    int deEnergize = 0;
    int hold = 0;
    reader.TakeNumbers(externalJunction, channel.junctionVoltage, channel.spanHigh, channel.spanLow, channel.scaleHigh,
                       channel.scaleLow, deEnergize, hold);
    channel.externalJunction = externalJunction != 0;
    channel.deEnergize = deEnergize != 0;
    channel.hold = hold != 0;
    MXSetupAlarm& first = channel.alarms[0];
    MXSetupAlarm& second = channel.alarms[1];
    std::array<int, AlarmLevels> relayCounts{};
    reader.TakeNumbers(first.type, first.value, first.release, second.type, second.value, second.release,
                       relayCounts[0], relayCounts[1]);
    for (int level = 0; level < AlarmLevels; ++level) {
        if (relayCounts[level] != 0)
            channel.alarms[level].relays = ParseUIntList(reader.TakeText(), 0, MXLastChannel, 1);
    }
    channel.unit = reader.TakeText();
    channel.comment = reader.TakeText();
    channel.tag = reader.TakeText();
    return channel;
}

MXSetupData ParseSetup(QByteArrayView text)
{
    MXSetupData setup;
    setup.deviceType = DeviceType::MX100;
    LocalLinesReader reader(text);
    int channels = 0;
    int hasSerialNumber = 0;
    reader.TakeNumbers(channels, setup.temperatureUnit, hasSerialNumber);
    if (hasSerialNumber != 0)
        setup.serialNumber = reader.TakeText();
    for (MXSetupModule& module : setup.modules) {
        const QByteArray line = reader.TakeLine();
        const qsizetype comma = line.indexOf(',');
        module = {line.left(comma).toUInt(nullptr, 16), LeadingInt(QByteArrayView(line).sliced(comma + 1))};
    }
    for (int count = reader.LimitCount(channels, LinesPerChannel); count > 0; --count) {
        const MXSetupChannelInfo channel = ReadChannel(reader);
        if (MXIsChannelNumber(channel.channel))
            setup.channels.push_back(channel);
    }
    return setup;
}

} // namespace

bool ReadMXSetupFile(const QString& path, DeviceType type, MXSetupData& setup)
{
    if (!IsMasterControlOn() && !VerifyFileCrc(path, CrcCheck::Strict))
        return false;
    File file = OpenFileShared(path, OpenMode::Read);
    if (!file || ReadDeviceSetupHeader(file, type) != DEV_STATUS_CONTINUE)
        return false;
    file.Close();
    QByteArray content = ReadFileToBuffer(path);
    StripCrcTrailerFromBuffer(content);
    setup = ParseSetup(FindDeviceSetupData(content).value_or(content));
    return true;
}

bool WriteMXSetupFile(const QString& path, const MXSetupData& setup)
{
    LocalLinesWriter writer;
    writer.Line("%d,%d,1,0,0,0,0", std::ssize(setup.channels), setup.temperatureUnit);
    writer.TextLine(setup.serialNumber);
    for (const MXSetupModule& module : setup.modules)
        writer.Line("%x,%d,0,0,0,0", module.code, module.channelCount);
    for (const MXSetupChannelInfo& channel : setup.channels)
        WriteChannel(channel, writer);
    // With the header in front, as a whole and under its checksum.
    const QString draft = MakeTempFileName();
    const auto removeDraft = qScopeGuard([&draft] { RemoveFile(draft); });
    const std::optional<QByteArray> content =
        WriteDeviceSetupFile(draft, DeviceType::MX100, writer.Bytes()) ? ReadWholeFile(draft) : std::nullopt;
    return content && WriteFileWithCrc(path, *content, true);
}
