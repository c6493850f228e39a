#pragma once

// Filling the gaps of running projects from a device's memory. The gaps wait in the program's one queue
// (device_gaps.h), where the download list shows and removes them.

#include "common/time/calendar.h"
#include "engine/devices/table/device_gaps.h"

#include <functional>
#include <mutex>
#include <thread>

/// One attempt at one gap.
class GapFetch {
public:
    GapFetch(const DeviceGapInfo& queued, std::stop_token stop) : gap(queued), m_stop(std::move(stop)) {}

    /// The user has removed the gap, or its measurement or the program ends. Ask after every exchange.
    bool IsCancelled() const;
    /// For the status bar.
    void ShowProgress(double done, double total) const;

    const DeviceGapInfo gap;

private:
    std::stop_token m_stop;
};

enum class GapOutcome {
    Done,      ///< Also when the memory has nothing for it.
    Failed,    ///< Uses up an attempt.
    Postponed, ///< Tried again without that, as for a device that is not open.
};

struct GapRules {
    QString threadName; ///< "PWXThread"
    /// On the download thread. It takes the device with an `OpenedDevice` and ends with `GapScans::Deliver`.
    std::function<GapOutcome(const GapFetch&)> fetch;
    int repeats = 20;                ///< After the first failure; then the gap is dropped.
    double retryDelay = 300;         ///< Seconds.
    double restBetweenGaps = 0;      ///< Seconds.
    double delayAfterEnd = 0;        ///< No gap is fetched until so many seconds behind its end.
    double longestPiece = 0;         ///< Seconds; a longer gap is queued in pieces. 0: whole.
    double pieceSpacing = 0;         ///< Seconds between the due times of the pieces.
    bool endsWithMeasurement = true; ///< The end of a device's measurement drops its gaps.
};

/// For the start of a measurement: whether the device's memory is needed for the time since the last one, or for a gap
/// that the program's last run has left. A recording that is restarted now would lose them.
bool IsDeviceMemoryAwaited(int deviceIndex);

/// The download thread of one driver; see `Driver::EnableGapDownloads`. Any thread.
class GapDownloader {
public:
    GapDownloader(std::vector<DeviceType> types, GapRules rules);
    ~GapDownloader();

    /// The downloader of the driver of that type, or null. For polls, which do not know their driver, and for tests.
    static GapDownloader* Of(DeviceType type);

    /// Due after `delay` seconds. A gap that is queued already is not queued again. Starts the thread.
    void Queue(int deviceIndex, TimeRange gap, double delay);
    /// While there are any, a device's memory is not to be read or changed otherwise. Those of another device that is
    /// away do not count, as they may wait for months.
    bool HasGaps(int deviceIndex) const;
    /// What the thread does once a second: fetches the first gap that is due.
    void RunPass(const std::stop_token& stop = {});

    /// For a download by the user: waits ten seconds for a running fetch, and keeps the thread off while the lock
    /// lives. A lock that is false was refused, with a message unless `quiet`.
    [[nodiscard]] std::unique_lock<std::timed_mutex> HoldForManualDownload(bool quiet);

    // `Driver` calls these. They return within seconds.
    void MeasurementEnds(int deviceIndex);
    void DropGaps(int deviceIndex);
    void Stop();

private:
    bool Serves(const DeviceGapInfo& gap) const;
    void FollowClock();
    std::optional<DeviceGapInfo> FindDueGap() const;
    void Requeue(DeviceGapInfo gap, GapOutcome outcome) const;
    void AwaitFetchOf(int deviceIndex) const;
    void Run(const std::stop_token& stop);

    const std::vector<DeviceType> m_types;
    const GapRules m_rules;
    std::timed_mutex m_fetchMutex;
    std::atomic<int> m_fetchingDevice = -1;
    std::optional<double> m_clockOffset; ///< the clock less the precise seconds, as of the last pass
    std::optional<double> m_lastFetchEnd;
    std::mutex m_threadMutex;
    std::jthread m_thread;
};
