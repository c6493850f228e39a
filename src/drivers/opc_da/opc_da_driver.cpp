#include "drivers/opc_da/opc_da_driver.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/system/pass_thread.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/opc/texts.h"
#include "drivers/opc_da/opc_da_connection.h"
#include "drivers/opc_da/texts.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/messages/messages.h"

namespace {

constexpr int ComputerNameLength = 100;

enum PollStep : int {
    NewRead = 0, ///< As the measurement thread presets it.
    PollFinished = 1,
    AwaitReply = 2,
};

/// What a device holds in a measurement. A call that hangs in the server keeps the connection, but nobody else.
struct OPCRuntime : DriverData {
    explicit OPCRuntime(const std::shared_ptr<OPCConnection>& newConnection)
        : connection(newConnection),
          thread("OPCMainThread", std::chrono::milliseconds(0),
                 [newConnection](const std::stop_token& stop) { newConnection->RunPass(stop); })
    {
        thread.Start();
    }
    ~OPCRuntime() override { connection->WaitForDisconnect(); }

    const std::shared_ptr<OPCConnection> connection;
    PassThread thread;
};

OPCRuntime* RuntimeOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<OPCRuntime*>(device.driverRuntime.get());
}

DeviceStatus FinishPoll(const DriverCall& call, DeviceStatus status)
{
    call.own.pollStep = PollFinished;
    return status;
}

/// Nothing when the user cancels.
std::optional<std::vector<OPCServerListInfo>> FindServers()
{
    switch (ShowRequestDialog(text::ZelkMessage, "OPC Server?", text::Local, text::RemoteServer)) {
    case REQ_YES: {
        const WaitCursor waitCursor;
        return OPCListLocalServers();
    }
    case REQ_NO: {
        const QString computer = ShowInputWindow({text::Server, ComputerNameLength}).value_or("");
        if (computer.isEmpty())
            return std::nullopt;
        const WaitCursor waitCursor;
        return OPCListRemoteServers(computer);
    }
    default:
        return std::nullopt;
    }
}

std::optional<OPCServerAccess> ChooseServer()
{
    const std::optional<std::vector<OPCServerListInfo>> servers = FindServers();
    if (!servers)
        return std::nullopt;
    if (servers->empty()) {
        ServiceMessage(text::NoOpcServerFound);
        return std::nullopt;
    }
    QStringList labels;
    for (const OPCServerListInfo& server : *servers)
        labels += server.Label();
    const int choice = RunSelectionWindow(labels);
    if (choice < 0)
        return std::nullopt;
    const std::optional<OPCServerAccess> access = AccessTo((*servers)[choice]);
    if (!access)
        ServiceMessage(text::CannotConnectToOpcServer);
    return access;
}

} // namespace

std::shared_ptr<OPCConnection> OPCDriver::ConnectionOf(const DeviceInterfaceData& device)
{
    const std::scoped_lock lock(m_connectionMutex);
    const OPCRuntime* runtime = RuntimeOf(device);
    return runtime ? runtime->connection : nullptr;
}

void OPCDriver::DropConnection(const DriverCall& call)
{
    std::unique_ptr<DriverData> ending; // its leave-taking needs no lock
    const std::scoped_lock lock(m_connectionMutex);
    ending = std::move(call.own.driverRuntime);
}

void OPCDriver::OPCStartReconnect(int device)
{
    if (const std::shared_ptr<OPCConnection> connection = ConnectionOf(GetDevice(device)))
        connection->StartReconnect();
}

/// A copy gets its server from the original.
DriverAnswer OPCDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    const std::optional<OPCServerAccess> access =
        call.block.parameter == 1 ? std::optional(OPCServerAccess()) : ChooseServer();
    if (!access)
        return DEV_STATUS_EXCEPTION;
    DriverWithSettings::SetDefaults(call);
    SettingsOf(call.own).access = *access;
    call.ChangeSettings().channels = 0;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::GetChannelNames(const DriverCall& call)
{
    call.own.scanChannelCount = call.device.channels;
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    call.own.testFree = true;
    return PublishNumberedChannels(call);
}

DriverAnswer OPCDriver::TestDevice(const DriverCall& call)
{
    if (OPCServer::CreateForUser(call.index, SettingsOf(call.own).access))
        return DEV_STATUS_CONTINUE;
    SetLastDeviceError(LoadResourceText(text::CannotConnectToOpcServer));
    return DEV_STATUS_REFUSED;
}

