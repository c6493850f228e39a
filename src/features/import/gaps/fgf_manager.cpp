#include "features/import/gaps/fgf_manager.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/system/program_state.h"
#include "common/time/time_text.h"
#include "common/time/time_zone.h"
#include "common/time/waits.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/file/project_file.h"
#include "engine/project/import/data_import.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/import/gaps/import_folder.h"
#include "platform/process.h"

#include <condition_variable>

using enum FGFRunState;
using enum FGFFileState;

namespace {

using namespace std::chrono_literals;

constexpr int FgfTraceCategory = 1100;
constexpr int MostGaps = 1000;
constexpr double GapLifeSeconds = 30.0 * SecondsPerDay;
/// The devices' files of the time before the start come late.
constexpr double FirstPassDelaySeconds = SecondsPerHour;
constexpr double PassIntervalSeconds = SecondsPerMinute;
constexpr std::chrono::milliseconds TurnInterval = 500ms, TurnIntervalWhileOff = 5s;
constexpr auto StopCheckInterval = 5ms;
constexpr auto StopLimit = 120s, StopLimitWhileOff = 5s;

bool IsSwitchedOn()
{
    return Settings()->gapFilling.fromFiles;
}

void Trace(const QString& text, const QString& module = {})
{
    TraceCategory(FgfTraceCategory, text, module);
}

void MarkStep(const char* step)
{
    TraceCategory(-FgfTraceCategory, step);
}

/// Without a serial number, any device of that type can have written the file.
bool IsWriterKnown(const FGFFileInfo& file)
{
    const auto isOfType = [&file](const DeviceInterfaceData& device) { return device.type == file.deviceType; };
    return !file.serialNumber.isEmpty() || std::ranges::count_if(ConfiguredDevices(), isOfType) == 1;
}

bool Covers(const FGFFileInfo& file, const FGFDeviceInfo& gap, TimeValue now)
{
    if (!file.isReadable || gap.serialNumber != file.serialNumber || !IsWriterKnown(file))
        return false;
    const TimeValue end = gap.gapEnd != 0 ? gap.gapEnd : now;
    // In the hour that the clock repeats, either end may be of the other pass.
    const TimeRange missing{gap.gapStart - SecondsToRepeatedTime(gap.gapStart), end + SecondsToRepeatedTime(end)};
    if (IsTraceCategoryOn(FgfTraceCategory)) {
        Trace("FGF1");
        for (const TimeValue time : {file.times.first, file.times.last, missing.first, missing.last})
            Trace(FormatDateTime(time));
        Trace(file.filePath);
    }
    return gap.deviceType == file.deviceType && file.times.first <= missing.last && missing.first <= file.times.last;
}

/// The file of a device that the program does not have may be all there is of its data.
bool IsOfOwnDevice(const FGFFileInfo& file)
{
    return file.isReadable && IsWriterKnown(file) &&
           (file.serialNumber.isEmpty() || FindDeviceBySerial(file.serialNumber) != NoDevice);
}

/// Which device wrote the file, and when.
FGFFileInfo ReadFileHeader(const QString& path)
{
    Trace(path, "FGF Start import");
    const std::int64_t size = GetFileSize64(path);
    const QString name = MakeTempFileName();
    std::shared_ptr<CProject> project = ImportDataFile(
        path, name, {IMPORT_NO_PROGRESS, IMPORT_HEADER_ONLY, IMPORT_HIDDEN_PROJECT, IMPORT_QUIET, IMPORT_FOR_GAPS});
    RemoveFile(name);
    if (!project || project->scanDevices.empty()) {
        Trace(path, "FGF Import failed");
        return {path, size};
    }
    const ScanDeviceEntry& device = project->scanDevices.front();
    const FGFFileInfo file{path, size, true, device.serialNumber, device.deviceType, project->recorded.totalRange};
    RemoveProjectDocument(project);
    Trace("FGF Time import");
    return file;
}

} // namespace

void FGFManager::Prepare()
{
    m_lastPass = GetLocalTimeSeconds() + FirstPassDelaySeconds;
    LoadBackup();
}

void FGFManager::LoadBackup()
{
    if (std::exchange(m_backupLoaded, true))
        return;
    const std::vector<FGFDeviceInfo> gaps = ReadGapBackup();
    const std::scoped_lock lock(m_lock);
    m_deviceGaps.insert(m_deviceGaps.begin(), gaps.begin(), gaps.end());
}

void FGFManager::StartImportManager()
{
    if (m_runState == FGF_RUNNING)
        return;
    // Waits for one that did not stop in time.
    m_thread = {};
    Prepare();
    m_runState = FGF_RUNNING;
    m_thread = std::jthread([this](const std::stop_token& stop) { FGFManagerThread(stop); });
}

