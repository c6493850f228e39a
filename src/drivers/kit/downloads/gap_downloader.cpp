#include "drivers/kit/downloads/gap_downloader.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "drivers/kit/texts.h"
#include "engine/devices/config/device_gap_file.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xnet.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/settings/program/settings.h"
#include "platform/process.h"

#include <condition_variable>
#include <map>

using namespace std::chrono_literals;

namespace {

constexpr int GapTraceCategory = 141;
constexpr auto PassPause = 1s;
constexpr auto ManualDownloadWait = 10s;
constexpr auto StopCheckPause = 10ms;
/// A fetch that has not ended by then hangs in a read, and loses its connection.
constexpr auto StopGrace = 2s;
constexpr auto LongestStop = 8s;
constexpr int MostPieces = 1000;
constexpr double Percent = 100;

/// Filled at start-up. It outlives the drivers, which are destroyed at the program's exit.
std::map<DeviceType, GapDownloader*>& Downloaders()
{
    static auto& downloaders = *new std::map<DeviceType, GapDownloader*>;
    return downloaders;
}

void TraceGap(const char* what, const DeviceGapInfo& gap)
{
    TraceCategory(GapTraceCategory,
                  Format("%s: %s-%s ET: %s", GetDevice(gap.deviceIndex).name, FormatDateTime(gap.start),
                         FormatDateTime(gap.end), FormatDateTime(gap.sortTime)),
                  what);
}

void QueueOnce(const DeviceGapInfo& gap)
{
    const auto isSame = [&gap](const DeviceGapInfo& other) {
        return other.deviceIndex == gap.deviceIndex && other.start == gap.start && other.end == gap.end;
    };
    if (std::ranges::any_of(QueuedDeviceGaps(), isSame))
        return;
    QueueDeviceGap(gap);
    TraceGap("Add to gap filling queue", gap);
}

} // namespace

bool IsDeviceMemoryAwaited(int deviceIndex)
{
    const GapFillingSettings gaps = Settings()->gapFilling;
    return gaps.afterReconnect &&
           (gaps.afterRestartWithoutData || gaps.dailyDataCheck || HasLeftDeviceGaps(deviceIndex));
}

bool GapFetch::IsCancelled() const
{
    return m_stop.stop_requested() || std::ranges::count(QueuedDeviceGaps(), gap.id, &DeviceGapInfo::id) == 0;
}

void GapFetch::ShowProgress(double done, double total) const
{
    GetDevice(gap.deviceIndex).downloadProgress =
        total > 0 ? static_cast<int>(std::clamp(done / total * Percent, 1.0, Percent)) : 0;
}

GapDownloader::GapDownloader(std::vector<DeviceType> types, GapRules rules)
    : m_types(std::move(types)), m_rules(std::move(rules))
{
    for (const DeviceType type : m_types)
        Downloaders()[type] = this;
}

GapDownloader::~GapDownloader()
{
    std::erase_if(Downloaders(), [this](const auto& entry) { return entry.second == this; });
}

GapDownloader* GapDownloader::Of(DeviceType type)
{
    const auto found = Downloaders().find(type);
    return found == Downloaders().end() ? nullptr : found->second;
}

