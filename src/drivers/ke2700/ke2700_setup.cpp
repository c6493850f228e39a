#include "drivers/ke2700/ke2700_setup.h"

#include "common/time/clock.h"
#include "drivers/cards/card_inputs.h"
#include "drivers/cards/card_setup.h"
#include "drivers/ke2700/ke2700_outputs.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "drivers/kit/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int LongestReply = 281;
constexpr int BytesPerReading = 50;
constexpr int LeastReplySize = 100;
constexpr double FirstStatusTimeout = 1;
constexpr double SetupTimeout = 5;
constexpr double SlowSetupTimeout = 10;
constexpr double SlowSetupPause = 10;
constexpr double ShortPause = 0.5;
constexpr double ResetPause = 2.5; ///< A 2701 is as quick without it.
constexpr double LongestReadingTime = 5;
constexpr double WaitBeyondScan = 10;
constexpr int MostErrors = 100;

constexpr std::array TriggerCommands = {"TRAC:CLE", "INIT:CONT OFF", "TRIG:SOUR IMM", "TRIG:COUN 1"};

/// An instrument that refuses a setting says so in its error queue. That ends nothing.
class KE2700CardSetup : public CardSetup {
public:
    using CardSetup::CardSetup;

protected:
    void TakeStatus(const QByteArray& reply) override
    {
        if (!reply.startsWith('0'))
            Send("STAT:QUE:CLEAR");
    }
};

void ClearErrors(CardSetup& setup)
{
    setup.Send("STAT:QUE?");
    for (int error = 0; error < MostErrors; ++error) {
        const std::optional<QByteArray> line = setup.ReadLine();
        if (!line || line->toLower().startsWith("0,\"no error\""))
            break;
    }
    setup.Send("STAT:QUE:CLEAR");
}

void SetUpFilters(CardSetup& setup, const KE2700SetupInfo& settings)
{
    for (int window = 0; window < KE2700SetupInfo::WindowCount; ++window) {
        const QByteArray& function = KE2700FilterFunctions()[window];
        setup.Send(function + ":AVER:TCON REP");
        setup.Send(FormatBytes("%s:AVER:WIND %g", function, settings.averagingWindows[window]));
    }
}

void SetUpCounter(CardSetup& setup, const CardCounter& counter, int number)
{
    setup.Send(FormatBytes(":SENSE:TOT:TYPE RRESET,(@%d)", number));
    setup.Ask(FormatBytes("SENSE:TOT:DATA? (@%d)", number));
    setup.Send(FormatBytes(":SENSE:TOT:TYPE %s,(@%d)", counter.resets ? "RRESET" : "READ", number));
    setup.Send(FormatBytes(":SENSE:TOT:EDGE %s,(@%d)", counter.fallingEdge ? "FALLING" : "RISING", number));
}

/// The outputs begin with the last port.
void SetUpPorts(CardSetup& setup, int portUse, int slotNumber)
{
    constexpr int PortCount = 4;
    for (int port = 1; port <= PortCount; ++port) {
        const bool isOutput = portUse > PortCount + 1 - port;
        setup.Send(FormatBytes("OUTPUT:DIGITAL:STATE %d,(@%d)", isOutput, slotNumber * 100 + 10 + port));
    }
    setup.Send("SENS:DIG:DATA:FORMAT HEX,0");
}

void SetUpDigitalLines(CardSetup& setup, const KE2700SetupInfo& settings)
{
    for (int slot = 0; slot < KE2700SetupInfo::SlotCount; ++slot) {
        const Card& card = settings.cards[slot];
        if (card.counter.enabled)
            SetUpCounter(setup, card.counter, (slot + 1) * 100 + CardCounter::ChannelNumber);
        if (card.portUse > 0)
            SetUpPorts(setup, card.portUse, slot + 1);
    }
}

void SetUpTrigger(CardSetup& setup, float delay)
{
    for (const char* command : TriggerCommands)
        setup.Send(command);
    setup.Send(delay == 0 ? "TRIGGER:DELAY:AUTO ON" : "TRIGGER:DELAY:AUTO OFF");
    if (delay != 0)
        setup.Send(FormatBytes("TRIGGER:DELAY %g", delay));
}

void SetUpScanList(CardSetup& setup, const KE2700SetupInfo& settings)
{
    const CardFamily& family = settings.Family();
    setup.Send(FormatBytes("SAMP:COUNT %d", family.CountScannedChannels(settings.cards)));
    setup.Send("ROUT:SCAN (@" + family.MakeScanRuns(settings.cards) + ")");
    setup.Send("ROUT:SCAN:TSO IMM");
    setup.Send("ROUT:SCAN:LSEL INT");
}

bool WaitForReset(CardSetup& setup, const KE2700SetupInfo& settings)
{
    return setup.Wait(ShortPause + (settings.type == DeviceType::KE2701 ? 0 : ResetPause));
}

// Device information

/// The user may measure at the front inputs; then the cards do not count. Nothing when he does not want to.
std::optional<bool> AskForFrontInputs(const DriverCall& call, CardSetup& setup)
{
    if (!setup.Ask("SYSTEM:FRSWitch?", LongestReply).value_or(QByteArray()).startsWith('1'))
        return false;
    if (!ConfirmAtStart(call, "Warning! FR-Switch is set to front inputs."))
        return std::nullopt;
    for (const char* command : TriggerCommands)
        setup.Send(command);
    return true;
}

