#include "drivers/xl100/xl_channels.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/channel_list.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/recorder/recorder_scans.h"
#include "drivers/xl100/xl_driver.h"
#include "engine/devices/connection/communication_test.h"

namespace {

constexpr int MathCount = 32;

/// "IT0" is a logger with 8 analog channels, "IT1" one with 16.
int AnalogCountOf(const QByteArray& answer)
{
    constexpr int KeyLength = 2;
    constexpr std::array Counts{8, 16};
    int model = -1;
    NumberScanner(QByteArrayView(answer).sliced(std::min<qsizetype>(KeyLength, answer.size()))).Read(model);
    return model >= 0 && model < std::ssize(Counts) ? Counts[model] : 0;
}

/// A logger that has fewer channels than the user said answers only for those.
void LowerChannelCount(const DriverCall& call, int found)
{
    if (call.device.inUse || found == 0 || found >= call.device.channels)
        return;
    call.ChangeSettings().channels = found;
    call.own.channelNames = MakeXLChannelNames(found);
}

/// Tags of three characters; 'O' leads one of two.
QString TagOf(const QString& name)
{
    return name.startsWith('O') ? name.mid(1) : name;
}

} // namespace

QStringList MakeXLChannelNames(int analogCount)
{
    QStringList names;
    for (int channel = 1; channel <= analogCount; ++channel)
        names += Format("%02d", channel);
    names << "P01"
          << "D01"
          << "D02";
    for (int channel = 1; channel <= MathCount; ++channel)
        names += Format("A%02d", channel);
    return names;
}

QByteArray MakeXLRequest(const char* command, int analogCount)
{
    return FormatBytes("%s,01,%02d,PL01,PL01,DI01,DI02,CA01,CA32\r\n", command, analogCount);
}

std::optional<XLConfiguration> GetXLConfig(int index, bool quiet)
{
    if (!CheckDeviceCommunication(index, quiet ? TestReport::Never : TestReport::OnFailure))
        return std::nullopt;
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    constexpr int IdentificationField = 2;
    const QByteArray identity = AskRecorder(index, "ID?").Data().value_or(QByteArray());
    const QByteArray equipment = AskRecorder(index, "IT?").Data().value_or(QByteArray());
    XLConfiguration found{.isXL100 = !identity.startsWith('|'), .analogCount = AnalogCountOf(equipment)};
    if (found.isXL100)
        found.identification = FromCodePage(identity.split(',').value(IdentificationField)).trimmed();
    return found;
}

DeviceStatus ListXLChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table, QStringList& tags)
{
    const QStringList names = MakeXLChannelNames(call.device.channels);
    table.resize(names.size());
    const DeviceStatus status = ReadChannelTable(call, MakeXLRequest("FE 1", call.device.channels), table);
    if (status != DEV_STATUS_CONTINUE)
        return status;
    for (DeviceChannelInfo& channel : table) {
        const QString tag = TagOf(channel.name);
        channel.kind = tag.startsWith('A') ? RecorderValue32 : tag.startsWith('P') ? XLPulse : XLValue16;
        channel.name = names[tags.size()];
        tags += tag;
    }
    return DEV_STATUS_CONTINUE;
}

DeviceStatus XLGetDeviceInfo(const DriverCall& call)
{
    const std::optional<XLConfiguration> found = GetXLConfig(call.index, call.block.quiet);
    if (!found)
        return DEV_STATUS_ERROR;
    LowerChannelCount(call, found->analogCount);
    if (!found->identification.isEmpty() && found->identification != call.device.serial)
        call.ChangeSettings().serial = found->identification;

    const OpenedDevice opened(call.index, XLListTimeout);
    if (!opened)
        return opened.FailureStatus();
    std::vector<DeviceChannelInfo> table;
    QStringList tags;
    if (const DeviceStatus status = ListXLChannels(call, table, tags); status != DEV_STATUS_CONTINUE)
        return status;
    XLDriver::SettingsOf(call.own).channelTags = tags;
    call.own.channelInfo = std::move(table);
    return DEV_STATUS_CONTINUE;
}
