#include "drivers/pwx700/pwx_download.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "common/time/time_zone.h"
#include "common/time/waits.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/opened_device.h"
#include "drivers/pwx700/pwx_driver.h"
#include "drivers/pwx700/pwx_link.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/ftp/texts.h"
#include "engine/hooks/remote_commands.h"
#include "engine/settings/files/texts.h"

#include <QtEndian>

#include <cmath>
#include <limits>
#include <map>

namespace {

constexpr int HeaderLines = 5;
constexpr int LeastLines = 6;
constexpr int MostRows = 1000000;
constexpr double RowsPerSecond = 200000;
constexpr int Attempts = 6;
constexpr int AttemptPauseMilliseconds = 100;
constexpr double Day = 86400;
/// The rows around a range show what the slow devices had in it.
constexpr double RowMargin = 3600;
constexpr double DownloadTimeout = 5;
constexpr double ShortestStep = 1;
constexpr double Never = std::numeric_limits<double>::infinity();

enum class Result {
    Done,
    Failed,
    Cancelled
};

/// Called after each measuring device with their number so far. False ends the download.
using Progress = std::function<bool(int done)>;

ValueStatus ClassifyStoredValue(double value)
{
    constexpr std::pair<double, ValueStatus> Marks[] = {
        {1e32, ValueStatus::Overflow}, {1e33, ValueStatus::Underflow}, {1e34, ValueStatus::NoData}};
    for (const auto& [mark, status] : Marks) {
        if (value >= 0.9 * mark && value <= 1.1 * mark)
            return status;
    }
    return value >= 9e30 ? ValueStatus::Error : ValueStatus::Valid;
}

bool TakeRow(QByteArrayView bytes, PWXRows& rows)
{
    const auto number = [&bytes](int position) {
        return qFromLittleEndian<double>(bytes.data() + position * sizeof(double));
    };
    if (!std::isfinite(number(0)) || number(0) == 0)
        return false;
    rows.times.push_back(number(0));
    for (int channel = 1; channel <= rows.channels; ++channel) {
        const double value = number(channel);
        if (std::isnan(value))
            return false;
        const ValueStatus status = ClassifyStoredValue(value);
        rows.values.push_back({status, status == ValueStatus::Valid ? static_cast<float>(value) : 0});
    }
    return true;
}

/// The range of a download is in UTC, also below.
std::optional<PWXRows> FetchRows(int index, const PWXLink& link, const PWXDeviceInfo& device, const TimeRange& range)
{
    const QStringList lines =
        link.Ask(FormatBytes("DOWNLOAD\n%s\n%f,%f", ToCodePage(device.identifier), range.first, range.last))
            .split('\n');
    if (lines.size() < LeastLines || lines[0] != "DOWNLOAD")
        return std::nullopt;
    const int count = lines[HeaderLines - 2].toInt();
    PWXRows rows{.channels = lines[HeaderLines - 1].toInt()};
    if (count < 0 || count > MostRows || rows.channels != std::ssize(device.channels))
        return std::nullopt;
    const RaisedTimeout timeout(index, count / RowsPerSecond);
    const qsizetype rowSize = static_cast<qsizetype>(sizeof(double)) * (1 + rows.channels);
    const std::optional<QByteArray> data = ReadDeviceExactly(index, rowSize * count);
    if (!data)
        return std::nullopt;
    for (int row = 0; row < count; ++row) {
        if (!TakeRow(QByteArrayView(*data).sliced(row * rowSize, rowSize), rows))
            return std::nullopt;
    }
    return rows;
}

Result DownloadPWXData(int index, const PWXLink& link, const PWXConfig& layout, const TimeRange& range,
                       const Progress& progress, PWXScans& scans)
{
    std::vector<PWXRows> rows;
    for (const PWXDeviceInfo& device : layout.devices) {
        std::optional<PWXRows> fetched =
            FetchRows(index, link, device, {range.first - RowMargin, range.last + RowMargin});
        if (!progress(static_cast<int>(rows.size()) + 1))
            return Result::Cancelled;
        if (!fetched)
            return Result::Failed;
        rows.push_back(std::move(*fetched));
    }
    scans = MergePWXRows(rows, range);
    return Result::Done;
}

/// Keeps the device from the measurement no longer than it takes.
Result DownloadWithRetries(int index, const PWXLink& link, const PWXConfig& layout, const TimeRange& range,
                           const Progress& progress, PWXScans& scans)
{
    const OpenedDevice opened(index, DownloadTimeout);
    if (!opened)
        return Result::Failed;
    Result result = Result::Failed;
    for (int attempt = 0; attempt < Attempts && result == Result::Failed; ++attempt) {
        SleepMilliseconds(attempt * AttemptPauseMilliseconds);
        result = DownloadPWXData(index, link, layout, range, progress, scans);
    }
    return result;
}

/// The names that the projects have for the logger's channels.
QStringList PWXMergeChannelNames(const PWXConfig& settings, const PWXConfig& layout)
{
    const std::vector<PWXChannelInfo> known = settings.Channels();
    const QStringList knownNames = settings.ChannelNames();
    QStringList names;
    int unknown = 0;
    for (const PWXChannelInfo& channel : layout.Channels()) {
        const auto found = std::ranges::find(known, channel.identifier, &PWXChannelInfo::identifier);
        names += found == known.end() ? Format("#U%d", ++unknown) : knownNames.at(found - known.begin());
    }
    return names;
}

/// Of the hour that the clock repeats, the range has both passes.
TimeRange ToUtc(const TimeRange& range)
{
    return {RemoveTimeZoneShift(range.first), RemoveTimeZoneShift(range.last) + SecondsToRepeatedTime(range.last)};
}

template <class Target>
bool AddScans(const PWXScans& scans, int channels, Target& target)
{
    std::vector<ScanChannelInfo> cells(channels);
    for (std::size_t scan = 0; scan < scans.times.size(); ++scan) {
        std::transform(
            scans.values.begin() + static_cast<std::ptrdiff_t>(scan * channels),
            scans.values.begin() + static_cast<std::ptrdiff_t>((scan + 1) * channels), cells.begin(),
            [](const DeviceScanValue& value) { return ScanChannelInfo::WithStatus(value.status, value.value); });
        if (!target.AddScan(scans.times[scan], cells))
            return false;
    }
    return true;
}

/// A measuring device in the course of the merge.
class MergedDevice {
public:
    explicit MergedDevice(const PWXRows& rows) : m_rows(rows), m_values(rows.channels) {}

