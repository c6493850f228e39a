#include "drivers/ke3706/ke3706_setup.h"

#include "common/log/log.h"
#include "common/strings/number_lists.h"
#include "common/time/clock.h"
#include "drivers/cards/card_inputs.h"
#include "drivers/cards/card_setup.h"
#include "drivers/cards/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "drivers/kit/texts.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/last_device_error.h"
#include "engine/settings/startup/startup_settings.h"

#include <map>

namespace {

constexpr double ResetTimeout = 1;
constexpr double SetupTimeout = 5;
constexpr double Pause = 0.5;
constexpr int BufferedScans = 20;
constexpr int NumbersPerSlot = 1000;
/// Added to the time that a trial scan may take for its channels, and to that for which a dialog waits for a scan.
constexpr double TrialScanSeconds = 5;
constexpr float PollAllowance = 10;
constexpr int LongestUnit = 50;

constexpr QByteArrayView ReplyHeader = "#0";
constexpr qsizetype ReadingSize = 4;

/// All that channels must have in common to share a measuring configuration.
CardChannel ConfigurationOf(CardChannel channel)
{
    channel.number = 0;
    return channel;
}

struct Configuration {
    CardChannel model;
    std::vector<int> channels;
};

struct ScanEntry {
    int channel = 0;
    int configuration = 0;
    bool followsGap = false;
};

/// "1001:1005,1007"
QByteArray FormatChannelList(const std::vector<int>& channels)
{
    return JoinIntRanges(channels).replace('-', ':').toLatin1();
}

QByteArrayList ConfigurationCommands(const KE3700SetupInfo& settings, const Configuration& configuration, int number)
{
    constexpr std::array<const char*, 3> UnitCodes = {"2", "4", "3"};
    const bool isUnitKnown = settings.temperatureUnit >= 0 && settings.temperatureUnit < std::ssize(UnitCodes);
    QByteArrayList commands =
        KE3706Family().MakeCommands(configuration.model, UnitCodes[isUnitKnown ? settings.temperatureUnit : 0]);
    if (const KE3700UserRtdInfo* set = settings.UserRtdOf(configuration.model)) {
        commands += FormatBytes("dmm.rtdalpha = %g", set->alpha);
        commands += FormatBytes("dmm.rtdbeta  = %g", set->beta);
        commands += FormatBytes("dmm.rtddelta = %g", set->delta);
        commands += FormatBytes("dmm.rtdzero  = %g", set->zero);
    }
    commands += FormatBytes("dmm.configure.set(\"zelk%d\")", number);
    if (configuration.model.delay != 0)
        commands += FormatBytes("channel.setdelay(\"%s\",%g)", FormatChannelList(configuration.channels),
                                configuration.model.delay);
    return commands;
}

/// Neighbours that measure alike are one entry.
QByteArrayList ScanListCommands(const std::vector<ScanEntry>& entries)
{
    const auto continues = [](const ScanEntry& before, const ScanEntry& next) {
        return next.configuration == before.configuration && !next.followsGap &&
               next.channel / NumbersPerSlot == before.channel / NumbersPerSlot;
    };
    QByteArrayList commands;
    for (auto first = entries.begin(); first != entries.end();) {
        auto last = first;
        while (std::next(last) != entries.end() && continues(*last, *std::next(last)))
            ++last;
        const QByteArray range =
            first == last ? QByteArray::number(first->channel) : FormatBytes("%d:%d", first->channel, last->channel);
        commands += FormatBytes("scan.%s(\"%s\",\"zelk%d\")", commands.isEmpty() ? "create" : "add", range,
                                first->configuration);
        first = std::next(last);
    }
    return commands;
}

QStringList ListScannedInputs(std::span<const Card> cards)
{
    QStringList names;
    for (const CardInput& input : ListCardInputs(cards)) {
        if (input.channel && input.channel->IsMeasured() && KE3706Family().ModelOf(cards[input.slot]).isScanned)
            names += input.name;
    }
    return names;
}

void SetUpCounter(CardSetup& setup, int slot, const CardCounter& counter)
{
    constexpr int CounterNumbersPerSlot = 100;
    const int number = (slot + 1) * CounterNumbersPerSlot + CardCounter::ChannelNumber;
    // Read once with a reset, it starts from 0.
    setup.Send(FormatBytes(":SENSE:TOT:TYPE RRESET,(@%d)", number));
    setup.Ask(FormatBytes("SENSE:TOT:DATA? (@%d)", number));
    setup.Send(FormatBytes(":SENSE:TOT:TYPE %s,(@%d)", counter.resets != 0 ? "RRESET" : "READ", number));
    setup.Send(FormatBytes(":SENSE:TOT:EDGE %s,(@%d)", counter.fallingEdge != 0 ? "FALLING" : "RISING", number));
}

void OverrideInterlocks(CardSetup& setup)
{
    for (int slot = 1; slot <= KE3700SetupInfo::SlotCount; ++slot) {
        setup.Send(FormatBytes("slot[%d].interlock.override = slot.ON", slot));
        setup.Ask(FormatBytes("print(slot[%d].interlock.state)", slot));
    }
}

QString UnitOf(const QByteArray& item)
{
    constexpr std::array<std::pair<const char*, const char*>, 7> Units = {{{"Volts", "V"},
                                                                           {"Celsius", "°C"},
                                                                           {"Ohms", "Ohm"},
                                                                           {"Hertz", "Hz"},
                                                                           {"Seconds", "s"},
                                                                           {"Kelvin", "K"},
                                                                           {"Fahrenheit", "°F"}}};
    const auto unit = std::ranges::find_if(Units, [&item](const auto& entry) { return item.contains(entry.first); });
    return unit == Units.end() ? FromCodePage(item.trimmed()) : QString(unit->second);
}

bool ReadTrialScan(int index, int readings)
{
    QByteArray received;
    KE3700Reply reply;
    while (reply.state == KE3700Reply::State::Incomplete && received.size() < LongestKE3700Reply(readings)) {
        const qsizetype missing = ReplyHeader.size() + readings * ReadingSize + 1 - received.size();
        const std::optional<QByteArray> bytes = ReadDeviceExactly(index, std::max<qsizetype>(missing, 1));
        if (!bytes)
            return false;
        received += *bytes;
        reply = ParseKE3700Reply(received, readings);
    }
    return reply.state == KE3700Reply::State::Complete;
}

/// One for each reading; nothing when the instrument does not answer.
std::optional<QByteArrayList> ReadUnits(CardSetup& setup, int readings)
{
    setup.Send("format.data = 1");
    const std::optional<QByteArray> line =
        setup.Ask(FormatBytes("printbuffer(1,%d,zelkbuffer.units)", readings), (readings + 1) * LongestUnit);
    setup.Wait(Pause);
    setup.Send("format.data = 2");
    return line ? std::optional(line->split(',')) : std::nullopt;
}

DeviceStatus ReadChannels(const DriverCall& call, KE3700SetupInfo& settings, int readings)
{
    CardSetup setup(call.index);
    QByteArrayList units;
    if (readings > 0) {
        const RaisedTimeout raised(call.index, readings + TrialScanSeconds + call.device.channels * settings.extraTime);
        const double start = GetPerformanceSeconds();
        StringToDevice(call.index, MakeKE3700ScanRequest(readings));
        if (!ReadTrialScan(call.index, readings))
            return DEV_STATUS_ERROR;
        settings.scanTime = GetPerformanceSeconds() - start + settings.extraTime;
        call.own.busyWaitTimeout = static_cast<float>(settings.scanTime) + PollAllowance;
        DrainDeviceInput(call.index);
        const std::optional<QByteArrayList> answer = ReadUnits(setup, readings);
        if (!answer)
            return DEV_STATUS_ERROR;
        units = *answer;
    }
    std::vector<DeviceChannelInfo>& table = call.own.channelInfo;
    table = MakeCardChannelTable(settings.cards);
    const std::vector<CardInput> inputs = ListCardInputs(settings.cards);
    for (std::size_t position = 0; position < inputs.size(); ++position) {
        if (inputs[position].channel && inputs[position].channel->IsMeasured())
            MarkAsMeasured(table[position], units.isEmpty() ? QString() : UnitOf(units.takeFirst()));
    }
    return DEV_STATUS_CONTINUE;
}

/// Whatever its line end. Empty when there is none.
QByteArray AskIdentification(int index)
{
    constexpr int LongestIdentification = 80;
    constexpr char Query[] = "*IDN?\r\n";
    StringToDevice(index, Query);
    if (const std::optional<QByteArray> reply = StringFromDevice(index, LongestIdentification))
        return *reply;
    // A serial port drops a line without the expected end.
    StringToDevice(index, Query);
    QByteArray bytes(LongestIdentification, '\0');
    const bool isAnswered =
        ReadDeviceBytes(index, {reinterpret_cast<std::uint8_t*>(bytes.data()), LongestIdentification});
    return isAnswered ? bytes.left(bytes.lastIndexOf('\r') + 1) : QByteArray();
}

} // namespace

