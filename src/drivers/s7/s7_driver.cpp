#include "drivers/s7/s7_driver.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/opened_device.h"
#include "drivers/s7/s7_session.h"
#include "drivers/s7/s7_values.h"
#include "engine/devices/last_device_error.h"

namespace {

enum PollStep : int {
    SendRead = 0, ///< As the measurement thread presets it.
    AwaitReply = 1,
    PollFinished = 2,
};

S7Session* SessionOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<S7Session*>(device.driverRuntime.get());
}

s7::ConnectOptions ConnectOptionsOf(const DeviceInterfaceData& device, const S7DeviceInfo& settings)
{
    constexpr int NewFamilySlot = 1;
    constexpr double LongestTimeout = 60;
    const std::chrono::duration<double> limit(std::clamp(device.timeout.load(), 0.0, LongestTimeout));
    return {.host = device.netAddress,
            .ownAddress = settings.cpuType == S7CpuType::S7_1500 ? settings.ownAddress.trimmed() : QString(),
            .slot = settings.IsNewFamily() ? NewFamilySlot : settings.cpuSlot,
            .limit = std::chrono::ceil<std::chrono::milliseconds>(limit)};
}

DeviceStatus FailWith(const QString& reason)
{
    SetLastDeviceError(reason);
    return DEV_STATUS_ERROR;
}

bool HasTimedOut(const DeviceInterfaceData& device)
{
    return GetLocalTimeSeconds() - device.requestTime > device.timeout;
}

DeviceStatus FinishPoll(const DriverCall& call, DeviceStatus status)
{
    call.own.pollStep = PollFinished;
    call.own.scanCount = status == DEV_STATUS_DONE;
    return status;
}

DeviceStatus RetryOrFail(const DriverCall& call, S7Session& session)
{
    if (call.own.retryCount++ < call.device.retries) {
        call.own.pollStep = SendRead;
        call.own.requestTime = GetLocalTimeSeconds();
        return DEV_STATUS_BUSY;
    }
    session.ReconnectLater();
    return FinishPoll(call, DEV_STATUS_ERROR);
}

DeviceStatus StartRead(const DriverCall& call, S7Session& session)
{
    if (!session.HasTriedToConnect())
        return HasTimedOut(call.device) ? FinishPoll(call, DEV_STATUS_ERROR) : DEV_STATUS_BUSY;
    if (!session.IsConnected())
        return FinishPoll(call, DEV_STATUS_ERROR);
    session.StartRead();
    call.own.pollStep = AwaitReply;
    call.own.requestTime = GetLocalTimeSeconds();
    return DEV_STATUS_BUSY;
}

DeviceStatus AwaitValues(const DriverCall& call, S7Session& session)
{
    const S7Session::TaskState state = session.ReadState();
    if (state == S7Session::TaskState::Pending && !HasTimedOut(call.device))
        return DEV_STATUS_BUSY;
    if (state != S7Session::TaskState::Done)
        return RetryOrFail(call, session);
    const ScanRecord record = GetScanRecord(call.own, 0);
    session.StoreValues(record, S7Driver::SettingsOf(call.own).latest);
    SetScanTime(record, GetLocalTimeSeconds());
    return FinishPoll(call, DEV_STATUS_DONE);
}

/// All that the job still has to write. `hasMisfit` tells that a value does not fit its variable.
std::vector<s7::WriteItem> TakeItems(const S7Channels& channels, DeviceOutputInfo& job, bool& hasMisfit)
{
    std::vector<s7::WriteItem> items;
    const auto add = [&](int number, float value) {
        if (number < 0 || number >= std::ssize(channels))
            return;
        if (std::optional<s7::WriteItem> item = EncodeS7Output(channels[number], value)) {
            items.push_back(std::move(*item));
        } else {
            WriteTrace(Format("Output %d cannot take %g", number + 1, value), "S7_CMD_WRITE_DATA");
            hasMisfit = true;
        }
    };
    if (job.kind == DeviceOutputInfo::Kind::Digital) {
        for (; const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job); ++job.position)
            add(output->outputNumber, output->on);
    } else {
        for (; const AnalogOutputItem* output = CurrentAnalogItem(job); ++job.position)
            add(output->outputNumber, output->value);
    }
    return items;
}

} // namespace