void GapDownloader::Queue(int deviceIndex, TimeRange gap, double delay)
{
    double due = GetLocalTimeSeconds() + delay;
    for (int piece = 1;; ++piece, due += m_rules.pieceSpacing) {
        const bool isLast =
            m_rules.longestPiece <= 0 || !(gap.last - gap.first > m_rules.longestPiece) || piece == MostPieces;
        const double end = isLast ? gap.last : gap.first + m_rules.longestPiece;
        const double earliest = m_rules.delayAfterEnd > 0 ? end + m_rules.delayAfterEnd : 0;
        QueueOnce({.deviceIndex = deviceIndex, .start = gap.first, .end = end, .sortTime = std::max(due, earliest)});
        if (isLast)
            break;
        gap.first = end;
    }
    const std::scoped_lock lock(m_threadMutex);
    if (!m_thread.joinable())
        m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

bool GapDownloader::HasGaps(int deviceIndex) const
{
    return std::ranges::any_of(QueuedDeviceGaps(), [&](const DeviceGapInfo& gap) {
        return Serves(gap) && (gap.deviceIndex == deviceIndex || GetDevice(gap.deviceIndex).errorStart == 0);
    });
}

void GapDownloader::RunPass(const std::stop_token& stop)
{
    const std::unique_lock lock(m_fetchMutex, PassPause);
    if (lock)
        FollowClock();
    const std::optional<DeviceGapInfo> gap = lock ? FindDueGap() : std::nullopt;
    if (!gap)
        return;
    DeviceInterfaceData& device = GetDevice(gap->deviceIndex);
    TraceGap("Starting auto gap filling", *gap);
    m_fetchingDevice = gap->deviceIndex;
    device.gapActive = true;
    const bool isAway = device.errorStart != 0;
    const GapFetch fetch(*gap, stop);
    const GapOutcome outcome = Guarded(
        "GapDownloader", [&] { return fetch.IsCancelled() ? GapOutcome::Postponed : m_rules.fetch(fetch); },
        GapOutcome::Failed);
    device.gapActive = false;
    device.downloadProgress = 0;
    // Another outage may outlast all attempts.
    Requeue(*gap, isAway && outcome == GapOutcome::Failed ? GapOutcome::Postponed : outcome);
    m_lastFetchEnd = GetPerformanceSeconds();
    m_fetchingDevice = NoDevice;
}

std::unique_lock<std::timed_mutex> GapDownloader::HoldForManualDownload(bool quiet)
{
    std::unique_lock lock(m_fetchMutex, ManualDownloadWait);
    if (!lock && !quiet)
        ServiceMessage(text::AutomaticDownloadRunning);
    return lock;
}

void GapDownloader::MeasurementEnds(int deviceIndex)
{
    if (m_rules.endsWithMeasurement)
        DropGaps(deviceIndex);
}

void GapDownloader::DropGaps(int deviceIndex)
{
    for (const DeviceGapInfo& gap : QueuedDeviceGaps()) {
        if (gap.deviceIndex == deviceIndex)
            RemoveDeviceGapById(gap.id);
    }
    AwaitFetchOf(deviceIndex);
}

void GapDownloader::Stop()
{
    std::jthread thread;
    {
        const std::scoped_lock lock(m_threadMutex);
        thread.swap(m_thread);
    }
    thread.request_stop();
    if (const int deviceIndex = m_fetchingDevice; deviceIndex != NoDevice)
        AwaitFetchOf(deviceIndex);
}

bool GapDownloader::Serves(const DeviceGapInfo& gap) const
{
    return IsConfiguredDevice(gap.deviceIndex) && std::ranges::count(m_types, GetDevice(gap.deviceIndex).type) > 0;
}

/// A clock that is set back must not turn a delay of minutes into days, after which the memory may have lost the gap.
void GapDownloader::FollowClock()
{
    const double offset = GetLocalTimeSeconds() - GetPerformanceSeconds();
    const double step = offset - std::exchange(m_clockOffset, offset).value_or(offset);
    if (step > -SecondsPerMinute)
        return;
    for (DeviceGapInfo& gap : QueuedDeviceGaps()) {
        gap.sortTime += step;
        if (Serves(gap))
            UpdateDeviceGap(gap);
    }
}

std::optional<DeviceGapInfo> GapDownloader::FindDueGap() const
{
    const bool rests = m_lastFetchEnd && GetPerformanceSeconds() - *m_lastFetchEnd < m_rules.restBetweenGaps;
    if (rests || Connected<MeasurementControl>().IsStartingUnattended())
        return std::nullopt;
    for (const DeviceGapInfo& gap : QueuedDeviceGaps()) {
        if (Serves(gap) && gap.sortTime <= GetLocalTimeSeconds() && GetDevice(gap.deviceIndex).requestBusy == 0)
            return gap;
    }
    return std::nullopt;
}

void GapDownloader::Requeue(DeviceGapInfo gap, GapOutcome outcome) const
{
    if (outcome == GapOutcome::Failed)
        TraceGap("Download error", gap);
    if (outcome == GapOutcome::Done || (outcome == GapOutcome::Failed && gap.state++ >= m_rules.repeats)) {
        RemoveDeviceGapById(gap.id);
        return;
    }
    gap.sortTime = GetLocalTimeSeconds() + m_rules.retryDelay;
    if (UpdateDeviceGap(gap))
        TraceGap("Add(2) to gap filling queue", gap);
}

void GapDownloader::AwaitFetchOf(int deviceIndex) const
{
    for (auto waited = 0ms; m_fetchingDevice == deviceIndex && waited < LongestStop; waited += StopCheckPause) {
        if (const std::shared_ptr<XNet> link = waited == StopGrace ? GetDeviceNetConnection(deviceIndex) : nullptr)
            link->Interrupt();
        std::this_thread::sleep_for(StopCheckPause);
    }
}

void GapDownloader::Run(const std::stop_token& stop)
{
    platform::SetThreadName("GapDownload");
    platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
    WriteTrace(QString::number(platform::ThreadId()), m_rules.threadName + "ID", TraceFlag::Always);
    std::mutex pauseMutex;
    std::unique_lock pauseLock(pauseMutex);
    std::condition_variable_any pause;
    while (!pause.wait_for(pauseLock, stop, PassPause, [&] { return stop.stop_requested(); })) {
        SaveDeviceGaps();
        RunPass(stop);
    }
}
