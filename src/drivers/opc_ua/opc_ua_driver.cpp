#include "drivers/opc_ua/opc_ua_driver.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/opc/unsupported_tags.h"
#include "drivers/opc_ua/opc_ua_server.h"
#include "drivers/opc_ua/opc_ua_tags.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/devices/connection/device_connection.h"

#include <QDateTime>

#include <cstdio>

namespace {

/// Held while a device's session changes, and while a thread other than that of the measurement uses it.
std::mutex sessionMutex;

constexpr int MostTagsNamed = 10;
constexpr char DefaultServerUrl[] = "opc.tcp://192.168.0.1:4840";

enum PollStep : int {
    SendRead = 0, ///< As the measurement thread presets it.
    AwaitReply = 1,
    PollFinished = 2,
};

OPCUASession* SessionOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<OPCUASession*>(device.driverRuntime.get());
}

bool HasTimedOut(const DeviceInterfaceData& device)
{
    return GetLocalTimeSeconds() - device.requestTime > device.timeout;
}

DeviceStatus FinishPoll(const DriverCall& call, DeviceStatus status)
{
    call.own.pollStep = PollFinished;
    return status;
}

DeviceStatus RetryOrFail(const DriverCall& call, OPCUASession& session)
{
    if (call.own.retryCount++ >= call.device.retries)
        return FinishPoll(call, DEV_STATUS_ERROR);
    session.CancelRead();
    call.own.pollStep = SendRead;
    call.own.requestTime = GetLocalTimeSeconds();
    return DEV_STATUS_BUSY;
}

/// A device that is only written to delivers its record without values.
DeviceStatus DeliverRecord(const DriverCall& call, OPCUASession& session)
{
    const ScanRecord record = GetScanRecord(call.own, 0);
    if (session.HasReadChannels() && !session.StoreValues(record, OpcUADriver::SettingsOf(call.own).latest))
        return RetryOrFail(call, session);
    SetScanTime(record, GetLocalTimeSeconds());
    call.own.scanCount = 1;
    return FinishPoll(call, DEV_STATUS_DONE);
}

DeviceStatus StepPoll(const DriverCall& call, OPCUASession& session)
{
    switch (call.device.pollStep) {
    case SendRead:
        if (!session.HasReadChannels())
            return DeliverRecord(call, session);
        if (!session.StartRead())
            return HasTimedOut(call.device) ? FinishPoll(call, DEV_STATUS_ERROR) : DEV_STATUS_BUSY;
        call.own.pollStep = AwaitReply;
        call.own.requestTime = GetLocalTimeSeconds();
        return DEV_STATUS_BUSY;
    case AwaitReply:
        if (const OPCUASession::ReadState state = session.State(); state == OPCUASession::ReadState::Done)
            return DeliverRecord(call, session);
        else if (state == OPCUASession::ReadState::Failed || HasTimedOut(call.device))
            return RetryOrFail(call, session);
        return DEV_STATUS_BUSY;
    default:
        return DEV_STATUS_BUSY;
    }
}

/// Only counts what the server has recorded in the last minute.
void CountHistory(opcua::Session& session, const OPCUADeviceInfo& settings)
{
    constexpr double SpanSeconds = 60;
    constexpr int MostValues = 100;
    std::vector<opcua::NodeId> nodes;
    for (const OPCUAChannelInfo& channel : settings.readChannels)
        nodes.push_back(channel.nodeId);
    const auto now = static_cast<double>(QDateTime::currentSecsSinceEpoch());
    const auto printCounts = [count = nodes.size()](const opcua::Reply& reply) {
        const std::vector<std::optional<int>> results = opcua::HistoryResults(reply, count);
        for (std::size_t node = 0; node < results.size(); ++node) {
            if (results[node])
                std::printf("Operation [%zu] received %d values\n", node, *results[node]);
        }
    };
    printCounts(session.Call(opcua::MakeHistoryRequest(nodes, now - SpanSeconds, now, MostValues)));
}

} // namespace

std::shared_ptr<opcua::Session> OpcUADriver::BorrowSession(const DeviceInterfaceData& device,
                                                           const OPCUAServerAccess& access)
{
    std::unique_lock lock(sessionMutex);
    const OPCUASession* own = SessionOf(device);
    const std::shared_ptr<opcua::Session> connection = own ? own->Connection() : nullptr;
    lock.unlock();
    return connection && connection->IsConnected() ? connection : ConnectToServer(access);
}

DriverAnswer OpcUADriver::SetDefaults(const DriverCall& call)
{
    DriverWithSettings::SetDefaults(call);
    SettingsOf(call.own).access.serverUrl = DefaultServerUrl;
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    return DEV_STATUS_CONTINUE;
}