/// Slots that the instrument does not name are not compared.
bool HasConfiguredCards(CardSetup& setup, const KE2700SetupInfo& settings)
{
    const std::optional<QByteArray> options = setup.Ask("*OPT?", LongestReply);
    const QByteArrayList models = options ? options->split(',') : QByteArrayList();
    for (int slot = 0; slot < std::min<int>(models.size(), KE2700SetupInfo::SlotCount); ++slot) {
        if (settings.CardTypeOf(models[slot]) != settings.cards[slot].type)
            return false;
    }
    return true;
}

/// Without any there may still be a totalizer.
bool HasReadings(const KE2700SetupInfo& settings)
{
    return settings.frontInputs || settings.Family().CountScannedChannels(settings.cards) > 0;
}

/// Marks the channels that the trial scan has read. False when there are none.
bool TakeTrialScan(const QByteArray& reply, const KE2700SetupInfo& settings, std::vector<DeviceChannelInfo>& table)
{
    if (settings.frontInputs) {
        if (table.empty() || !NumberScanner(reply).ReadDouble())
            return false;
        MarkAsMeasured(table.front(), {});
        return true;
    }
    bool any = false;
    const std::vector<CardInput> inputs = ListCardInputs(settings.cards);
    const QByteArrayList items = reply.split(',');
    for (qsizetype item = 1; item < items.size(); item += 2) {
        const QString name = QString::fromLatin1(items[item].trimmed());
        const auto input = std::ranges::find(inputs, name, &CardInput::name);
        if (input == inputs.end() || !input->channel)
            continue;
        MarkAsMeasured(table[input - inputs.begin()], GetKE2700ChannelUnit(settings, *input->channel));
        any = true;
    }
    return any;
}

DeviceStatus ReadChannels(const DriverCall& call, KE2700SetupInfo& settings)
{
    CardSetup setup(call.index);
    const std::optional<bool> frontInputs = AskForFrontInputs(call, setup);
    if (!frontInputs)
        return DEV_STATUS_CANCELLED;
    settings.frontInputs = *frontInputs;
    settings.holdsRelays = !*frontInputs;
    if (!settings.frontInputs && !HasConfiguredCards(setup, settings))
        return DEV_STATUS_CONFIG_DIFFERS;
    if (!settings.frontInputs && !InitKE2700(call.index, settings, KE2700Start::WithProgram)) {
        call.block.text = "The instrument did not confirm the setup of its channels.";
        return DEV_STATUS_ERROR;
    }

    const int channels = call.device.channels;
    const RaisedTimeout raised(call.index, channels * (LongestReadingTime + settings.triggerDelay));
    std::vector<DeviceChannelInfo> table = MakeCardChannelTable(settings.cards);
    const double start = GetPerformanceSeconds();
    if (HasReadings(settings)) {
        const auto reply = setup.Ask("READ?", std::max(channels * BytesPerReading, LeastReplySize));
        if (!reply || !TakeTrialScan(*reply, settings, table)) {
            if (call.device.interfaceType == InterfaceType::COMPORT)
                setup.Send("SYSTEM:LOCAL");
            return DEV_STATUS_ERROR;
        }
    }
    settings.scanTime = GetPerformanceSeconds() - start + settings.triggerDelay;
    call.own.busyWaitTimeout = static_cast<float>(settings.scanTime + WaitBeyondScan);
    call.own.channelInfo = std::move(table);
    setup.Send(KE2700ScanFormat);
    setup.Wait(settings.triggerDelay);
    return DEV_STATUS_CONTINUE;
}

} // namespace

bool InitKE2700(int index, const KE2700SetupInfo& settings, KE2700Start start, const std::stop_token& stop)
{
    KE2700CardSetup setup(index, stop);
    const double timeout = SetDeviceTimeout(index, FirstStatusTimeout);
    setup.Send("*RST");
    const bool isReset = WaitForReset(setup, settings);
    if (isReset)
        ClearErrors(setup);
    SetDeviceTimeout(index, timeout);
    if (!isReset)
        return false;

    const RaisedTimeout raised(index, SetupTimeout);
    const QByteArray unit = QByteArrayList{"C", "F", "K"}.value(settings.temperatureUnit);
    setup.Send("SYSTem:BEEPer OFF");
    setup.Send("UNIT:TEMP " + unit);
    SetUpFilters(setup, settings);
    if (!setup.SetUpChannels(settings.Family(), settings.cards, unit, "STAT:QUE?"))
        return false;
    SetUpDigitalLines(setup, settings);
    ResetKE2700DigitalOutputs(index, settings);
    SetUpTrigger(setup, settings.triggerDelay);
    setup.Send(KE2700ScanFormat);
    if (start == KE2700Start::WithProgram && settings.Family().CountScannedChannels(settings.cards) > 0)
        SetUpScanList(setup, settings);
    if (setup.HasSlowChannel() && !setup.Wait(SlowSetupPause))
        return false;
    setup.Send("SYSTem:BEEPer OFF");
    if (settings.options.Has(KEOption::DisplayOff))
        setup.Send("DISPLAY:ENABLE OFF");
    setup.Send("STAT:QUE:CLEAR");
    const RaisedTimeout raisedForSlow(index, setup.HasSlowChannel() ? SlowSetupTimeout : SetupTimeout);
    return setup.Ask("*IDN?") && WaitForReset(setup, settings);
}

DeviceStatus KE2700GetDeviceInfo(const DriverCall& call, KE2700SetupInfo& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (!settings.HasInputs()) {
        ReportStartProblem(call, Format(text::NoChannelsAvailable, call.device.name));
        return DEV_STATUS_CONFIG_PROBLEM;
    }
    if (!call.device.inUse && !CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    const OpenedDevice opened(call.index);
    return opened ? ReadChannels(call, settings) : opened.FailureStatus();
}
