#include "drivers/ke2700/ui/ke2700_standalone_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/ke2700/ke2700_setup.h"
#include "drivers/ke2700/texts.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr double CommandPause = 0.5;
constexpr int MostScans = 1'000'000;
constexpr int LongestInterval = 999'999;

} // namespace

DialogKE2700Standalone::DialogKE2700Standalone(int deviceIndex)
    : XDialog("Standalone settings", nullptr, DialogButtons::Ok), m_index(deviceIndex)
{
    OkButton()->setText("Close");
    Body().Number(IdScans, "Total scans:", m_scans).Range(1, MostScans);
    Body().Number(IdInterval, "Interval in seconds:", m_interval).Range(0, LongestInterval);
    Form scanning = Body().Row();
    scanning.Button(IdStart, "Start scanning", [this] { StartScanning(); });
    scanning.Button(IdStop, "Stop scanning", [this] {
        TalkTo([](CardSetup& setup) {
            setup.Send("ROUT:SCAN:LSEL NONE");
            setup.Send("*RST");
        });
    });
    Form buffer = Body().Row();
    buffer.Button(IdClear, "Clear buffer", [this] { ClearBuffer(); });
    buffer.Button(IdStatus, "Get DAQ status...", [this] { ShowStatus(); });
}

void DialogKE2700Standalone::TalkTo(const std::function<void(CardSetup&)>& talk) const
{
    if (IsDeviceInUse(m_index))
        return ServiceMessageText("A measurement has started with this device.");
    if (!CheckDeviceCommunication(m_index, TestReport::OnFailure))
        return;
    const WaitCursor waitCursor;
    const OpenedDevice opened(m_index);
    CardSetup setup(m_index);
    if (opened)
        talk(setup);
}

void DialogKE2700Standalone::StartScanning()
{
    if (!SaveFields())
        return;
    bool isSetUp = true;
    bool hasRoom = true;
    TalkTo([&](CardSetup& setup) {
        KE2700SetupInfo& settings = KE2700Driver::SettingsOf(GetDevice(m_index));
        settings.holdsRelays = false;
        const int channels = settings.Family().CountScannedChannels(settings.cards);
        isSetUp = InitKE2700(m_index, settings, KE2700Start::Standalone);
        if (!isSetUp)
            return;
        setup.Wait(CommandPause);
        setup.Send("ROUT:SCAN (@" + settings.Family().MakeScanRuns(settings.cards) + ")");
        setup.Send("SYSTem:TSTamp:TYPE RTCL");
        setup.Send("INIT:CONT OFF");
        const std::int64_t readings = std::int64_t{m_scans} * channels;
        setup.Send(FormatBytes("TRACE:POINTS %d", readings));
        // It keeps the size that it had when this one is too large, and would end the scanning there.
        const std::optional<QByteArray> size = setup.Ask("TRACE:POINTS?");
        hasRoom = !size || LeadingDouble(*size) >= static_cast<double>(readings);
        if (!hasRoom)
            return;
        setup.Send("TRACe:FEED:CONTrol NEXT");
        setup.Send(FormatBytes("SAMP:COUN %d", channels));
        setup.Send(FormatBytes("TRIG:COUN %d", m_scans));
        setup.Wait(CommandPause);
        setup.Send("ROUT:SCAN:TSO IMM");
        setup.Send("ROUT:SCAN:LSEL INT");
        setup.Send(FormatBytes("TRIG:TIMER %d", m_interval));
        setup.Send("TRIG:SOUR TIMER");
        setup.Wait(CommandPause);
        setup.Send("INIT");
    });
    if (!isSetUp)
        ServiceMessage(text::OperationFailed);
    else if (!hasRoom)
        ServiceMessageText("The instrument has no room for so many scans.");
}

void DialogKE2700Standalone::ClearBuffer() const
{
    if (AskQuestion(text::ClearInstrumentMemory) == REQ_CONFIRMED)
        TalkTo([](CardSetup& setup) { setup.Send("TRACE:CLEAR"); });
}

void DialogKE2700Standalone::ShowStatus() const
{
    constexpr int IdleBit = 0x400;
    std::optional<QByteArray> condition;
    TalkTo([&](CardSetup& setup) {
        condition = setup.Ask("STATUS:OPER:COND?");
        if (!condition)
            ServiceMessage(text::OperationFailed);
    });
    if (condition)
        ServiceMessage(LeadingInt(*condition) & IdleBit ? text::NoStandaloneScan : text::StandaloneScanRuns);
}