/// The login stays with the device for which it was typed.
DriverAnswer OpcUADriver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    const OPCUAServerAccess own = SettingsOf(target).access;
    DriverWithSettings::CopySettings(call, target);
    OPCUAServerAccess& access = SettingsOf(target).access;
    access.loginMethod = own.loginMethod;
    access.userName = own.userName;
    access.password = own.password;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames();
    call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::Open(const DriverCall& call)
{
    // In a measurement that closes the device after each scan.
    if (OPCUASession* session = SessionOf(call.device)) {
        session->BeginOpen();
        return DEV_STATUS_CONTINUE;
    }
    const std::optional<opcua::SessionOptions> options = ChooseEndpoint(SettingsOf(call.own).access);
    const std::shared_ptr<opcua::Session> connection = options ? ConnectToServer(*options) : nullptr;
    if (!connection)
        return DEV_STATUS_ERROR;
    const std::scoped_lock lock(sessionMutex);
    call.own.driverRuntime = std::make_unique<OPCUASession>(*options, connection);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::Close(const DriverCall& call)
{
    if (OPCUASession* session = SessionOf(call.device); session && call.device.inUse)
        session->BeginClose();
    else
        DropSession(call);
    return DEV_STATUS_CONTINUE;
}

void OpcUADriver::DropSession(const DriverCall& call)
{
    std::unique_ptr<DriverData> ending; // its leave-taking needs no lock
    const std::scoped_lock lock(sessionMutex);
    ending = std::move(call.own.driverRuntime);
}

DriverAnswer OpcUADriver::TestDevice(const DriverCall& call)
{
    return BorrowSession(call.device, SettingsOf(call.own).access) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DriverAnswer OpcUADriver::GetDeviceInfo(const DriverCall& call)
{
    WriteTrace("OPC-GDI1");
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    OPCUADeviceInfo& settings = SettingsOf(call.own);
    const std::shared_ptr<opcua::Session> session = BorrowSession(call.device, settings.access);
    if (!session)
        return DEV_STATUS_ERROR;
    FollowNamespaces(session->Namespaces(), settings);
    const std::optional<QStringList> unknownTags = ResolveTags(*session, settings);
    if (!unknownTags)
        return DEV_STATUS_ERROR;
    call.own.channelInfo.assign(call.device.channelNames.size(), {});
    if (!unknownTags->isEmpty()) {
        if (!call.block.quiet)
            ReportUnsupportedTags(call.index, *unknownTags);
        else // for who starts a server's project from his own computer
            call.block.text =
                Format("%s\n%s", text::MessageTagNotSupported, unknownTags->mid(0, MostTagsNamed).join('\n'));
        return DEV_STATUS_EXCEPTION;
    }
    call.own.channelInfo.clear();
    for (const OPCUAChannelInfo& channel : settings.readChannels) {
        for (const QString& name : ExpandChannelNames(NamesOf({channel}))) {
            DeviceChannelInfo& info = call.own.channelInfo.emplace_back(MakeChannelInfo(name, channel.unit));
            info.decimals = channel.decimals;
        }
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.inUse && SessionOf(call.device))
        return DEV_STATUS_CONTINUE;
    FreeScanRecords(call.own);
    if (OpenDevice(call.index, OpenForMeasurement) != OpenResult::Ok || !SessionOf(call.device))
        return DEV_STATUS_ERROR;
    const OPCUADeviceInfo& settings = SettingsOf(call.own);
    SessionOf(call.device)->Prepare(settings);
    AllocateScanRecords(call.own, static_cast<int>(settings.ChannelNames().size()));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::GetData(const DriverCall& call)
{
    OPCUASession* session = SessionOf(call.device);
    if (!session)
        return DEV_STATUS_ERROR;
    const DeviceStatus status = StepPoll(call, *session);
    // A connection that is closed after each scan gives outputs no other chance.
    if (status == DEV_STATUS_DONE && (session->TakeAnotherWrite() || call.device.autoRun.openOnDemand != 0))
        session->WriteOutputs(call.index);
    return status;
}

DriverAnswer OpcUADriver::EndMeasurement(const DriverCall& call)
{
    DropSession(call);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer OpcUADriver::ListDigitalOutputs(const DriverCall& call)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    RegisterDigitalTwins(call.index, static_cast<int>(SettingsOf(call.own).writeChannels.size()));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::ListAnalogOutputs(const DriverCall& call)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    int number = 0;
    for (const OPCUAChannelInfo& channel : SettingsOf(call.own).writeChannels) {
        AnalogOutputInfo output = MakeAnalogOutput(call.index, number++, channel.name);
        output.outputKind = channel.outputKind;
        output.takesText = channel.TakesText();
        AddAnalogOutput(std::move(output));
    }
    call.own.analogOutputCount = number;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::SwitchDigitalOutputs(const DriverCall& call)
{
    if (!call.device.inUse)
        return DEV_STATUS_CONTINUE;
    if (call.device.serverLost)
        return DEV_STATUS_ERROR;
    return SwitchAnalogTwins(call) ? WriteOutputValue(call) : DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::WriteOutputValue(const DriverCall& call)
{
    if (call.device.serverLost || !call.device.inUse || call.device.suspendAtStart != SuspendMode::Running)
        return DEV_STATUS_CONTINUE;
    if (call.device.lastStatus == DEV_STATUS_ERROR)
        return DEV_STATUS_ERROR;
    const std::scoped_lock lock(sessionMutex);
    if (OPCUASession* session = SessionOf(call.device))
        session->WriteOutputs(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OpcUADriver::OtherCommand(const DriverCall& call)
{
    const OPCUADeviceInfo& settings = SettingsOf(call.own);
    if (call.block.code == DEV_CMD_SETUP_ITEMS) {
        for (const OPCUAChannelInfo& channel : settings.readChannels)
            call.own.setupItems += QStringList(channel.ValueCount(), channel.tag);
        return DEV_STATUS_CONTINUE;
    }
    if (call.block.code == DEV_CMD_DOWNLOAD) {
        if (const std::shared_ptr<opcua::Session> session = BorrowSession(call.device, settings.access))
            CountHistory(*session, settings);
        return DEV_STATUS_CONTINUE;
    }
    return NotHandled;
}
