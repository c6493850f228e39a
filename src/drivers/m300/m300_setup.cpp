#include "drivers/m300/m300_setup.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/cards/card_inputs.h"
#include "drivers/cards/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "drivers/m300/m300_link.h"
#include "engine/devices/connection/device_io.h"

#include <thread>

namespace {

constexpr double ResetTimeout = 1;
constexpr double SetupTimeout = 5;
constexpr double SlowTimeout = 10;
constexpr double SlowPause = 10;
constexpr double Pause = 0.5;
constexpr int MostOldReplies = 5;
constexpr double SecondsPerChannel = 10;
constexpr float PollAllowance = 10;
constexpr int BytesPerReading = 50;
constexpr int LeastReply = 100;
constexpr int NumbersPerSlot = 100;
constexpr char StatusQuery[] = "STAT:QUES?";
constexpr char BeeperOff[] = "SYSTem:UTILITY:BEEPer:STATe OFF";

/// What an earlier dialogue has left must not pass for the confirmation of a channel.
void SkipOldReplies(M300Setup& setup)
{
    setup.Send(StatusQuery);
    for (int count = 0; count < MostOldReplies; ++count) {
        const std::optional<QByteArray> reply = setup.ReadLine();
        if (!reply || (!reply->isEmpty() && reply->front() >= '0' && reply->front() <= '9'))
            break;
    }
}

QString UnitOf(QByteArrayView value)
{
    const qsizetype blank = value.trimmed().indexOf(' ');
    const QString unit = blank < 0 ? QString() : FromCodePage(value.trimmed().sliced(blank)).trimmed();
    return unit == "C" || unit == "F" ? "°" + unit : unit;
}

void MakeChannelTable(const DriverCall& call, const M300SetupInfo& settings, QByteArrayView reply)
{
    std::vector<DeviceChannelInfo>& table = call.own.channelInfo;
    table = MakeCardChannelTable(settings.cards);
    while (const std::optional<CardReading> reading = TakeCardReading(reply)) {
        const auto channel = std::ranges::find(table, FromCodePage(reading->channel), &DeviceChannelInfo::name);
        if (channel != table.end())
            MarkAsMeasured(*channel, UnitOf(reading->value));
    }
}

DeviceStatus ReadChannels(const DriverCall& call, M300SetupInfo& settings)
{
    M300Setup setup(call.index);
    if (!setup.Ask("*IDN?"))
        return DEV_STATUS_ERROR;
    const std::vector<std::optional<int>> cards = ReadM300Cards(setup);
    for (int slot = 0; slot < M300SetupInfo::SlotCount; ++slot) {
        if (cards[slot] && *cards[slot] != settings.cards[slot].type)
            return DEV_STATUS_CONFIG_DIFFERS;
    }
    if (!InitM300(setup, settings))
        return DEV_STATUS_ERROR;
    QByteArray reply;
    if (M300Family().CountScannedChannels(settings.cards) > 0) {
        const RaisedTimeout raised(call.index, call.device.channels * (SecondsPerChannel + settings.triggerDelay));
        const double start = GetPerformanceSeconds();
        setup.Send("INIT");
        setup.Send("*TRG");
        const std::optional<QByteArray> answer = setup.Ask("FETCH?", LongestM300Reply(call.device.channels));
        if (!answer)
            return DEV_STATUS_ERROR;
        reply = *answer;
        settings.scanTime = GetPerformanceSeconds() - start + settings.triggerDelay;
        call.own.busyWaitTimeout = static_cast<float>(settings.scanTime) + PollAllowance;
    }
    MakeChannelTable(call, settings, reply);
    // A measurement may be going on, which a user has interrupted to change its channels.
    if (call.device.inUse)
        StartM300Scans(setup);
    setup.Wait(settings.triggerDelay);
    return DEV_STATUS_CONTINUE;
}

} // namespace

void M300Setup::Send(const QByteArray& command)
{
    Write(command + "\r\n");
    WriteTrace(FromCodePage(command));
}

