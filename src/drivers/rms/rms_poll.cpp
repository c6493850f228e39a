#include "drivers/rms/rms_poll.h"

#include "common/time/clock.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/rms/rms_logger.h"
#include "drivers/rms/rms_reports.h"
#include "engine/devices/commands/command_processor.h"

namespace {

constexpr int LongestReply = 127;
constexpr int LeastData = 15;
constexpr QByteArrayView ReplyStart("\x00\x01\x00\x00", 4);
constexpr int FunctionPosition = 7;
constexpr int ValuePositions[] = {17, 23};
constexpr int ValueSize = 4;

} // namespace

RMSPoll::RMSPoll(int sampleInterval) : m_sampleInterval(sampleInterval), m_start(GetLocalTimeSeconds()) {}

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
    for (int channel = 1; const int position : ValuePositions) {
        if (position + ValueSize <= size) {
            const DeviceScanValue value = DecodeRMSValue(data.sliced(position, ValueSize));
            SetScanValue(record, channel, value.status, value.value);
        }
        ++channel;
    }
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