    double FirstTime() const { return m_rows.times.empty() ? Never : m_rows.times.front(); }
    bool HasRowsLeft() const { return m_next < m_rows.times.size(); }
    /// From the next row to the one behind it, or before it.
    double Spacing() const
    {
        const std::vector<double>& times = m_rows.times;
        if (times.size() < 2 || !HasRowsLeft())
            return Never;
        const std::size_t later = std::min(m_next + 1, times.size() - 1);
        return std::abs(times[later] - times[later - 1]);
    }
    double NextTime() const { return HasRowsLeft() ? m_rows.times[m_next] : Never; }

    /// Appends its values at that time. A row may lie up to half a step ahead.
    void AddValues(double time, std::vector<DeviceScanValue>& values)
    {
        if (!HasRowsLeft()) {
            std::ranges::fill(m_values, DeviceScanValue{});
        } else if (FirstTime() <= time) {
            const double before = std::exchange(m_lastTime, NextTime());
            double latest = time + (before != 0 ? (time - before) / 2 : 0);
            // There are more rows than scans when the device stores several a second.
            for (; NextTime() <= latest; latest = time) {
                const auto row = m_rows.values.begin() + static_cast<std::ptrdiff_t>(m_next++ * m_values.size());
                std::copy_n(row, m_values.size(), m_values.begin());
            }
        }
        values.insert(values.end(), m_values.begin(), m_values.end());
    }

private:
    const PWXRows& m_rows;
    std::vector<DeviceScanValue> m_values;
    std::size_t m_next = 0;
    double m_lastTime = 0;
};

/// The default unless one occurs twice; of equals, the first.
double MostFrequentStep(const std::vector<double>& times, double interval)
{
    std::map<double, int> counts;
    for (std::size_t i = 1; i < times.size(); ++i)
        ++counts[times[i] - times[i - 1]];
    int most = 1;
    for (std::size_t i = 1; i < times.size(); ++i) {
        const double step = times[i] - times[i - 1];
        if (counts[step] > most) {
            most = counts[step];
            interval = step;
        }
    }
    return interval;
}

} // namespace