void FGFManager::StopImportManager()
{
    if (m_runState != FGF_RUNNING)
        return;
    m_runState = FGF_STOP_REQUESTED;
    Trace("FGFM Stop");
    m_thread.request_stop();
    const auto limit = std::chrono::steady_clock::now() + (IsSwitchedOn() ? StopLimit : StopLimitWhileOff);
    while (m_runState != FGF_STOPPED && std::chrono::steady_clock::now() < limit)
        std::this_thread::sleep_for(StopCheckInterval);
    if (m_runState.exchange(FGF_STOPPED) == FGF_STOPPED)
        Trace("FGFM Stopped");
    else
        WriteTraceText("FGFM Stop Timeout");
}

void FGFManager::FGFManagerThread(const std::stop_token& stop)
{
    platform::SetThreadName("FGFManager");
    platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
    WriteTrace(QString::number(platform::ThreadId()), "FGFThreadID", TraceFlag::Always);
    TraceStep(Format("FGFThreadID: %d", platform::ThreadId()));
    std::mutex mutex;
    std::condition_variable_any timer;
    for (std::unique_lock lock(mutex); !timer.wait_for(lock, stop, IsSwitchedOn() ? TurnInterval : TurnIntervalWhileOff,
                                                       [&] { return stop.stop_requested(); });)
        Guarded("FGFManagerThread", [&] { RunTurn(stop); });
    SaveBackup();
    m_runState = FGF_STOPPED;
}

void FGFManager::RunTurn(const std::stop_token& stop)
{
    MarkStep("FGFMT1");
    const TimeValue now = GetLocalTimeSeconds();
    if (IsMasterControlOn() && m_lastPass > now)
        m_lastPass = 0;
    // The clock was set back.
    if (m_lastPass > now + FirstPassDelaySeconds)
        m_lastPass = now;
    // The companion of a service knows no gaps, and would take the files away from it.
    if (now - m_lastPass > PassIntervalSeconds && IsSwitchedOn() && !IsServiceClient()) {
        Guarded("FGFManagerThread", [&] { RunPass(stop); });
        m_lastPass = GetLocalTimeSeconds();
    }
    SaveBackup();
}

bool FGFManager::RegisterDeviceGap(int deviceIndex, bool opens, TimeValue time)
{
    if (!IsSwitchedOn() || !IsConfiguredDevice(deviceIndex))
        return false;
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    if (time == 0)
        time = device.requestTime;
    const std::scoped_lock lock(m_lock);
    if (m_deviceGaps.size() > MostGaps)
        m_deviceGaps.erase(m_deviceGaps.begin(), m_deviceGaps.end() - MostGaps);
    const auto open = std::find_if(m_deviceGaps.rbegin(), m_deviceGaps.rend(), [&](const FGFDeviceInfo& gap) {
        return gap.deviceType == device.type && gap.specifier == device.specifier && gap.gapEnd == 0;
    });
    if (opens == (open != m_deviceGaps.rend()))
        return false;
    if (opens) {
        m_deviceGaps.push_back({device.type, device.specifier, device.serial, time});
        WriteTrace(device.serial, "FGF Serial");
    } else {
        open->gapEnd = time;
    }
    m_backupDirty = true;
    return opens;
}

void FGFManager::ClearGapLists()
{
    const std::scoped_lock lock(m_lock);
    m_deviceGaps.clear();
    m_importFiles.clear();
    m_backupDirty = true;
}

void FGFManager::RunPass(const std::stop_token& stop)
{
    // One that grows without end is taken as it is. It would hold up the others at every pass.
    if (m_filesRest)
        ForgetGrownFiles();
    const std::vector<FGFFileInfo> unmatched = MatchFiles();
    MarkStep("FGFMT2");
    for (const FGFFileInfo& file : unmatched)
        MoveProcessedFile(file.filePath, IsOfOwnDevice(file));
    MarkStep("FGFMT3");
    PostNextFile();
    MarkStep("FGFMT4");

    const QStringList files = ListImportFolder();
    MarkStep("FGFMT5");
    for (const QString& file : files)
        WriteTrace(file);
    m_filesRest = files.isEmpty() || WaitUntilFilesRest(files, stop);
    MarkStep("FGFMT5");
    for (const QString& file : files) {
        if (!stop.stop_requested() && FileExists(file))
            TakeFile(file);
    }
}

void FGFManager::ForgetGrownFiles()
{
    std::unique_lock lock(m_lock);
    std::vector<FGFFileInfo> files = m_importFiles;
    lock.unlock();
    std::erase_if(files, [](const FGFFileInfo& file) {
        return file.fileState == FGF_FILE_IMPORT_POSTED || GetFileSize64(file.filePath) == file.size;
    });
    lock.lock();
    for (const FGFFileInfo& grown : files)
        std::erase_if(m_importFiles, [&grown](const FGFFileInfo& file) { return file.filePath == grown.filePath; });
}

