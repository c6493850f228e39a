#include "drivers/wits/wits_driver.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "drivers/kit/channel_names.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/output_jobs.h"
#include "drivers/wits/wits_session.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"

namespace {

/// Some systems send nothing before they have received a line.
constexpr char WakeUpLine[] = "\r\n";

WITSSession* SessionOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<WITSSession*>(device.driverRuntime.get());
}

/// `DEV_STATUS_CONTINUE` when the connection works and the session reads from it.
DeviceStatus TakePort(const DriverCall& call, WITSSession& session)
{
    const OpenResult selected = SelectDevice(call.index);
    if (selected == OpenResult::Busy)
        return DEV_STATUS_BUSY;
    if (selected == OpenResult::Ok) {
        DeselectDevice(call.index);
        if (IsNetDeviceConnected(call.index)) {
            session.UsePort();
            return DEV_STATUS_CONTINUE;
        }
    }
    if (ReconnectDevice(call.index) == OpenResult::Ok) {
        session.Restart();
        session.UsePort();
    }
    return DEV_STATUS_ERROR;
}

DeviceStatus Finish(const DriverCall& call, DeviceStatus status)
{
    call.own.pollStep = ScanDelivered;
    call.own.scanCount = status == DEV_STATUS_DONE;
    return status;
}

} // namespace

DriverAnswer WITSDriver::SetDefaults(const DriverCall& call)
{
    DeviceSettings& device = call.ChangeSettings();
    device.channels = 0;
    device.interfaceType = InterfaceType::COMPORT;
    device.netAddress = "0.0.0.0";
    device.address = 1;
    device.timeout = 1.0;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer WITSDriver::GetChannelNames(const DriverCall& call)
{
    WITSDeviceInfo& settings = SettingsOf(call.own);
    if (!call.device.inUse) {
        settings.CompleteItems(WITSLoadItemCatalogue());
        settings.UpdateServer();
    }
    QStringList names;
    for (const WITSItemInfo& item : settings.readItems)
        names += item.ChannelName();
    // Those that the catalogue lacks have no tag.
    names = MakeUniqueChannelNames(names);
    names.resize(std::max(call.device.channels, 0));
    call.own.channelNames = names;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer WITSDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const std::vector<WITSItemInfo>& items = SettingsOf(call.own).readItems;
    call.own.channelInfo.clear();
    for (int channel = 0; channel < call.device.channels; ++channel) {
        DeviceChannelInfo info = MakeChannelInfo(call.device.channelNames.value(channel), {});
        if (channel >= std::ssize(items) || items[channel].type != 'F')
            info.decimals = 0;
        call.own.channelInfo.push_back(info);
    }
    return DEV_STATUS_CONTINUE;
}

// The connection

/// A server has no port of its own to open.
DriverAnswer WITSDriver::Open(const DriverCall& call)
{
    return SettingsOf(call.own).mode == WITSMode::Server ? DriverAnswer(DEV_STATUS_CONTINUE) : NotHandled;
}

DriverAnswer WITSDriver::Close(const DriverCall& call)
{
    if (WITSSession* session = SessionOf(call.device))
        session->LeavePort();
    return Open(call);
}

DriverAnswer WITSDriver::TestDevice(const DriverCall& call)
{
    const InterfaceType port = call.device.interfaceType;
    if (SettingsOf(call.own).mode == WITSMode::Server ||
        (port != InterfaceType::GPIB && port != InterfaceType::ETHERNET))
        return DEV_STATUS_CONTINUE;
    TestDeviceLinkCommand(call.block);
    if (call.block.status != DEV_STATUS_CONTINUE || port == InterfaceType::GPIB)
        return call.block.status;
    const OpenedDevice opened(call.index);
    return opened ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

// A measurement

DriverAnswer WITSDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && SessionOf(call.device))
        return DEV_STATUS_CONTINUE;
    WITSDeviceInfo& settings = SettingsOf(call.own);
    settings.UpdateServer();
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    auto session = std::make_unique<WITSSession>(call.index, settings, call.device.scanChannelCount);
    if (!session->IsServer()) {
        StringToDevice(call.index, WakeUpLine);
        session->UsePort();
    }
    call.own.driverRuntime = std::move(session);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer WITSDriver::GetData(const DriverCall& call)
{
    if (call.device.pollStep == ScanDelivered)
        return DEV_STATUS_BUSY;
    WITSSession* const session = SessionOf(call.device);
    const ScanRecord record = GetScanRecord(call.own, 0);
    if (!session || record.empty())
        return Finish(call, DEV_STATUS_ERROR);
    if (!session->IsServer()) {
        const DeviceStatus status = TakePort(call, *session);
        if (status != DEV_STATUS_CONTINUE)
            return status == DEV_STATUS_BUSY ? status : Finish(call, status);
    }
    if (session->CopyLatestTo(record)) {
        call.own.requestTime = GetLocalTimeSeconds();
        return Finish(call, DEV_STATUS_DONE);
    }
    if (!session->IsServer())
        ReconnectDevice(call.index);
    return Finish(call, DEV_STATUS_ERROR);
}

DriverAnswer WITSDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer WITSDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code != DEV_CMD_SHUTDOWN)
        return NotHandled;
    SettingsOf(call.own).running.server.reset();
    return DEV_STATUS_CONTINUE;
}

// Outputs

DriverAnswer WITSDriver::ListAnalogOutputs(const DriverCall& call)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    int number = 0;
    for (const WITSItemInfo& item : SettingsOf(call.own).writeItems)
        AddAnalogOutput(MakeAnalogOutput(call.index, number++, Format("%02d%s", item.Record(), item.tag)));
    call.own.analogOutputCount = number;
    return DEV_STATUS_CONTINUE;
}

/// Outside a measurement the values stay pending.
DriverAnswer WITSDriver::WriteOutputValue(const DriverCall& call)
{
    return call.device.inUse ? QueueAnalogOutputJob(call) : DEV_STATUS_CONTINUE;
}

DriverAnswer WITSDriver::WriteOutputs(const DriverCall& call)
{
    return WriteOutputJobs(call, [&call](DeviceOutputInfo& job) {
        WITSSession* const session = SessionOf(call.device);
        if (!session || call.device.openState != OpenState::Open)
            return OutputProgress::Failed;
        // Those left in the job count as sent.
        std::erase_if(job.analog, [](const AnalogOutputItem& item) { return item.status != ValueStatus::Valid; });
        std::vector<WITSOutput> outputs;
        for (const AnalogOutputItem& item : job.analog)
            outputs.push_back({item.outputNumber, item.value});
        return session->Send(outputs) ? OutputProgress::Finished : OutputProgress::Failed;
    });
}
