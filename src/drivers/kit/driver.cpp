#include "drivers/kit/driver.h"

#include "drivers/kit/device_jobs.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/stepped_poll.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/table/device_table.h"

Driver::Driver(QString name, std::vector<DeviceType> types) : m_name(std::move(name)), m_types(std::move(types)) {}

Driver::~Driver() = default;

void Driver::EnableGapDownloads(GapRules rules)
{
    m_gaps = std::make_unique<GapDownloader>(m_types, std::move(rules));
}

void Driver::Process(DeviceCommandBlock& block)
{
    block.status = DEV_STATUS_CONTINUE;
    const DriverAnswer answer = Dispatch(block);
    block.handled = answer.has_value();
    block.status = answer.value_or(DEV_STATUS_CONTINUE);
}

DriverAnswer Driver::Dispatch(DeviceCommandBlock& block)
{
    if (block.code == DEV_CMD_INIT_DRIVER) {
        for (const DeviceType type : m_types)
            ClaimDeviceType(type, block.parameter);
        return DEV_STATUS_CONTINUE;
    }
    if (block.deviceIndex < 0)
        return TypeCommand(block);
    const DriverCall call(block.deviceIndex, GetDevice(block.deviceIndex), block);
    StopBackgroundWork(call);
    return DispatchToDevice(call);
}

/// Before the commands that take away what other threads work with.
void Driver::StopBackgroundWork(const DriverCall& call)
{
    const DeviceCommand code = call.block.code;
    if (m_gaps && code == DEV_CMD_END_MEASUREMENT)
        m_gaps->MeasurementEnds(call.index);
    else if (m_gaps && code == DEV_CMD_FREE_DEVICE_DATA)
        m_gaps->DropGaps(call.index);
    else if (m_gaps && code == DEV_CMD_SHUTDOWN)
        m_gaps->Stop();
    // A second project prepares a device that is measuring already, and changes nothing.
    const bool preparesAnew = code == DEV_CMD_PREPARE_MEASUREMENT && !call.device.inUse;
    if (preparesAnew || code == DEV_CMD_END_MEASUREMENT || code == DEV_CMD_FREE_DEVICE_DATA || code == DEV_CMD_SHUTDOWN)
        FinishDeviceJob(call.index);
    if (code == DEV_CMD_CLOSE)
        SetLoginDue(call.index, false);
}

DriverAnswer Driver::LogInNowOrLater(const DriverCall& call)
{
    const bool reconnecting = call.device.openState == OpenState::Blocked && call.device.reconnectFailTime != 0;
    if (m_hasLogin && reconnecting && dynamic_cast<const SteppedPoll*>(call.device.driverRuntime.get())) {
        SetLoginDue(call.index, true);
        return DEV_STATUS_CONTINUE;
    }
    const DriverAnswer answer = Login(call);
    if (answer)
        m_hasLogin = true;
    if (answer.value_or(DEV_STATUS_CONTINUE) == DEV_STATUS_CONTINUE)
        SetLoginDue(call.index, false);
    return answer;
}

DriverAnswer Driver::DispatchToDevice(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_GET_DATA:
        return GetData(call);
    case DEV_CMD_GET_DEVICE_INFO:
        return GetDeviceInfo(call);
    case DEV_CMD_PREPARE_MEASUREMENT:
        return PrepareMeasurement(call);
    case DEV_CMD_END_MEASUREMENT:
        return EndMeasurement(call);
    case DEV_CMD_KEEP_ALIVE:
        return IsDeviceJobRunning(call.index) || IsLoginDue(call.index) ? DEV_STATUS_CONTINUE : KeepAlive(call);
    case DEV_CMD_GET_CHANNEL_NAMES:
        call.own.suspendSupported = true;
        return GetChannelNames(call);
    case DEV_CMD_TEST_DEVICE:
        return TestDevice(call);
    case DEV_CMD_OPEN:
        return Open(call);
    case DEV_CMD_LOGIN:
        return LogInNowOrLater(call);
    case DEV_CMD_CLOSE:
        return Close(call);
    case DEV_CMD_SET_DEFAULTS:
        return SetDefaults(call);
    case DEV_CMD_FREE_DEVICE_DATA:
        return FreeDeviceData(call);
    case DEV_CMD_READ_LOCAL_CONFIG:
        return ReadLocalConfig(call);
    case DEV_CMD_WRITE_LOCAL_CONFIG:
        return WriteLocalConfig(call);
    case DEV_CMD_GET_DI_NAMES:
        return ListDigitalInputs(call);
    case DEV_CMD_READ_DIGITAL_INPUTS:
        return ReadDigitalInputs(call);
    case DEV_CMD_GET_DO_NAMES:
        return ListDigitalOutputs(call);
    case DEV_CMD_SET_DIGITAL_OUTPUTS:
        return SwitchDigitalOutputs(call);
    case DEV_CMD_GET_AO_NAMES:
        return ListAnalogOutputs(call);
    case DEV_CMD_WRITE_OUTPUT_VALUE:
        return WriteOutputValue(call);
    case DEV_CMD_WRITE_OUTPUTS:
        return WriteOutputs(call);
    case DEV_CMD_COPY_SETTINGS:
        return CopySettings(call, GetDevice(call.block.parameter));
    default:
        const DriverAnswer answer = OtherCommand(call);
        return answer ? answer : RunDriverDialog(call);
    }
}

int RegisterDriver(std::shared_ptr<Driver> driver)
{
    return RegisterDriver({[driver](DeviceCommandBlock& block) { driver->Process(block); }, driver->Name()});
}