DriverAnswer OPCDriver::GetDeviceInfo(const DriverCall& call)
{
    WriteTrace("OPC-GDI1");
    if (!call.device.deviceInfoRead)
        MakeNumberedChannelTable(call);
    WriteTrace("OPC-GDI2");
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.inUse && RuntimeOf(call.device))
        return DEV_STATUS_CONTINUE;
    DropConnection(call);
    const OPCDeviceSettings& settings = SettingsOf(call.own);
    auto runtime = std::make_unique<OPCRuntime>(std::make_shared<OPCConnection>(call.index, settings));
    if (!runtime->connection->WaitForConnect() || OpenDevice(call.index, OpenForMeasurement) != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    AllocateScanRecords(call.own, static_cast<int>(settings.readItems.size()));
    const std::scoped_lock lock(m_connectionMutex);
    call.own.driverRuntime = std::move(runtime);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus OPCDriver::Deliver(const DriverCall& call, OPCConnection& connection)
{
    const ScanRecord record = GetScanRecord(call.own, 0);
    const OPCConnection::Delivery delivery = connection.StoreValues(record, SettingsOf(call.own).latest);
    if (delivery.isBadQualityNew) {
        call.own.messageCode = static_cast<int>(MessageKind::DeviceReportsError);
        call.own.messageText = "QUALITY: BAD";
    }
    if (connection.IsSynchronous() && !delivery.hasValue && call.device.scanChannelCount > 0)
        return DEV_STATUS_ERROR;
    SetScanTime(record, GetLocalTimeSeconds());
    call.own.scanCount = 1;
    if (connection.TakeAnotherWrite())
        connection.StartWrite();
    return DEV_STATUS_DONE;
}

DriverAnswer OPCDriver::GetData(const DriverCall& call)
{
    const std::shared_ptr<OPCConnection> connection = ConnectionOf(call.device);
    if (!connection)
        return DEV_STATUS_ERROR;
    switch (call.device.pollStep) {
    case NewRead:
        if (call.device.serverLost || connection->IsReconnecting())
            return FinishPoll(call, DEV_STATUS_ERROR);
        connection->StartRead();
        call.own.pollStep = AwaitReply;
        call.own.requestTime = GetLocalTimeSeconds();
        return DEV_STATUS_BUSY;
    case AwaitReply:
        if (const OPCConnection::ReadState state = connection->GetReadState(); state == OPCConnection::ReadState::Done)
            return FinishPoll(call, Deliver(call, *connection));
        else if (state == OPCConnection::ReadState::Failed)
            return FinishPoll(call, DEV_STATUS_ERROR);
        if (GetLocalTimeSeconds() - call.device.requestTime <= call.device.timeout)
            return DEV_STATUS_BUSY;
        WriteTrace("Data timeout", call.device.name);
        return FinishPoll(call, DEV_STATUS_ERROR);
    default:
        return DEV_STATUS_BUSY;
    }
}

DriverAnswer OPCDriver::EndMeasurement(const DriverCall& call)
{
    DropConnection(call);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer OPCDriver::ListDigitalInputs(const DriverCall& call)
{
    int number = 0;
    for (const OPCChannelInfo& item : SettingsOf(call.own).readItems) {
        DigitalInputInfo input = MakeDigitalInput(call.index, number++);
        input.name = Format("%s: %s", call.device.name, item.itemId);
        RegisterDigitalInput(std::move(input));
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::ReadDigitalInputs(const DriverCall& call)
{
    return ReadInputsOfChannels(call);
}

DriverAnswer OPCDriver::ListDigitalOutputs(const DriverCall& call)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    RegisterDigitalTwins(call.index, static_cast<int>(SettingsOf(call.own).writeItems.size()));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::ListAnalogOutputs(const DriverCall& call)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    int number = 0;
    for (const OPCChannelInfo& item : SettingsOf(call.own).writeItems) {
        AnalogOutputInfo output = MakeAnalogOutput(call.index, number, QString::number(number + 1));
        output.outputKind = item.dataType;
        output.takesText = item.TakesText();
        AddAnalogOutput(std::move(output));
        ++number;
    }
    call.own.analogOutputCount = number;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::SwitchDigitalOutputs(const DriverCall& call)
{
    const std::shared_ptr<OPCConnection> connection = ConnectionOf(call.device);
    if (!call.device.inUse || !connection)
        return DEV_STATUS_CONTINUE;
    // Also while the server is away, which gets them when it is back.
    const bool switched = SwitchAnalogTwins(call);
    if (call.device.serverLost || connection->IsReconnecting())
        return DEV_STATUS_ERROR;
    return switched ? WriteOutputValue(call) : DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::WriteOutputValue(const DriverCall& call)
{
    const std::shared_ptr<OPCConnection> connection = ConnectionOf(call.device);
    if (!connection || call.device.serverLost || !call.device.inUse ||
        call.device.suspendAtStart != SuspendMode::Running)
        return DEV_STATUS_CONTINUE;
    if (connection->IsReconnecting() || call.device.lastStatus == DEV_STATUS_ERROR)
        return DEV_STATUS_ERROR;
    connection->StartWrite();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer OPCDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code != DEV_CMD_SETUP_ITEMS)
        return NotHandled;
    call.own.setupItems += ItemIdsOf(SettingsOf(call.own).readItems);
    return DEV_STATUS_CONTINUE;
}
