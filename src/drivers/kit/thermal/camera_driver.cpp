#include "drivers/kit/thermal/camera_driver.h"

#include "common/numbers/numeric.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "drivers/kit/thermal/ir_recorder.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/table/device_table.h"

namespace {

/// A `pollStep`, as is `ScanDelivered`.
constexpr int ImageRequested = 2;

RecordingTarget TargetOf(const DeviceCommandBlock& block)
{
    return {block.project, block.fileName};
}

QString TextOf(const CameraSettings& settings)
{
    LocalLinesWriter writer;
    settings.Write(writer);
    return FromStoredText(writer.Bytes());
}

} // namespace

std::vector<DeviceChannelInfo> CameraFunctions::ChannelsOf(const CameraSettings& settings) const
{
    std::vector<DeviceChannelInfo> channels;
    for (int zone = 0; zone < std::ssize(settings.image.zones); ++zone) {
        if (!settings.image.IsMeasuringZone(zone))
            continue;
        channels.push_back(MakeChannelInfo(Format("Z%d", zone + 1), settings.image.temperatureUnit));
        channels.back().decimals = 1;
    }
    return channels;
}

void CameraFunctions::WriteValues(CameraSession& session, ScanRecord record) const
{
    int channel = 0;
    for (const ZoneValue& zone : session.ZoneValues())
        SetScanValue(record, channel++, zone.status, zone.value);
}

bool CameraFunctions::HasSameImages(const CameraSettings& settings, const CameraSettings& other) const
{
    return settings.image.width == other.image.width && settings.image.height == other.image.height;
}

CameraSession* CameraFunctions::SessionOf(const DriverState& own)
{
    return dynamic_cast<CameraSession*>(own.driverRuntime.get());
}

