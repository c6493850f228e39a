#include "drivers/file_import/fd_thread.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/file_import/file_driver.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/table/device_types.h"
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

std::vector<FileDriverSettings> OthersBeside(int deviceIndex)
{
    std::vector<FileDriverSettings> others;
    for (int index = 0; index < DeviceCount(); ++index) {
        if (index != deviceIndex && GetDevice(index).type == DeviceType::FILEDRV)
            others.push_back(FileDriver::SettingsOf(GetDevice(index)));
    }
    return others;
}

} // namespace

void FDThread::Prepare(int deviceIndex, const FileDriverSettings& settings)
{
    Stop();
    DeviceInterfaceData& device = GetDevice(deviceIndex);
    m_deviceIndex = deviceIndex;
    m_trigger = device.trigger;
    m_recordSize = ScanRecordSize(std::max(device.channels, 0));
    m_collector.emplace(device.name, settings, std::max(device.channels, 0), OthersBeside(deviceIndex));
    m_scans = m_store.emplace(device, settings).Load();
    m_collector->PutAwayLeftFiles(m_scans.files);
    device.dataReady = !m_scans.records.empty();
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
    if (!m_scans.records.empty()) {
        WriteLogLine(Format("%s: %d imported scans are not recorded yet", GetDevice(m_deviceIndex).name,
                            static_cast<int>((m_scans.records.size() - m_scans.handedOver) / m_recordSize)));
    }
}

void FDThread::RunPass(const std::stop_token& stop)
{
    if (!AnnounceWaitingScans() && (m_trigger || m_request) && GetPerformanceSeconds() >= m_nextLook &&
        !m_collector->AwaitsDrive())
        RunCycleStep(stop);
}

bool FDThread::TakeScan(ScanRecord record)
{
    const std::scoped_lock lock(m_mutex);
    if (m_scans.records.empty() || record.size() != m_recordSize) {
        m_request = true;
        return false;
    }
    std::copy_n(&m_scans.records[m_scans.handedOver], m_recordSize, record.begin());
    m_scans.handedOver += m_recordSize;
    if (m_scans.handedOver < m_scans.records.size()) {
        m_store->NoteHandedOver(m_scans.handedOver);
        NotifyNewDeviceData(m_deviceIndex);
    } else {
        m_scans = {};
        m_store->Remove();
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
    if (!m_scans.records.empty() && m_trigger)
        NotifyNewDeviceData(m_deviceIndex);
    return !m_scans.records.empty();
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
    PendingScans scans = m_collector->Collect(files, *m_store, stop);
    m_nextLook = GetPerformanceSeconds() + (m_trigger ? TriggerCycleSeconds : scans.records.empty() ? LookSeconds : 0);
    {
        const std::scoped_lock lock(m_mutex);
        m_scans = std::move(scans);
        GetDevice(m_deviceIndex).dataReady = !m_scans.records.empty();
    }
    AnnounceWaitingScans();
}