QByteArrayList MakeKE3700ScanCommands(const KE3700SetupInfo& settings)
{
    const CardFamily& family = KE3706Family();
    std::vector<Configuration> configurations;
    std::vector<ScanEntry> entries;
    bool followsGap = false;
    for (const Card& card : settings.cards) {
        if (!family.ModelOf(card).isScanned)
            continue;
        for (const CardChannel& channel : card.channels) {
            if (!channel.IsMeasured()) {
                followsGap = true;
                continue;
            }
            const CardChannel model = ConfigurationOf(channel);
            auto found = std::ranges::find(configurations, model, &Configuration::model);
            if (found == configurations.end())
                found = configurations.insert(found, {.model = model});
            found->channels.push_back(channel.number);
            entries.push_back(
                {channel.number, static_cast<int>(found - configurations.begin()), std::exchange(followsGap, false)});
        }
    }
    QByteArrayList commands;
    for (int number = 0; number < std::ssize(configurations); ++number)
        commands += ConfigurationCommands(settings, configurations[number], number);
    return commands + ScanListCommands(entries);
}

bool InitKE3700(int index, KE3700SetupInfo& settings, std::stop_token stop)
{
    settings.scannedInputs.clear();
    CardSetup setup(index, std::move(stop));
    const double timeout = SetDeviceTimeout(index, ResetTimeout);
    setup.Send("reset()");
    setup.Wait(Pause);
    if (Startup()->deviceMode.Has(DeviceMode::OverrideSlotInterlocks))
        OverrideInterlocks(setup);
    SetDeviceTimeout(index, timeout);

    const RaisedTimeout raised(index, SetupTimeout);
    setup.Send("beeper.enable = 0");
    setup.Ask("print(localnode.linefreq)");
    for (int slot = 0; slot < KE3700SetupInfo::SlotCount; ++slot) {
        const Card& card = settings.cards[slot];
        if (KE3706Family().ModelOf(card).channels > 0 && card.counter.enabled != 0)
            SetUpCounter(setup, slot, card.counter);
    }
    for (const QByteArray& command : MakeKE3700ScanCommands(settings)) {
        if (setup.IsStopped())
            return false;
        setup.Send(command);
    }
    setup.Send("format.data = 2");
    setup.Send("digio.writeprotect = 0");
    if (!setup.Ask("*IDN?") || !setup.Wait(Pause))
        return false;
    setup.Send(FormatBytes("zelkbuffer = dmm.makebuffer(%d)",
                           BufferedScans * KE3706Family().CountScannedChannels(settings.cards)));
    settings.scannedInputs = ListScannedInputs(settings.cards);
    return true;
}