std::vector<FGFFileInfo> FGFManager::MatchFiles()
{
    const TimeValue now = GetLocalTimeSeconds();
    const std::scoped_lock lock(m_lock);
    const TimeValue oldest = GetClockForDeletion() - GapLifeSeconds;
    if (std::erase_if(m_deviceGaps, [oldest](const FGFDeviceInfo& gap) { return gap.gapStart < oldest; }))
        m_backupDirty = true;
    for (FGFFileInfo& file : m_importFiles) {
        if (file.fileState == FGF_FILE_IMPORT_POSTED)
            continue;
        // Also one that has waited for its turn: devices may have been removed meanwhile.
        file.fileState = FGF_FILE_NEW;
        for (const FGFDeviceInfo& gap : m_deviceGaps) {
            const int device = FindDevice(gap.deviceType, gap.specifier);
            if (device < 0 || !Covers(file, gap, now))
                continue;
            file.fileState = FGF_FILE_MATCHED;
            file.deviceIndex = device;
            Trace("FGF Match");
        }
    }
    // One that cannot be read may belong to one that is yet to be imported, as the ".inf" of a VR recorder does.
    const bool importsWait =
        std::ranges::any_of(m_importFiles, [](const FGFFileInfo& file) { return file.fileState != FGF_FILE_NEW; });
    std::vector<FGFFileInfo> unmatched;
    std::ranges::copy_if(m_importFiles, std::back_inserter(unmatched), [importsWait](const FGFFileInfo& file) {
        return file.fileState == FGF_FILE_NEW && (file.isReadable || !importsWait);
    });
    return unmatched;
}

void FGFManager::PostNextFile()
{
    const std::scoped_lock lock(m_lock);
    const auto file = std::ranges::find(m_importFiles, FGF_FILE_MATCHED, &FGFFileInfo::fileState);
    if (file == m_importFiles.end())
        return;
    Trace(file->filePath, "FGF Import");
    PostCommand({.code = MF_CMD_IMPORT_FILE, .text1 = file->filePath, .value = file->deviceIndex});
    file->fileState = FGF_FILE_IMPORT_POSTED;
}

void FGFManager::TakeFile(const QString& path)
{
    Trace(path, "FGF File");
    std::unique_lock lock(m_lock);
    const bool isKnown = std::ranges::any_of(
        m_importFiles, [&](const FGFFileInfo& file) { return file.filePath.compare(path, Qt::CaseInsensitive) == 0; });
    const bool hasGaps = !m_deviceGaps.empty();
    lock.unlock();

    Trace(path, isKnown ? "FGF File processed" : "FGF File not yet processed");
    if (isKnown)
        return;
    if (!hasGaps && !Settings()->gapFilling.deleteAfterImport) {
        MoveProcessedFile(path, false);
        Trace(path, "FGF No gap");
        return;
    }
    const FGFFileInfo file = ReadFileHeader(path);
    lock.lock();
    m_importFiles.push_back(file);
}

bool FGFManager::RegisterImportedFile(CProject& imported, int device, TimeValue)
{
    if (!IsConfiguredDevice(device) || imported.scanDevices.empty())
        return false;
    // A file does not know which of the devices of its type has written it.
    const DeviceInterfaceData& writer = GetDevice(device);
    const QString serialNumber = imported.scanDevices.front().serialNumber;
    for (Channel& channel : imported.channels) {
        if (channel.settings.deviceType == writer.type)
            channel.settings.specifier = writer.specifier;
    }
    InitScanDevices(imported);
    imported.scanDevices.front().serialNumber = serialNumber;
    imported.scanDevices.front().identification = writer.deviceInfoText;
    if (SaveProjectFile(imported) != SaveResult::Saved) {
        WriteLogLine(Format("FGFManager: cannot write %s", imported.files.path));
        return false;
    }
    return AnnounceGapDataProject(imported.files.path, device);
}

void FGFManager::MoveProcessedFile(const QString& path, bool mayDelete)
{
    if (mayDelete && Settings()->gapFilling.deleteAfterImport)
        RemoveFile(path);
    else
        MoveToBackupFolder(path);
    const std::scoped_lock lock(m_lock);
    std::erase_if(m_importFiles, [&path](const FGFFileInfo& file) { return file.filePath == path; });
}

void FGFManager::SaveBackup()
{
    if (!m_backupDirty.exchange(false))
        return;
    std::unique_lock lock(m_lock);
    const std::vector<FGFDeviceInfo> gaps = m_deviceGaps;
    lock.unlock();
    constexpr char Operation[] = "FGFManager::SaveBackup";
    if (!Guarded(
            Operation, [&] { return WriteGapBackup(gaps); }, true))
        WriteLogLine(Operation);
}
