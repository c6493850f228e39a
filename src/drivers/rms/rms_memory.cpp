#include "drivers/rms/rms_memory.h"

#include "common/log/service_message.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/downloads/logger_download.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/rms/rms_driver.h"
#include "drivers/rms/rms_logger.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr double DownloadTimeout = 5;
constexpr double LeastProjectInterval = 10;

/// The memory does not hold the battery's level.
std::vector<ScanChannelInfo> CellsOf(const RMSSample& sample, qsizetype count)
{
    std::vector<ScanChannelInfo> cells;
    for (const DeviceScanValue& value : sample.values)
        cells.push_back(ScanChannelInfo::WithStatus(value.status, value.value));
    cells.resize(count, ScanChannelInfo::WithStatus(ValueStatus::NoData));
    return cells;
}

DeviceStatus MakeProject(const DriverCall& call, const QString& path, const RMSInformation& information,
                         const std::vector<RMSSample>& samples)
{
    RMSDeviceSettings logger;
    logger.quantities = information.quantities;
    std::vector<ImportChannelInfo> channels;
    for (const RMSChannel& channel : logger.Channels(DeviceType::RMSLOGL)) {
        if (channel.quantity != RMSBattery)
            channels.push_back({.unit = RMSQuantityUnit(channel.quantity),
                                .channelName = channel.name,
                                .decimals = RMSDriver::Decimals});
    }
    DownloadedProject target(path);
    if (!target.Begin(channels, 0))
        return DEV_STATUS_ERROR;
    RecordingInterval interval(LeastProjectInterval);
    for (const RMSSample& sample : samples) {
        interval.AddReading(sample.time);
        if (!target.AddScan(sample.time, CellsOf(sample, std::ssize(channels))))
            return DEV_STATUS_ERROR;
    }
    return target.FinishDownload(call, interval.Seconds(), information.serialNumber);
}

} // namespace

GapOutcome FetchRMSGap(const GapFetch& fetch)
{
    const int index = fetch.gap.deviceIndex;
    std::optional<std::vector<RMSSample>> samples;
    {
        const OpenedDevice opened(index, DownloadTimeout);
        if (!opened)
            return GapOutcome::Postponed;
        const std::optional<RMSInformation> information = ReadRMSInformation(index);
        if (!information)
            return GapOutcome::Failed;
        // Another logger has taken its place, and was elsewhere in that time.
        if (const QString serial = GetDevice(index).serial; !serial.isEmpty() && information->serialNumber != serial)
            return GapOutcome::Done;
        // The memory does not tell which of its values are those of the probe before.
        if (information->quantities != RMSDriver::SettingsOf(GetDevice(index)).quantities)
            return GapOutcome::Done;
        samples = ReadRMSSamples(index, {fetch.gap.start, fetch.gap.end}, [&fetch](double done, double total) {
            fetch.ShowProgress(done, total);
            return !fetch.IsCancelled();
        });
    }
    if (!samples)
        return GapOutcome::Failed;
    const QStringList names = GetDevice(index).channelNames.mid(1);
    if (names.isEmpty())
        return GapOutcome::Done;
    GapScans scans(names);
    for (const RMSSample& sample : *samples)
        scans.AddScan(sample.time, CellsOf(sample, names.size()));
    return scans.Deliver(index) ? GapOutcome::Done : GapOutcome::Failed;
}

DeviceStatus DownloadRMSMemory(const DriverCall& call, GapDownloader& gaps)
{
    const bool quiet = !call.block.text.isEmpty();
    if (gaps.HasGaps(call.index)) {
        if (!quiet)
            ServiceMessage(text::AutomaticDownloadRunning);
        call.block.text.clear();
        return DEV_STATUS_CANCELLED;
    }
    std::optional<RMSInformation> information;
    std::vector<RMSSample> samples;
    const auto read = [&](TimeRange range, const DownloadProgress& progress) -> std::optional<qsizetype> {
        const OpenedDevice opened(call.index, DownloadTimeout);
        information = opened ? ReadRMSInformation(call.index) : std::nullopt;
        auto found = information ? ReadRMSSamples(call.index, range, progress) : std::nullopt;
        if (!found)
            return std::nullopt;
        samples = std::move(*found);
        return std::ssize(samples);
    };
    return DownloadLoggerMemory(
        call, gaps, {read, [&](const QString& path) { return MakeProject(call, path, *information, samples); }});
}