PWXScans MergePWXRows(const std::vector<PWXRows>& rows, const TimeRange& range)
{
    std::vector<MergedDevice> devices(rows.begin(), rows.end());
    std::size_t rowCount = 0;
    double time = Never;
    for (const MergedDevice& device : devices)
        time = std::min(time, device.FirstTime());
    for (const PWXRows& device : rows)
        rowCount += device.times.size();

    PWXScans scans;
    std::vector<double> times;
    while (times.size() < rowCount && std::ranges::any_of(devices, &MergedDevice::HasRowsLeft)) {
        double spacing = Never;
        for (MergedDevice& device : devices) {
            spacing = std::min(spacing, device.Spacing());
            device.AddValues(time, scans.values);
        }
        double next = Never;
        for (const MergedDevice& device : devices)
            next = std::min(next, device.NextTime());
        times.push_back(time);
        const double regular = time + std::max(spacing, ShortestStep);
        time = times.size() == 1 || spacing == Never || next > regular ? next : regular;
    }
    scans.interval = MostFrequentStep(times, scans.interval);
    const auto first = std::ranges::lower_bound(times, range.first);
    const auto end = std::ranges::upper_bound(first, times.end(), range.last);
    const auto channels = std::ssize(scans.values) / std::max<std::ptrdiff_t>(std::ssize(times), 1);
    scans.values.erase(scans.values.begin() + (end - times.begin()) * channels, scans.values.end());
    scans.values.erase(scans.values.begin(), scans.values.begin() + (first - times.begin()) * channels);
    std::transform(first, end, std::back_inserter(scans.times), AddTimeZoneShift);
    return scans;
}

namespace {

/// The measurement had to do without the device during a long download. What it missed is a gap of its own, which
/// takes no time worth mentioning, and so has no further one behind it.
void QueueOwnGap(const GapFetch& fetch, double begin)
{
    constexpr double ShortestFollowedGap = 500;
    constexpr double ShortestAbsence = 0.5;
    constexpr double Lead = 120;
    constexpr double Delay = 10;
    const double end = GetLocalTimeSeconds();
    if (!fetch.IsCancelled() && fetch.gap.end - fetch.gap.start >= ShortestFollowedGap &&
        end - begin >= ShortestAbsence)
        GapDownloader::Of(DeviceType::PWX700)->Queue(fetch.gap.deviceIndex, {begin - Lead, end + 1}, Delay);
}

} // namespace

GapOutcome FetchPWXGap(const GapFetch& fetch)
{
    const double begin = GetLocalTimeSeconds();
    const int index = fetch.gap.deviceIndex;
    const PWXConfig settings = PWXDriver::SettingsOf(GetDevice(index));
    const PWXLink link(index, settings.login);
    std::optional<PWXConfig> layout;
    {
        const OpenedDevice opened(index);
        if (!opened)
            return GapOutcome::Postponed;
        layout = link.ReadLoggerInfo();
    }
    if (!layout || layout->devices.empty())
        return GapOutcome::Failed;
    const auto progress = [&](int done) {
        fetch.ShowProgress(done, static_cast<double>(layout->devices.size()));
        return !fetch.IsCancelled();
    };
    PWXScans scans;
    if (DownloadWithRetries(index, link, *layout, ToUtc({fetch.gap.start, fetch.gap.end}), progress, scans) !=
        Result::Done)
        return GapOutcome::Failed;
    GapScans gap(PWXMergeChannelNames(settings, *layout));
    if (!AddScans(scans, layout->ChannelCount(), gap) || !gap.Deliver(index, scans.interval, layout->serial))
        return GapOutcome::Failed;
    QueueOwnGap(fetch, begin);
    return GapOutcome::Done;
}