std::vector<std::optional<int>> ReadKE3700SlotModels(int index)
{
    const RaisedTimeout raised(index, SetupTimeout);
    CardSetup setup(index);
    std::vector<std::optional<int>> types;
    for (int slot = 1; slot <= KE3700SetupInfo::SlotCount; ++slot) {
        const std::optional<QByteArray> model = setup.Ask(FormatBytes("print(slot[%d].idn)", slot));
        types.push_back(model ? std::optional(KE3706Family().TypeOfModel(QByteArray::number(LeadingInt(*model))))
                              : std::nullopt);
        TraceCategory(52, FromCodePage(model.value_or(QByteArray())), "KE3700 slot idn");
    }
    return types;
}

DeviceStatus KE3700GetDeviceInfo(const DriverCall& call, KE3700SetupInfo& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const int readings = KE3706Family().CountScannedChannels(settings.cards);
    if (readings == 0 && std::ranges::none_of(settings.cards, [](const Card& card) { return card.counter.enabled; })) {
        ReportStartProblem(call, Format(text::NoChannelsAvailable, call.device.name));
        return DEV_STATUS_CONFIG_PROBLEM;
    }
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    if (!CardSetup(call.index).Ask("*IDN?"))
        return DEV_STATUS_ERROR;
    const std::vector<std::optional<int>> models = ReadKE3700SlotModels(call.index);
    for (int slot = 0; slot < KE3700SetupInfo::SlotCount; ++slot) {
        if (settings.cards[slot].type != models[slot].value_or(0))
            return DEV_STATUS_CONFIG_DIFFERS;
    }
    return InitKE3700(call.index, settings) ? ReadChannels(call, settings, readings) : DEV_STATUS_ERROR;
}

QByteArray MakeKE3700ScanRequest(int readings)
{
    return FormatBytes("scan.execute(zelkbuffer)\r\nprintbuffer(1,%d,zelkbuffer.readings)\r\n", readings);
}

KE3700Reply ParseKE3700Reply(QByteArrayView received, int readings)
{
    using enum KE3700Reply::State;
    while (received.startsWith('\r') || received.startsWith('\n'))
        received = received.sliced(1);
    const qsizetype end = ReplyHeader.size() + readings * ReadingSize;
    if (!ReplyHeader.startsWith(received.first(std::min(received.size(), ReplyHeader.size()))))
        return {Invalid};
    if (received.size() <= end)
        return {Incomplete};
    if (received[end] != '\n' && received[end] != '\r')
        return {Invalid};
    return {Complete, received.sliced(ReplyHeader.size(), readings * ReadingSize)};
}

qsizetype LongestKE3700Reply(int readings)
{
    constexpr qsizetype LineEnds = 4;
    return ReplyHeader.size() + readings * ReadingSize + LineEnds;
}

bool IdentifyKE3700(int index)
{
    for (int attempt = 0; attempt < 2; ++attempt) {
        if (attempt > 0)
            DrainDeviceInput(index);
        const QByteArray reply = AskIdentification(index);
        if (reply.isEmpty())
            return false;
        if (reply.endsWith('\r')) {
            SetDevicePortMode(index, '\r');
            SetDevicePortParameter(index, '\r');
        }
        if (reply.contains("3706"))
            return true;
    }
    SetLastDeviceError(LoadResourceText(text::WrongIdentification));
    return true;
}
