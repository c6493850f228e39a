#include "drivers/hp34970/hp34970_setup.h"

#include "common/time/clock.h"
#include "drivers/cards/card_setup.h"
#include "drivers/cards/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "engine/devices/connection/device_io.h"

namespace {

constexpr int LongestReply = 30000;
constexpr double FirstStatusTimeout = 1;
constexpr double SetupTimeout = 5;
constexpr double ResetPause = 0.5;
constexpr double LocalPause = 0.1;

struct Reading {
    int number = 0;
    QString unit;
};

/// "+2.61E+01 C,101,..."
std::vector<Reading> ParseTrialScan(const QByteArray& reply)
{
    std::vector<Reading> readings;
    const QByteArrayList items = reply.split(',');
    for (qsizetype item = 0; item + 1 < items.size(); item += 2) {
        const QByteArray value = items[item].trimmed();
        const qsizetype blank = value.indexOf(' ');
        readings.push_back({LeadingInt(items[item + 1]),
                            blank < 0 ? QString() : FromCodePage(QByteArrayView(value).sliced(blank)).trimmed()});
    }
    return readings;
}

/// Every input has its place, also one that is skipped, so that a running measurement can go on behind a new setup.
std::vector<DeviceChannelInfo> MakeChannelTable(const HPDeviceSettings& settings, const std::vector<Reading>& readings)
{
    std::vector<DeviceChannelInfo> table;
    for (const Card& card : settings.cards) {
        for (const CardChannel& channel : card.channels) {
            DeviceChannelInfo info = MakeChannelInfo(settings.NameOfInput(channel.number), "SKIP");
            const auto reading = std::ranges::find(readings, channel.number, &Reading::number);
            info.used = card.type == MultifunctionCard || reading != readings.end();
            if (info.used)
                info.unit = reading == readings.end() ? QString() : reading->unit;
            table.push_back(info);
        }
    }
    return table;
}

void SendTrialScanFormat(CardSetup& setup)
{
    for (const char* command : {"FORM:READ:CHAN ON", "FORM:READ:TIME OFF", "FORM:READ:UNIT ON", "FORM:READ:ALARM OFF",
                                "TRIG:COUNT 1", "TRIG:SOUR IMM"})
        setup.Send(command);
}

DeviceStatus ReadChannels(const DriverCall& call, const HPDeviceSettings& settings)
{
    CardSetup setup(call.index);
    StringToDevice(call.index, "*IDN?\n");
    if (!setup.ReadLine())
        return DEV_STATUS_ERROR;
    if (!InitHP(call.index, settings)) {
        call.block.text = "The instrument did not confirm the setup of its channels.";
        return DEV_STATUS_ERROR;
    }
    SendTrialScanFormat(setup);

    const double timeout = GetDeviceTimeout(call.index);
    const RaisedTimeout raised(call.index, call.device.channels);
    const std::optional<QByteArray> size = setup.Ask(":ROUT:SCAN:SIZE?");
    if (!size)
        return DEV_STATUS_ERROR;
    if (LeadingInt(*size) <= 0) {
        ReportStartProblem(call, Format("%s: No channels configured!", call.device.name));
        return DEV_STATUS_CONFIG_PROBLEM;
    }
    const double start = GetPerformanceSeconds();
    setup.Send("INIT");
    const std::vector<Reading> readings = ParseTrialScan(setup.Ask("FETCH?", LongestReply).value_or(QByteArray()));
    if (GetPerformanceSeconds() - start > timeout) {
        call.own.channelInfo.clear();
        ReportStartProblem(call, "The timeout in ZELK is too low for the current configuration of the instrument. The "
                                 "scanning cycle needs more time.");
        return DEV_STATUS_CONFIG_PROBLEM;
    }
    // It leaves out channels that serve others as sense wires.
    if (std::ssize(readings) != LeadingInt(*size))
        return DEV_STATUS_ERROR;
    call.own.channelInfo = MakeChannelTable(settings, readings);
    return DEV_STATUS_CONTINUE;
}

} // namespace

bool InitHP(int index, const HPDeviceSettings& settings, const std::stop_token& stop)
{
    CardSetup setup(index, stop);
    const double timeout = SetDeviceTimeout(index, FirstStatusTimeout);
    setup.Send("*RST");
    setup.Wait(ResetPause);
    setup.Ask("STAT:QUES?");
    SetDeviceTimeout(index, timeout);

    const RaisedTimeout raised(index, SetupTimeout);
    if (!setup.SetUpChannels(settings.Family(), settings.cards, {}, "STAT:QUES?") || !setup.Ask("*IDN?"))
        return false;
    for (const QString& command : settings.additionalCommands)
        setup.Send(ToCodePage(command));
    if (!setup.Wait(ResetPause))
        return false;
    setup.Send("ROUT:SCAN (@" + settings.Family().MakeScanRuns(settings.cards) + ")");
    return true;
}

std::optional<bool> MeasuresListedChannels(const DriverCall& call, const HPDeviceSettings& settings, CardSetup& setup)
{
    SendTrialScanFormat(setup);
    const RaisedTimeout raised(call.index, call.device.channels);
    setup.Send("INIT");
    std::optional<QByteArray> reply = setup.Ask("FETCH?", LongestReply);
    // What is left of the questions before.
    while (reply && !reply->contains(',') && !setup.IsStopped())
        reply = setup.ReadLine(LongestReply);
    if (!reply)
        return std::nullopt;
    const auto measured = [](const DeviceChannelInfo& channel) {
        return std::tie(channel.name, channel.used, channel.unit);
    };
    return std::ranges::equal(MakeChannelTable(settings, ParseTrialScan(*reply)), call.device.channelInfo, {}, measured,
                              measured);
}

DeviceStatus HP34970ReadDeviceInfo(const DriverCall& call, const HPDeviceSettings& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    const DeviceStatus status = ReadChannels(call, settings);
    // A measurement may be going on, which a user has interrupted to change its channels.
    if (call.device.inUse) {
        StartHP34970Scans(call.index, settings);
    } else if (call.device.interfaceType != InterfaceType::GPIB) {
        StringToDevice(call.index, "SYSTEM:LOCAL\r\n");
        CardSetup(call.index).Wait(LocalPause);
    }
    return status;
}

void SendHP34970ScanFormat(int index)
{
    StringToDevice(index, "FORM:READ:CHAN ON\r\n"
                          "FORM:READ:TIME OFF\r\n"
                          "FORM:READ:UNIT OFF\r\n"
                          "FORM:READ:ALARM ON\r\n"
                          "TRIG:COUNT 1\r\n"
                          "TRIG:SOUR IMM\r\n");
}

void StartHP34970Scans(int index, const HPDeviceSettings& settings)
{
    constexpr std::size_t TotalizerPosition = 2;
    SendHP34970ScanFormat(index);
    for (const Card& card : settings.cards) {
        if (card.type != MultifunctionCard || card.channels.size() <= TotalizerPosition)
            continue;
        const int number = card.channels[TotalizerPosition].number;
        StringToDevice(index, FormatBytes("SENS:TOT:TYPE READ,(@%d)\r\nSENS:TOT:START (@%d)\r\n", number, number));
    }
}
