#pragma once

#include "drivers/file_import/file_collector.h"
#include "engine/devices/table/scan_record.h"

#include <atomic>
#include <mutex>
#include <thread>

/// The worker of one file-import device, with the scan records that it holds for the measurement. A cycle waits for
/// one file of each source and imports them; the next begins only when all its scans have been handed over.
class FDThread : public DriverData {
public:
    /// Begins a measurement, without a thread yet. The scans that the last one has left come first.
    void Prepare(int deviceIndex, const FileDriverSettings& settings);
    void Start();
    /// Waits for an import that is under way.
    void Stop();
    /// One turn of the thread, which never waits for files.
    void RunPass(const std::stop_token& stop = {});

    /// Copies the next scan. False when there is none; a polled device has asked for cycles then. Measurement thread.
    bool TakeScan(ScanRecord record);

private:
    void Run(const std::stop_token& stop);
    bool AnnounceWaitingScans();
    void RunCycleStep(const std::stop_token& stop);

    // Set while no thread runs.
    int m_deviceIndex = 0;
    bool m_trigger = false;
    std::size_t m_recordSize = 0;

    // The thread's own. Times are precise seconds.
    std::optional<FileCollector> m_collector;
    double m_nextLook = 0;
    std::optional<double> m_waitingSince;

    std::atomic<bool> m_request = false;
    std::mutex m_mutex;
    PendingScans m_scans; ///< Without records when no scan is ready.
    /// The thread's while no scan is ready, else under the mutex.
    std::optional<PendingScansFile> m_store;

    std::jthread m_thread;
};
