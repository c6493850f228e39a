#include "drivers/kit/downloads/logger_download.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/texts.h"
#include "engine/devices/texts.h"
#include "engine/hooks/remote_commands.h"
#include "engine/settings/files/texts.h"
#include "engine/texts.h"

namespace {

DeviceStatus ReadAndStore(const DownloadRequest& request, const LoggerReader& reader)
{
    const auto end = [&request](DeviceStatus status, const Text& message) {
        if (!request.quiet)
            ServiceMessage(message);
        return status;
    };
    bool isCancelled = false;
    std::optional<DownloadWindow> window;
    const std::optional<qsizetype> count = reader.read(request.range, [&](double done, double total) {
        if (!window)
            window.emplace(text::GapSourceDownload, total, request.quiet);
        isCancelled = !window->Update(done);
        return !isCancelled;
    });
    window.reset();
    if (!count)
        return isCancelled ? DEV_STATUS_CANCELLED : end(DEV_STATUS_ERROR, text::DeviceNotReady);
    if (*count == 0)
        return end(DEV_STATUS_CANCELLED, text::NoDataAvailable);
    const DeviceStatus status = reader.store(request.projectPath);
    return status == DEV_STATUS_ERROR ? end(status, text::OperationFailed) : status;
}

} // namespace

bool DownloadThroughService(const DriverCall& call, const DownloadRequest& request)
{
    if (call.block.parameter == 0)
        return false;
    Connected<RemoteCommands>().ZClientDownloadServerProject(call.index, request.projectPath, request.range.first,
                                                             request.range.last);
    return true;
}

std::optional<DownloadRequest> BeginDownload(const DriverCall& call, DeviceStatus& answer)
{
    answer = DEV_STATUS_CANCELLED;
    std::optional<DownloadRequest> request = AskDownloadRequest(call);
    call.block.text.clear();
    if (!request)
        return std::nullopt;
    if (DownloadThroughService(call, *request)) {
        answer = DEV_STATUS_CONTINUE;
        return std::nullopt;
    }
    const ImportOptions options = request->quiet ? ImportOptions{IMPORT_QUIET} : ImportOptions();
    return CheckImportTarget({}, request->projectPath, options) ? request : std::nullopt;
}

DeviceStatus DownloadLoggerMemory(const DriverCall& call, GapDownloader& gaps, const LoggerReader& reader)
{
    DeviceStatus answer{};
    const std::optional<DownloadRequest> request = BeginDownload(call, answer);
    if (!request)
        return answer;
    const auto hold = gaps.HoldForManualDownload(request->quiet);
    return hold ? ReadAndStore(*request, reader) : DEV_STATUS_CANCELLED;
}
