#include "drivers/rms/rms_poll.h"

#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/rms/rms_driver.h"
#include "drivers/rms/rms_logger.h"
#include "drivers/rms/rms_reports.h"
#include "engine/devices/commands/command_processor.h"

namespace {

constexpr int LongestReply = 127;
constexpr int LeastData = 15;
constexpr QByteArrayView ReplyStart("\x00\x01\x00\x00", 4);
constexpr int FunctionPosition = 7;
/// Of the code before each value.
constexpr int QuantityPositions[] = {15, 21};
constexpr int NoQuantity = 0;
constexpr int ValueOffset = 2;
constexpr int ValueSize = 4;

} // namespace

RMSPoll::RMSPoll(const RMSDeviceSettings& settings)
    : m_sampleInterval(settings.sampleInterval), m_start(GetLocalTimeSeconds())
{
}

SteppedPoll::Request RMSPoll::MakeRequest(const DriverCall&, int)
{
    keepAlive.NoteAccess();
    return {logger_frame::ValuesRequest, LongestReply};
}

SteppedPoll::Reply RMSPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record)
{
    if (received.size() < logger_frame::HeaderSize)
        return Reply::Incomplete;
    if (!received.startsWith(ReplyStart) || received[FunctionPosition] != logger_frame::ValuesRequest[FunctionPosition])
        return Reply::Misfit;
    const QByteArrayView data = received.sliced(logger_frame::HeaderSize);
    const int size = logger_frame::DataSize(received);
    if (size < LeastData)
        return Reply::Invalid;
    if (data.size() < size)
        return Reply::Incomplete;
    if (const std::optional<int> battery = TheRMSReports().BatteryLevel(call.device.serial))
        SetScanValue(record, 0, ValueStatus::Valid, static_cast<float>(*battery));
    const std::vector<int>& quantities = RMSDriver::SettingsOf(call.own).quantities;
    bool isSame = true;
    for (std::size_t channel = 1; channel < quantities.size(); ++channel) {
        const int position = QuantityPositions[channel - 1];
        if (position + ValueOffset + ValueSize > size)
            break;
        // The logger's probe can be exchanged for one that measures something else. One that is only away may come
        // back.
        if (const int quantity = static_cast<std::uint8_t>(data[position]); quantity != quantities[channel]) {
            isSame = isSame && quantity == NoQuantity;
            continue;
        }
        const DeviceScanValue value = DecodeRMSValue(data.sliced(position + ValueOffset, ValueSize));
        SetScanValue(record, static_cast<int>(channel), value.status, value.value);
    }
    KeepsSetup(call, isSame);
    return Reply::TakenLast;
}

void RMSPoll::ScanDone(const DriverCall& call)
{
    const bool hasGap = keepAlive.TakeFailure() || HasMissedScans();
    GapDownloader* const gaps = GapDownloader::Of(call.device.type);
    if (!hasGap || !gaps || !IsGapFillingAfterReconnectOn())
        return;
    // The logger stores what the gap ends with only at its next samples. Its last one before the gap stands for the
    // time until the next.
    const double delay = 2.0 * m_sampleInterval;
    const double lastData = LastDeliveryTime() > 0 ? LastDeliveryTime() : m_start;
    gaps->Queue(call.index, {lastData - m_sampleInterval, GetLocalTimeSeconds() + delay}, delay);
}
