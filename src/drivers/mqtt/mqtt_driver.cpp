#include "drivers/mqtt/mqtt_driver.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/mqtt/mqtt_session.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/last_device_error.h"

namespace {

constexpr char DefaultBrokerUrl[] = "ssl://192.168.0.1:8883";
constexpr double DefaultTimeoutSeconds = 120;
constexpr double ReopenGapSeconds = 1;
constexpr char TestTopic[] = "VOSTRELTESTTOPIC";

/// The reconnect thread may hold the session a little longer than the device does.
struct MQTTRuntime : DriverData {
    ~MQTTRuntime() override { session->MQTTDisconnect(); }

    std::shared_ptr<MQTTSession> session;
};

bool IsPrepared(const DeviceInterfaceData& device)
{
    return !device.scanValues.empty();
}

} // namespace

MQTTSession* MQTTDriver::SessionOf(const DeviceInterfaceData& device)
{
    const auto* runtime = dynamic_cast<const MQTTRuntime*>(device.driverRuntime.get());
    return runtime ? runtime->session.get() : nullptr;
}

DriverAnswer MQTTDriver::SetDefaults(const DriverCall& call)
{
    DriverWithSettings::SetDefaults(call);
    SettingsOf(call.own).access.brokerUrl = DefaultBrokerUrl;
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    call.ChangeSettings().timeout = DefaultTimeoutSeconds;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames();
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    call.own.reopenGap = ReopenGapSeconds;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::GetDeviceInfo(const DriverCall& call)
{
    WriteTrace("OPC-GDI1");
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    call.own.channelInfo.clear();
    const MQTTDeviceSettings& settings = SettingsOf(call.own);
    const QStringList names = settings.ChannelNames();
    const std::vector<int> nameCounts = CountExpandedNames(NamesOf(settings.readChannels));
    for (std::size_t index = 0; const MQTTChannelInfo& channel : settings.readChannels) {
        for (int left = nameCounts[index++]; left > 0; --left) {
            const QString& name = names[std::ssize(call.device.channelInfo)];
            call.own.channelInfo.emplace_back(MakeChannelInfo(name, channel.unit)).decimals = channel.decimals;
        }
    }
    call.ChangeSettings().channels = static_cast<int>(call.device.channelInfo.size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::Open(const DriverCall& call)
{
    if (!IsPrepared(call.device) || !SessionOf(call.device)) {
        const auto session = std::make_shared<MQTTSession>(call.device, SettingsOf(call.own));
        auto runtime = std::make_unique<MQTTRuntime>();
        runtime->session = session;
        call.own.driverRuntime = std::move(runtime);
        m_reconnectThread.Watch(session);
    }
    return SessionOf(call.device)->MQTTConnect() ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DriverAnswer MQTTDriver::Close(const DriverCall& call)
{
    if (MQTTSession* session = SessionOf(call.device))
        session->MQTTDisconnect();
    return DEV_STATUS_CONTINUE;
}

/// With a client of its own, which disturbs no measurement.
DriverAnswer MQTTDriver::TestDevice(const DriverCall& call)
{
    const MQTTSession* session = SessionOf(call.device);
    if (call.device.openState == OpenState::Open && session &&
        session->State() == MQTTSession::ReconnectState::Connected)
        return DEV_STATUS_CONTINUE;
    const MQTTDeviceSettings& settings = SettingsOf(call.own);
    MQTTConnection connection(call.device.name, {settings.Topics().value(0, TestTopic)}, {});
    if (connection.Connect(settings.access))
        return DEV_STATUS_CONTINUE;
    SetLastDeviceError(connection.Error());
    return DEV_STATUS_ERROR;
}

DriverAnswer MQTTDriver::PrepareMeasurement(const DriverCall& call)
{
    // The open then makes a new session, whose values are empty before the first retained message comes.
    FreeScanRecords(call.own);
    if (OpenDevice(call.index, OpenForMeasurement) != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    AllocateScanRecords(call.own, static_cast<int>(SettingsOf(call.own).ChannelNames().size()));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::GetData(const DriverCall& call)
{
    if (call.device.pollStep == ScanDelivered)
        return DEV_STATUS_BUSY;
    const MQTTSession* session = SessionOf(call.device);
    const ScanRecord record = GetScanRecord(call.own, 0);
    if (!session || record.empty() || session->State() >= MQTTSession::ReconnectState::Failing)
        return DEV_STATUS_ERROR;
    SetScanTime(record, GetLocalTimeSeconds());
    session->WriteScanValues(record);
    call.own.scanCount = 1;
    call.own.pollStep = ScanDelivered;
    return DEV_STATUS_DONE;
}

DriverAnswer MQTTDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer MQTTDriver::ListDigitalOutputs(const DriverCall& call)
{
    RegisterDigitalTwins(call.index, static_cast<int>(SettingsOf(call.own).writeChannels.size()));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::ListAnalogOutputs(const DriverCall& call)
{
    int number = 0;
    for (const MQTTChannelInfo& channel : SettingsOf(call.own).writeChannels) {
        AnalogOutputInfo output = MakeAnalogOutput(call.index, number++, channel.name);
        output.takesText = channel.type == MQTTValueType::String;
        AddAnalogOutput(std::move(output));
    }
    call.own.analogOutputCount = number;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::SwitchDigitalOutputs(const DriverCall& call)
{
    if (!call.device.inUse)
        return DEV_STATUS_CONTINUE;
    if (call.device.serverLost)
        return DEV_STATUS_ERROR;
    return SwitchAnalogTwins(call) ? WriteOutputValue(call) : DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::WriteOutputValue(const DriverCall& call)
{
    if (call.device.serverLost || !call.device.inUse || call.device.suspendAtStart != SuspendMode::Running)
        return DEV_STATUS_CONTINUE;
    if (call.device.lastStatus == DEV_STATUS_ERROR)
        return DEV_STATUS_ERROR;
    const auto outputs = AnalogOutputList();
    call.own.analogSent.clear();
    for (AnalogOutputInfo& output : outputs) {
        if (output.deviceIndex == call.index)
            output.pending = false;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MQTTDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code != DEV_CMD_SHUTDOWN)
        return NotHandled;
    m_reconnectThread.Stop();
    return DEV_STATUS_CONTINUE;
}