bool M300Setup::Write(const QByteArray& message)
{
    Vxi11Client& client = M300Link::Of(index).client;
    client.SetTimeout(GetDeviceTimeout(index));
    client.BeginWrite(message);
    return Await();
}

std::optional<QByteArray> M300Setup::ReadLine(int longest)
{
    Vxi11Client& client = M300Link::Of(index).client;
    client.SetTimeout(GetDeviceTimeout(index));
    client.BeginRead(longest);
    return Await() ? std::optional(client.Received().trimmed()) : std::nullopt;
}

bool M300Setup::Await()
{
    Vxi11Client& client = M300Link::Of(index).client;
    Vxi11Client::Progress progress = client.Advance();
    for (; progress == Vxi11Client::Progress::Running && !IsStopped(); progress = client.Advance())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (progress == Vxi11Client::Progress::Running)
        client.Abandon();
    return progress == Vxi11Client::Progress::Done;
}

bool InitM300(M300Setup& setup, const M300SetupInfo& settings)
{
    const double timeout = SetDeviceTimeout(setup.index, ResetTimeout);
    setup.Send("*RST");
    setup.Wait(Pause);
    SkipOldReplies(setup);
    SetDeviceTimeout(setup.index, timeout);

    const RaisedTimeout raised(setup.index, SetupTimeout);
    setup.Send(BeeperOff);
    constexpr std::array Units = {"C", "F", "K"};
    const bool isUnitKnown = settings.temperatureUnit >= 0 && settings.temperatureUnit < std::ssize(Units);
    if (!setup.SetUpChannels(M300Family(), settings.cards, Units[isUnitKnown ? settings.temperatureUnit : 0],
                             StatusQuery))
        return false;
    for (const char* command : {"TRIG:COUN 1", "TRIG:SOUR BUS", "FORMAT:READING:CHANNEL ON", "FORMAT:READING:TIME OFF",
                                "FORMAT:READING:UNIT ON"})
        setup.Send(command);
    setup.Send("ROUT:SCAN (@" + M300Family().MakeScanRuns(settings.cards) + ")");
    if (setup.HasSlowChannel())
        setup.Wait(SlowPause);
    setup.Send(BeeperOff);
    const RaisedTimeout raisedForSlowOnes(setup.index, setup.HasSlowChannel() ? SlowTimeout : 0);
    return setup.Ask("*IDN?") && setup.Wait(Pause);
}

void StartM300Scans(M300Setup& setup)
{
    for (const char* command :
         {"FORMAT:READING:CHANNEL ON", "FORMAT:READING:TIME OFF", "FORMAT:READING:UNIT ON", "SYSTEM:RWLOCK ON"})
        setup.Send(command);
}

std::vector<std::optional<int>> ReadM300Cards(M300Setup& setup)
{
    std::vector<std::optional<int>> types(M300SetupInfo::SlotCount);
    for (int slot = 0; slot < M300SetupInfo::SlotCount; ++slot) {
        const std::optional<QByteArray> reply = setup.Ask(FormatBytes("SYSTEM:CTYPE? %d", (slot + 1) * NumbersPerSlot));
        if (!reply)
            continue;
        const qsizetype comma = reply->indexOf(',');
        if (comma < 0)
            break;
        int module = 0;
        NumberScanner scanner(QByteArrayView(*reply).sliced(comma));
        if (scanner.Skip(",MC"))
            scanner.Read(module);
        types[slot] = M300CardTypeFromModel(module);
    }
    return types;
}

DeviceStatus M300GetDeviceInfo(const DriverCall& call, M300SetupInfo& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (M300Family().CountScannedChannels(settings.cards) == 0 &&
        std::ranges::none_of(settings.cards, [](const Card& card) { return card.counter.enabled; })) {
        ReportStartProblem(call, Format(text::NoChannelsAvailable, call.device.name));
        return DEV_STATUS_CONFIG_PROBLEM;
    }
    const OpenedDevice opened(call.index);
    return opened ? ReadChannels(call, settings) : opened.FailureStatus();
}

int LongestM300Reply(int channels)
{
    return std::max(channels * BytesPerReading, LeastReply);
}
