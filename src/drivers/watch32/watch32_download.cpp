#include "drivers/watch32/watch32_download.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/time_zone.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/downloads/logger_download.h"
#include "drivers/kit/opened_device.h"
#include "drivers/umb/umb_frame.h"
#include "drivers/watch32/watch32_memory.h"
#include "drivers/watch32/watch32_station.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/files/texts.h"
#include "engine/texts.h"

#include <QScopeGuard>
#include <QtEndian>

namespace {

constexpr double DownloadTimeout = 30;
constexpr auto MemoryCommand = static_cast<UMBCommand>(36);
constexpr int LeastFrame = 9;

struct Fetched {
    enum class End {
        Complete,
        BrokenOff,
        Cancelled,
        NoAnswer
    };

    End end = End::NoAnswer;
    std::vector<Watch32DownloadScan> scans = {};
};

/// Nothing without a sound reply.
std::optional<QByteArray> Exchange(int index, const QByteArray& request)
{
    FlushDeviceInput(index);
    if (!WriteDeviceBytes(index, MakeUMBFrame(0, 0, MemoryCommand, request), true))
        return std::nullopt;
    std::optional<QByteArray> frame = ReadDeviceExactly(index, LeastFrame);
    const qsizetype size = frame ? ReadUMBReply(*frame, MemoryCommand).size : 0;
    const std::optional<QByteArray> rest =
        size > LeastFrame ? ReadDeviceExactly(index, size - LeastFrame) : std::nullopt;
    if (!rest)
        return std::nullopt;
    *frame += *rest;
    const UMBReply reply = ReadUMBReply(*frame, MemoryCommand);
    return reply.state == UMBReplyState::Complete ? std::optional(reply.payload.toByteArray()) : std::nullopt;
}

QByteArray MakeRangeRequest(TimeRange range)
{
    constexpr char StartDownload = 0x10;
    QByteArray request(10, '\0');
    request[0] = StartDownload;
    qToLittleEndian(static_cast<qint32>(RemoveTimeZoneShift(range.first)), request.data() + 1);
    // Of the hour that the clock repeats, the range has both passes.
    qToLittleEndian(static_cast<qint32>(RemoveTimeZoneShift(range.last) + SecondsToRepeatedTime(range.last)),
                    request.data() + 5);
    return request;
}

Fetched FetchScans(int index, const DownloadRequest& request)
{
    using enum Fetched::End;
    const OpenedDevice opened(index, DownloadTimeout);
    if (!opened)
        return {};
    const auto logOut = qScopeGuard([index] { LogOutOfWatch32(index); });
    std::optional<MessageWindow> preparing;
    if (!request.quiet)
        preparing.emplace(text::ZelkServiceMessage, text::PreparingDevice);
    const std::optional<QByteArray> head = Exchange(index, MakeRangeRequest(request.range));
    preparing.reset();
    const std::optional<int> blocks = head ? ParseWatch32BlockCount(*head) : std::nullopt;
    if (!blocks)
        return {};

    Fetched fetched{Complete};
    std::optional<DownloadWindow> window;
    if (*blocks > 0)
        window.emplace(text::GapSourceDownload, *blocks - 1, request.quiet);
    const QByteArray nextBlock = QByteArray::fromHex("2001");
    for (int number = 0; number < *blocks; ++number) {
        const std::optional<QByteArray> payload = Exchange(index, nextBlock);
        std::optional<Watch32Block> block = payload ? ParseWatch32Block(*payload) : std::nullopt;
        if (!block) {
            fetched.end = BrokenOff;
            break;
        }
        std::ranges::move(block->scans, std::back_inserter(fetched.scans));
        if (window && !window->Update(block->position)) {
            fetched.end = Cancelled;
            break;
        }
        if (block->isLast)
            break;
    }
    return fetched;
}

/// Of all good values, in the order of their first appearance.
std::vector<int> CodesOf(const std::vector<Watch32DownloadScan>& scans)
{
    std::vector<int> codes;
    for (const Watch32DownloadScan& scan : scans) {
        for (const Watch32DownloadChannel& channel : scan.channels) {
            if (channel.value.IsValid() && std::ranges::count(codes, channel.code) == 0)
                codes.push_back(channel.code);
        }
    }
    return codes;
}

DeviceStatus MakeProject(const DriverCall& call, const QString& path, const std::vector<Watch32DownloadScan>& scans,
                         const std::vector<int>& codes)
{
    DownloadedProject target(path, {IMPORT_QUIET, IMPORT_NO_PROGRESS});
    std::vector<ImportChannelInfo> channels;
    for (const int code : codes)
        channels.push_back({.channelName = Watch32ChannelCodeName(code), .decimals = 1});
    if (!target.Begin(channels, 0))
        return DEV_STATUS_ERROR;
    std::vector<ScanChannelInfo> cells(codes.size());
    for (const Watch32DownloadScan& scan : scans) {
        for (std::size_t column = 0; column < codes.size(); ++column) {
            const auto channel = std::ranges::find(scan.channels, codes[column], &Watch32DownloadChannel::code);
            cells[column] =
                channel == scan.channels.end() ? ScanChannelInfo::WithStatus(ValueStatus::NoData) : channel->value;
        }
        if (!target.AddScan(scan.time, cells))
            return DEV_STATUS_ERROR;
    }
    const std::optional<Watch32Settings> station = ReadWatch32Configuration(call.index);
    return target.FinishDownload(call, std::nullopt, station ? station->serial : QString());
}

} // namespace

DeviceStatus DownloadWatch32Memory(const DriverCall& call)
{
    DeviceStatus answer{};
    const std::optional<DownloadRequest> request = BeginDownload(call, answer);
    if (!request)
        return answer;
    if (!CheckDeviceCommunication(call.index, request->quiet ? TestReport::Never : TestReport::OnFailure))
        return DEV_STATUS_CANCELLED;
    const Fetched fetched = FetchScans(call.index, *request);
    if (fetched.end == Fetched::End::Cancelled)
        return DEV_STATUS_CANCELLED;
    const std::vector<int> codes = CodesOf(fetched.scans);
    const bool isComplete = fetched.end == Fetched::End::Complete;
    const DeviceStatus status = !codes.empty() ? MakeProject(call, request->projectPath, fetched.scans, codes)
                                : isComplete   ? DEV_STATUS_CANCELLED
                                               : DEV_STATUS_ERROR;
    if (request->quiet)
        return status;
    if (status == DEV_STATUS_ERROR)
        ServiceMessage(text::OperationFailed);
    else if (codes.empty())
        ServiceMessage(text::NoDataAvailable);
    else if (!isComplete)
        ServiceMessageText("The download broke off. The project holds the scans that had been read.");
    return status;
}