namespace {

/// Without a message, so that a remote client's request opens no window that somebody must close.
void ReportBrokenDownload(bool quiet)
{
    const QString message = "The download broke off. The project holds the scans that had been read.";
    if (quiet)
        CollectedMessages() += message;
    else
        ServiceMessageText(message);
}

DeviceStatus ReportNoData(bool quiet)
{
    if (!quiet)
        ServiceMessage(text::NoDataAvailable);
    return DEV_STATUS_CANCELLED;
}

DeviceStatus Download(const DriverCall& call, const PWXConfig& settings, const DownloadRequest& request)
{
    const auto [start, end] = std::pair(request.range.first, request.range.last);
    WriteTrace(Format("PWX Download: %s - %s", FormatDateTime(start), FormatDateTime(end)));
    const TimeRange utc = ToUtc(request.range);
    WriteTrace(Format("PWX Download: UTC %f - %f", utc.first, utc.last));

    const PWXLink link(call.index, settings.login);
    const std::optional<PWXConfig> layout = [&] {
        const OpenedDevice opened(call.index, DownloadTimeout);
        return opened ? link.ReadLoggerInfo() : std::nullopt;
    }();
    if (!layout)
        return DEV_STATUS_ERROR;
    std::vector<ImportChannelInfo> channels;
    for (const QString& name : PWXMergeChannelNames(settings, *layout))
        channels.push_back({.channelName = name.left(MaxChannelTextLength), .decimals = 1});
    if (channels.empty())
        return ReportNoData(request.quiet);

    DownloadedProject project(request.projectPath, {IMPORT_QUIET, IMPORT_NO_PROGRESS});
    if (!project.Begin(channels, 0))
        return DEV_STATUS_ERROR;
    std::optional<DownloadWindow> window(
        std::in_place, text::Downloading,
        std::max((end - start) / Day, 1.0) * static_cast<double>(layout->devices.size()), request.quiet);
    int done = 0;
    const auto progress = [&](int) { return window->Update(++done); };
    PWXScans scans;
    double interval = scans.interval;
    Result result = Result::Done;
    for (double from = utc.first; from < utc.last && result == Result::Done;) {
        const double to = std::min(from + Day, utc.last);
        result = DownloadWithRetries(call.index, link, *layout, {from, to}, progress, scans);
        if (result == Result::Done && !AddScans(scans, layout->ChannelCount(), project))
            return DEV_STATUS_ERROR;
        // A day with hardly any scans does not tell it.
        if (scans.times.size() > 2)
            interval = scans.interval;
        from = std::nextafter(to, Never);
    }
    window.reset();
    if (result == Result::Cancelled)
        return DEV_STATUS_CANCELLED;
    if (project.ScanCount() == 0)
        return result == Result::Done ? ReportNoData(request.quiet) : DEV_STATUS_ERROR;
    if (result == Result::Failed)
        ReportBrokenDownload(request.quiet);
    return project.FinishDownload(call, interval, layout->serial);
}

} // namespace

DeviceStatus DownloadFromPWX(const DriverCall& call, const PWXConfig& settings, GapDownloader& gaps)
{
    const std::optional<DownloadRequest> request = AskDownloadRequest(call);
    call.block.text.clear();
    if (!request)
        return DEV_STATUS_CANCELLED;
    // The service has the logger.
    if (call.block.parameter != 0) {
        Connected<RemoteCommands>().ZClientDownloadServerProject(call.index, request->projectPath, request->range.first,
                                                                 request->range.last);
        return DEV_STATUS_CONTINUE;
    }
    const auto hold = gaps.HoldForManualDownload(request->quiet);
    const ImportOptions options = request->quiet ? ImportOptions{IMPORT_QUIET} : ImportOptions();
    if (!hold || !CheckImportTarget({}, request->projectPath, options))
        return DEV_STATUS_CANCELLED;
    const DeviceStatus status = Download(call, settings, *request);
    if (status == DEV_STATUS_ERROR && !request->quiet)
        ServiceMessage(text::OperationFailed);
    return status;
}