DriverAnswer S7Driver::SetDefaults(const DriverCall& call)
{
    DriverWithSettings::SetDefaults(call);
    SettingsOf(call.own).readChannels.resize(1);
    call.ChangeSettings().interfaceType = InterfaceType::ETHERNET;
    call.ChangeSettings().channels = 1;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer S7Driver::GetChannelNames(const DriverCall& call)
{
    call.ChangeSettings().channels = static_cast<int>(SettingsOf(call.own).readChannels.size());
    return PublishNumberedChannels(call);
}

DriverAnswer S7Driver::Open(const DriverCall& call)
{
    const S7DeviceInfo& settings = SettingsOf(call.own);
    if (call.device.interfaceType != InterfaceType::ETHERNET || settings.protocol != S7Protocol::TcpIp)
        return FailWith("Only the protocol TCPIP on Ethernet is available for S7 PLCs. Adapters for MPI, NetLink and "
                        "USB are not supported.");
    // A measurement that closes the device after each scan keeps its session.
    if (S7Session* session = SessionOf(call.device)) {
        session->BeginOpen();
        return DEV_STATUS_CONTINUE;
    }
    auto session =
        std::make_unique<S7Session>(call.index, ConnectOptionsOf(call.device, settings), settings.writeChannels);
    // Outputs outside a measurement open the device too, perhaps on the measurement thread. Their job waits for the
    // connection.
    const bool isForOutputs = call.device.busyMark && !call.device.inUse;
    if (!isForOutputs && !session->WaitForConnect())
        return FailWith(session->Error());
    call.own.driverRuntime = std::move(session);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer S7Driver::Close(const DriverCall& call)
{
    if (S7Session* session = SessionOf(call.device); session && call.device.inUse)
        session->BeginClose();
    else
        call.own.driverRuntime.reset();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer S7Driver::TestDevice(const DriverCall& call)
{
    const OpenedDevice opened(call.index);
    S7Session* session = SessionOf(call.device);
    if (!opened || !session)
        return opened ? DEV_STATUS_ERROR : opened.FailureStatus();
    session->BeginOpen();
    if (!session->WaitForConnect())
        return FailWith(session->Error());
    QString error;
    const bool answers = session->Run([&error](s7::Client& client) {
        const s7::Place anywhere;
        std::vector<std::uint8_t> bytes;
        std::vector<s7::ItemResult> results;
        const bool hasAnswer = client.Read({&anywhere, 1}, bytes, results);
        error = client.Error();
        return hasAnswer;
    });
    return answers ? DEV_STATUS_CONTINUE : FailWith(error);
}

DriverAnswer S7Driver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    S7Session* session = SessionOf(call.device);
    if (!opened || !session)
        return opened ? DEV_STATUS_ERROR : opened.FailureStatus();
    if (!session->WaitForConnect())
        return FailWith(session->Error());
    const S7DeviceInfo& settings = SettingsOf(call.own);
    QString serial;
    if (!settings.IsNewFamily()) {
        session->Run([&serial](s7::Client& client) {
            serial = client.ReadSerialNumber().value_or("");
            return true;
        });
    }
    call.ChangeSettings().serial = serial;
    MakeNumberedChannelTable(call);
    for (std::size_t index = 0; index < std::min(call.device.channelInfo.size(), settings.readChannels.size());
         ++index) {
        DeviceChannelInfo& info = call.own.channelInfo[index];
        info.decimals = settings.readChannels[index].decimals;
        info.unit = settings.readChannels[index].unit.left(MaxChannelTextLength);
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer S7Driver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.inUse && SessionOf(call.device))
        return DEV_STATUS_CONTINUE;
    FreeScanRecords(call.own);
    const S7DeviceInfo& settings = SettingsOf(call.own);
    const DeviceStatus status = OpenWithScanRecords(call, {.channels = static_cast<int>(settings.readChannels.size())});
    S7Session* session = SessionOf(call.device);
    // An output may just have opened the device.
    if (status != DEV_STATUS_CONTINUE || !session || !session->WaitForConnect())
        return DEV_STATUS_ERROR;
    session->Prepare(settings);
    if (!settings.IsNewFamily()) {
        session->Start([](s7::Client& client) {
            const bool isSet = client.SetClock(SplitTimeValue(GetLocalTimeSeconds()));
            if (!isSet)
                WriteTrace(client.Error(), "S7 clock");
            return isSet;
        });
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer S7Driver::GetData(const DriverCall& call)
{
    S7Session* session = SessionOf(call.device);
    if (!session)
        return DEV_STATUS_ERROR;
    switch (call.device.pollStep) {
    case SendRead:
        return StartRead(call, *session);
    case AwaitReply:
        return AwaitValues(call, *session);
    default:
        return DEV_STATUS_BUSY;
    }
}

DriverAnswer S7Driver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer S7Driver::ListDigitalOutputs(const DriverCall& call)
{
    const S7Channels& channels = SettingsOf(call.own).writeChannels;
    for (int number = 0; call.device.active && number < std::ssize(channels); ++number) {
        if (channels[number].isDigitalOutput)
            RegisterDigitalOutput(MakeDigitalOutput(call.index, number));
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer S7Driver::ListAnalogOutputs(const DriverCall& call)
{
    if (!call.device.active)
        return DEV_STATUS_CONTINUE;
    const S7Channels& channels = SettingsOf(call.own).writeChannels;
    call.own.analogOutputCount = 0;
    for (int number = 0; number < std::ssize(channels); ++number) {
        if (!channels[number].isDigitalOutput) {
            AddAnalogOutput(MakeAnalogOutput(call.index, number, Format("AO%d", number + 1)));
            ++call.own.analogOutputCount;
        }
    }
    return DEV_STATUS_CONTINUE;
}

OutputProgress S7Driver::StepOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    S7Session* session = SessionOf(call.device);
    if (!session || call.device.EffectiveSuspendMode() != SuspendMode::Running)
        return OutputProgress::Failed;
    if (!job.awaitingAnswer) {
        bool hasMisfit = false;
        std::vector<s7::WriteItem> items = TakeItems(session->Outputs(), job, hasMisfit);
        if (items.empty())
            return hasMisfit ? OutputProgress::Refused : OutputProgress::Finished;
        session->StartWrite(std::move(items), hasMisfit);
        job.awaitingAnswer = true;
        return OutputProgress::Running;
    }
    // The client keeps to the time-out by itself.
    switch (session->WriteState()) {
    case S7Session::TaskState::Pending:
        return OutputProgress::Running;
    case S7Session::TaskState::Done:
        return OutputProgress::Finished;
    default:
        return session->IsConnected() ? OutputProgress::Refused : OutputProgress::Failed;
    }
}

DriverAnswer S7Driver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_ITEMS:
        call.own.setupItems += SettingsOf(call.own).ItemTags();
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_RECONNECT:
        if (S7Session* session = SessionOf(call.device))
            session->ReconnectLater();
        return static_cast<DeviceStatus>(OpenResult::NotPossible);
    default:
        return NotHandled;
    }
}
