#include "devices/drivers/file_import/fd_thread.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "devices/core/commands/device_wide_commands.h"
#include "platform/process.h"

#include <algorithm>
#include <condition_variable>

namespace {

constexpr std::chrono::milliseconds PassPause{100};
constexpr double LookSeconds = 5;
constexpr double LongestWaitSeconds = 60;
constexpr double TriggerCycleSeconds = 30;

void NotifyNewDeviceData(int index)
{
    NotifyImageReady(index, NoDevice);
}

} // namespace

void FDThread::Prepare(int deviceIndex, const FileDriverSettings& settings)
{
    Stop();
    DeviceInterfaceData& device = GetDevice(deviceIndex);
    const std::size_t recordSize = ScanRecordSize(std::max(device.channels, 0));
    if (recordSize != m_recordSize || settings.sources != m_sources)
        m_buffer.clear();
    device.dataReady = !m_buffer.empty();

    m_deviceIndex = deviceIndex;
    m_trigger = device.trigger;
    m_sources = settings.sources;
    m_recordSize = recordSize;
    m_collector.emplace(device.name, settings, std::max(device.channels, 0));
    m_nextLook = 0;
    m_waitingSince.reset();
    m_request = false;
}

void FDThread::Start()
{
    m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void FDThread::Stop()
{
    if (!m_thread.joinable())
        return;
    m_thread = {};
    const std::scoped_lock lock(m_mutex);
    if (!m_buffer.empty()) {
        WriteLogLine(Format("%s: %d imported scans are not recorded yet", GetDevice(m_deviceIndex).name,
                            static_cast<int>((m_buffer.size() - m_handedOver) / m_recordSize)));
    }
}

void FDThread::RunPass(const std::stop_token& stop)
{
    if (!AnnounceWaitingScans() && (m_trigger || m_request) && GetPerformanceSeconds() >= m_nextLook)
        RunCycleStep(stop);
}

bool FDThread::TakeScan(ScanRecord record)
{
    const std::scoped_lock lock(m_mutex);
    if (m_buffer.empty() || record.size() != m_recordSize) {
        m_request = true;
        return false;
    }
    std::copy_n(&m_buffer[m_handedOver], m_recordSize, record.begin());
    m_handedOver += m_recordSize;
    if (m_handedOver < m_buffer.size()) {
        NotifyNewDeviceData(m_deviceIndex);
    } else {
        m_buffer.clear();
        GetDevice(m_deviceIndex).dataReady = false;
    }
    return true;
}

void FDThread::Run(const std::stop_token& stop)
{
    platform::SetThreadName("FDThread");
    platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
    WriteTrace(Format("FDThreadID: %d", platform::ThreadId()));
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any pause;
    while (!stop.stop_requested()) {
        Guarded("FDThread", [&] { RunPass(stop); });
        pause.wait_for(lock, stop, PassPause, [] { return false; });
    }
}

/// False when there are none. Said again in every pass, for a project that was still starting or was paused.
bool FDThread::AnnounceWaitingScans()
{
    const std::scoped_lock lock(m_mutex);
    if (!m_buffer.empty() && m_trigger)
        NotifyNewDeviceData(m_deviceIndex);
    return !m_buffer.empty();
}

void FDThread::RunCycleStep(const std::stop_token& stop)
{
    const double now = GetPerformanceSeconds();
    m_nextLook = now + LookSeconds;
    m_waitingSince = m_waitingSince.value_or(now);
    const std::vector<FoundFile> files = m_collector->FindFiles();
    if (!m_collector->IsOneForEachSource(files) && now - *m_waitingSince < LongestWaitSeconds)
        return;

    m_waitingSince.reset();
    std::vector<std::uint8_t> records = m_collector->Collect(files, stop);
    m_nextLook = GetPerformanceSeconds() + (m_trigger ? TriggerCycleSeconds : records.empty() ? LookSeconds : 0);
    {
        const std::scoped_lock lock(m_mutex);
        m_buffer = std::move(records);
        m_handedOver = 0;
        GetDevice(m_deviceIndex).dataReady = !m_buffer.empty();
    }
    AnnounceWaitingScans();
}