DriverAnswer CameraFunctions::NameChannels(const DriverCall& call)
{
    const std::vector<DeviceChannelInfo> channels = ChannelsOf(CameraSettingsOf(call.own));
    call.ChangeSettings().channels = static_cast<int>(channels.size());
    call.own.channelNames.clear();
    for (const DeviceChannelInfo& channel : channels)
        call.own.channelNames += channel.name;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::DescribeChannels(const DriverCall& call)
{
    const CameraSettings& settings = CameraSettingsOf(call.own);
    if (!call.device.deviceInfoRead)
        call.own.channelInfo = ChannelsOf(settings);
    call.block.text = TextOf(settings);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::Prepare(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && SessionOf(call.own))
        return DEV_STATUS_CONTINUE;
    // A window that is open gives the camera back, and goes on with the images of the measurement.
    if (const auto view = m_views.find(call.index); view != m_views.end() && view->second.session) {
        view->second.session.reset();
        CloseDevice(call.index);
    }
    CameraSettings& settings = CameraSettingsOf(call.own);
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    std::unique_ptr<FrameSource> source = OpenSource(call, settings);
    if (!source || settings.image.FrameSize() == 0) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    settings.image.deviceIndex = call.index;
    call.own.driverRuntime = std::make_unique<CameraSession>(settings.image, std::move(source));
    // Some cameras tell only now what their images are like, and a recording can be continued only with such images.
    GetDevice(call.index).deviceInfoText = TextOf(settings);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::Poll(const DriverCall& call)
{
    CameraSession* const session = SessionOf(call.own);
    if (!session)
        return DEV_STATUS_ERROR;
    if (call.device.pollStep == ScanDelivered)
        return DEV_STATUS_CONTINUE;
    if (call.device.pollStep != ImageRequested) {
        session->Request();
        call.own.pollStep = ImageRequested;
    }
    const DeviceStatus status = session->Take(call.device.timeout);
    if (status != DEV_STATUS_DONE)
        return status;

    const ScanRecord record = GetScanRecord(call.own, 0);
    if (record.empty())
        return DEV_STATUS_ERROR;
    SetScanTime(record, session->Frame().time);
    WriteValues(*session, record);
    call.own.scanCount = 1;
    call.own.pollStep = ScanDelivered;
    return DEV_STATUS_DONE;
}

DriverAnswer CameraFunctions::ServeImages(const DriverCall& call)
{
    DeviceCommandBlock& block = call.block;
    const std::shared_ptr<IRRecorder> recorder = FindRecorder(block.recorder);
    switch (block.code) {
    case DEV_CMD_IR_UPDATE_CONFIG:
        return TakeOverZones(call);
    case DEV_CMD_IR_CONNECT:
        return Connect(call);
    case DEV_CMD_IR_SET_PARAMETERS:
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_IR_GET_FRAME:
        return GetFrame(call);
    case DEV_CMD_IR_DISCONNECT:
        return Disconnect(call);

    case DEV_CMD_IR_START_RECORDING:
        return StartRecording(call);
    case DEV_CMD_IR_RECORD_FRAME:
        // After a failed poll, and while the device is suspended, the last image is an old one.
        if (const CameraSession* session = SessionOf(call.own);
            session && recorder && call.device.lastStatus == DEV_STATUS_CONTINUE) {
            session->RecordingFrame().Read([&](const ThermalFrame& frame) {
                recorder->RecordFrame(session->Image(), call.device.name, frame, block.time, TargetOf(block));
            });
        }
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_IR_RECORD_SYNC:
        if (recorder)
            recorder->Flush(TargetOf(block));
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_IR_SAVE_IMAGE:
        if (recorder)
            recorder->ChangeFile(block.fileName, block.parameter != 0, block.project);
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_IR_STOP_RECORDING:
        if (const std::shared_ptr<IRRecorder> ended = TakeRecorder(block.recorder))
            ended->Finish(block.project);
        return DEV_STATUS_CONTINUE;

    case DEV_CMD_GET_CHANNEL_RANGE:
        return AnswerRange(call);
    case DEV_CMD_IR_CHECK_SETTINGS:
        return CheckSettings(call);
    default:
        return NotHandled;
    }
}

DriverAnswer CameraFunctions::TakeOverZones(const DriverCall& call)
{
    ThermoViewSettings& image = CameraSettingsOf(call.own).image;
    if (image.zoneSaveState != ZoneSaveState::Saved)
        return DEV_STATUS_CONTINUE;
    image.zoneSaveState = ZoneSaveState::Unsaved;
    NameChannels(call);
    if (call.device.channels == 0)
        call.ChangeSettings().active = false;
    SaveCfgFile();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::Connect(const DriverCall& call)
{
    LiveView& view = m_views[call.index] = {};
    if (SessionOf(call.own))
        return DEV_STATUS_CONTINUE;
    CameraSettings& settings = CameraSettingsOf(call.own);
    std::unique_ptr<FrameSource> source;
    const bool opened = OpenDevice(call.index) == OpenResult::Ok;
    if (opened)
        source = OpenSource(call, settings);
    if (source && settings.image.FrameSize() > 0) {
        view.session = std::make_unique<CameraSession>(settings.image, std::move(source));
        if (settings.window)
            CopyImageLayout(settings.image, *settings.window);
        return DEV_STATUS_CONTINUE;
    }
    source.reset();
    m_views.erase(call.index);
    if (opened)
        CloseDevice(call.index);
    return DEV_STATUS_ERROR;
}

DriverAnswer CameraFunctions::GetFrame(const DriverCall& call)
{
    const auto found = m_views.find(call.index);
    if (found == m_views.end())
        return DEV_STATUS_ERROR;
    LiveView& view = found->second;
    if (!view.session && !SessionOf(call.own)) // The measurement that had the camera is over.
        return Connect(call) == DEV_STATUS_CONTINUE ? DEV_STATUS_BUSY : DEV_STATUS_ERROR;
    if (!view.session) {
        const std::uint64_t newest = CameraSettingsOf(call.own).image.frameBuffer->Number();
        return std::exchange(view.lastFrame, newest) == newest ? DEV_STATUS_BUSY : DEV_STATUS_DONE;
    }
    if (const ThermoViewSettings* window = CameraSettingsOf(call.own).window)
        view.session->SetZones(window->zones);
    if (!std::exchange(view.isRequested, true))
        view.session->Request();
    const DeviceStatus status = view.session->Take(call.device.timeout);
    view.isRequested = status == DEV_STATUS_BUSY;
    return status;
}

DriverAnswer CameraFunctions::Disconnect(const DriverCall& call)
{
    const auto found = m_views.find(call.index);
    if (found == m_views.end())
        return DEV_STATUS_CONTINUE;
    const bool hadCamera = found->second.session != nullptr;
    m_views.erase(found);
    if (hadCamera)
        CloseDevice(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::StartRecording(const DriverCall& call)
{
    if (CameraSettingsOf(call.own).RecordsImages())
        call.block.recorder = AddRecorder(std::make_shared<IRRecorder>(call.block.fileName, call.block.value));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::AnswerRange(const DriverCall& call)
{
    const ThermoViewSettings& image = CameraSettingsOf(call.own).image;
    if (call.block.channelRange) {
        *call.block.channelRange = {image.width,
                                    image.height,
                                    image.bytesPerPixel,
                                    static_cast<int>(image.pixelFormat),
                                    TruncateToInt(image.rangeMin),
                                    TruncateToInt(image.rangeMax)};
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CameraFunctions::CheckSettings(const DriverCall& call)
{
    const std::unique_ptr<CameraSettings> stored = ReadSettings(ToStoredText(call.block.text));
    return HasSameImages(*stored, CameraSettingsOf(call.own)) ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}
