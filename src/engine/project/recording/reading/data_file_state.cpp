#include "engine/project/recording/reading/data_file_state.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/system/program_state.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/autofiles/series_order.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/recorded_blocks.h"
#include "engine/project/recording/reading/scan_decoder.h"
#include "engine/project/recording/repair/smart_repair.h"
#include "engine/project/recording/texts.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/drive_calls.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QFileInfo>
#include <QStandardPaths>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

constexpr int BlocksPerProgressStep = 1000;
/// The search of a shorter file takes a moment, and its result need not be kept.
constexpr std::int64_t BytesWorthKeeping = 4 * 1024 * 1024;

/// Tells a rewritten file from one that has only grown, since it may have as many blocks at the same times. Not all
/// drives know it.
double CreationTime(const QString& dataFile)
{
    const QString path = ApplyPathSubstitutions(dataFile);
    const auto read = [path] { return static_cast<double>(QFileInfo(path).birthTime().toMSecsSinceEpoch()); };
    return platform::CallDrive(platform::FindDrive(path), read);
}

/// Where the search of a long recording is kept for the next time the program runs. If it is lost, all is read again.
QString KeptSearchFile(const QString& dataFile)
{
    const QByteArray name = QCryptographicHash::hash(dataFile.toUtf8(), QCryptographicHash::Sha256).toHex();
    return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/zelk/sections/" + name;
}

void KeepSearch(const QString& dataFile, const SearchedSections& searched)
{
    std::vector<IndexInfo> entries{{CreationTime(dataFile), searched.blockCount}, searched.lastBlock};
    entries.insert(entries.end(), searched.segments.begin(), searched.segments.end());
    const QString file = KeptSearchFile(dataFile);
    if (EnsureDirectoryExists(file, true))
        WriteFileWithCrc(file, QByteArrayView(std::as_bytes(std::span(entries))), true);
}

SearchedSections ReadKeptSearch(const QString& dataFile)
{
    QByteArray bytes = ReadFileToBuffer(KeptSearchFile(dataFile), true);
    if (!VerifyBufferCrc(bytes, CrcCheck::Strict))
        return {};
    StripCrcTrailerFromBuffer(bytes);
    std::vector<IndexInfo> entries(bytes.size() / sizeof(IndexInfo));
    std::memcpy(entries.data(), bytes.constData(), entries.size() * sizeof(IndexInfo));
    if (entries.size() < 3 || entries[0].time != CreationTime(dataFile))
        return {};
    return {entries[0].position, entries[1], {entries.begin() + 2, entries.end()}};
}

/// Adds the project's noted starts of measurements to the sections that the file itself tells.
void AddKeptStarts(std::vector<IndexInfo>& segments, const CProject& project, BlockReader& blocks, TimeRange range)
{
    std::unique_lock lock(DataFileLock());
    const std::vector<double> starts = project.settings.measurementStarts.times;
    lock.unlock();
    const double tolerance = MeasurementStartTolerance(project);
    for (const TimeValue start : starts) {
        if (start - tolerance <= range.first || start - tolerance > range.last)
            continue;
        const std::int64_t position = blocks.Position(blocks.FindTime(start - tolerance));
        const auto place = std::ranges::lower_bound(segments, position, {}, &IndexInfo::position);
        if (place == segments.end() || place->position != position)
            segments.insert(place, {start, position});
        else
            place->time = start;
    }
}

IndexInfo StampOf(BlockReader& blocks, std::int64_t number)
{
    return {DecodeBlockTime(blocks.Format().indexType, blocks.Block(number)).time, blocks.Position(number)};
}

/// Takes over the last search of the file, if that has only grown since. Gives the first block that is left.
std::int64_t ResumeSearch(std::vector<IndexInfo>& segments, const CProject& project, BlockReader& blocks)
{
    std::unique_lock lock(DataFileLock());
    SearchedSections searched = project.recorded.searchedFiles[blocks.Path()];
    lock.unlock();
    if (searched.blockCount == 0 && blocks.Position(blocks.Count()) >= BytesWorthKeeping)
        searched = ReadKeptSearch(blocks.Path());
    if (searched.blockCount == 0 || searched.blockCount > blocks.Count() ||
        searched.segments.front().time != segments.front().time)
        return 0;
    const IndexInfo last = StampOf(blocks, searched.blockCount - 1);
    if (last.time == 0 || last.time != searched.lastBlock.time || last.position != searched.lastBlock.position)
        return 0;
    segments = searched.segments;
    return searched.blockCount;
}

void AddFlaggedBlocks(std::vector<IndexInfo>& segments, const CProject& project, BlockReader& blocks, bool showProgress)
{
    const std::int64_t first = ResumeSearch(segments, project, blocks);
    // The search takes no lock, since the caller may hold one.
    const auto search = [&](const WorkReport& report) {
        for (std::int64_t number = first; number < blocks.Count(); ++number) {
            const BlockBytes block = blocks.Block(number);
            const BlockTime stamp = DecodeBlockTime(blocks.Format().indexType, block);
            if (stamp.flags.Has(BlockFlag::SectionStart) && stamp.time != segments.front().time &&
                CheckBlockCrc(blocks.Format(), block))
                segments.push_back({stamp.time, blocks.Position(number)});
            if (number % BlocksPerProgressStep == 0)
                report(static_cast<double>(number) / static_cast<double>(blocks.Count()));
        }
    };
    const std::int64_t start = blocks.Position(first);
    const std::int64_t end = blocks.Position(blocks.Count());
    DoFileWork(showProgress ? end - start : 0, text::PreparingProject, BusyFlag::NoCancel, search);
    SearchedSections searched{blocks.Count(), StampOf(blocks, blocks.Count() - 1), segments};
    // A file that is searched in small steps while it grows is kept, too, whenever it has grown by as much.
    if (end / BytesWorthKeeping > start / BytesWorthKeeping)
        KeepSearch(blocks.Path(), searched);
    const std::scoped_lock lock(DataFileLock());
    project.recorded.searchedFiles[blocks.Path()] = std::move(searched);
}

/// Only the file that was written last can have been torn by a stop in the middle of a write.
QString LastWrittenFile(const CProject& project)
{
    if (!project.settings.autoFile.IsOn())
        return project.files.dataFile;
    const std::scoped_lock lock(AutoFileListLock());
    const std::vector<AFInfo>& list = project.autoFiles.list;
    const auto newest = std::ranges::max_element(
        list, {}, [](const AFInfo& file) { return std::tuple(file.fileTime, file.scanCount == 0, file.lastTime); });
    return newest == list.end() ? QString() : newest->path;
}

/// A service opens no project with such a file, and nobody is there to repair it.
bool RepairAfterCrash(const CProject& project)
{
    if (!(Startup()->smartRepair || IsServiceMode()) || project.IsMeasuring() || project.IsRemoteView() ||
        IsServiceClient())
        return false;
    return RepairTornEnd(project, LastWrittenFile(project));
}

void RepairWithSecondCopy(CProject& project, const QString& dataFile)
{
    if (RepairTornEnd(project, dataFile))
        UpdateDataFileInfo(project);
    if (project.settings.secondCopy.enabled) {
        const QString copy = MakeCompanionFileName(GetAdditionalSaveName(project), dataFile);
        RepairTornEnd(project, copy);
        GetDataFileTimes(project, copy); // completes its index
    }
}

void UpdateAutoFileSelection(CProject& project)
{
    AutoFileState& files = project.autoFiles;
    std::unique_lock lock(AutoFileListLock());
    const QString selected = files.selected.path;
    const bool isSelected = project.settings.autoFile.IsOn() && files.selectedIndex > 0;
    lock.unlock();
    // The measurement takes the locks to change files, and must not wait for a slow drive.
    const bool isThere = isSelected && FileExists(selected);
    const std::scoped_lock dataLock(DataFileLock());
    const std::scoped_lock listLock(AutoFileListLock());
    if (!project.settings.autoFile.IsOn()) {
        files.selectedIndex = 0;
    } else if (files.selectedIndex > 0) {
        if (isThere || !isSelected || files.selected.path != selected)
            return;
        if (!IsSamePath(files.selected.path, project.files.onlineDataFile))
            files.selectedIndex = -1;
        else
            project.run.condition.Set(ProjectState::AutoFileMissing);
    } else if (!files.list.empty()) {
        files.selected = files.list.back();
        files.selectedIndex = 1;
        MakeDataFileName(project);
    }
}

/// Relative curves count from the start of a section, and so may formulas that look beyond their own scan. The whole
/// file must be read to find those starts.
bool NeedsSections(CProject& project)
{
    return !project.settings.userCurves.empty() || !ScanDecoder(project, {}, true).OrderedChannels().empty();
}

std::vector<IndexInfo> BuildSegments(const CProject& project, const QString& dataFile, const DataFileTimes& times,
                                     bool showProgress)
{
    BlockReader blocks;
    if (times.blockCount == 0 || !blocks.Open(GetBlockFormat(project, dataFile), dataFile))
        return {};
    std::vector<IndexInfo> segments{{times.range.first, blocks.Format().dataOffset}};
    if (!project.settings.measurementStarts.keep)
        AddFlaggedBlocks(segments, project, blocks, showProgress);
    if (UsesMeasurementStarts(project))
        AddKeptStarts(segments, project, blocks, times.range);
    return segments;
}

/// True when the segment index no longer fits.
bool PublishTimes(CProject& project, const DataFileTimes& times)
{
    const std::scoped_lock lock(DataFileLock());
    RecordedData& recorded = project.recorded;
    const bool changed = times.blockCount != recorded.blockCount || times.range.first != recorded.fileRange.first ||
                         (recorded.segments.empty() && NeedsSections(project));
    if (changed)
        recorded.segments.clear();
    recorded.blockCount = times.blockCount;
    if (times.blockCount == 0) {
        ForgetRecordedPositions(project);
        return false;
    }
    recorded.fileRange = times.range;
    if (!project.settings.autoFile.IsOn())
        recorded.totalRange = times.range;
    return changed;
}

} // namespace

bool UpdateDataFileInfo(CProject& project, bool showProgress)
{
    if (!FileExists(project.files.path))
        return false;
    AtomicFlags<ProjectState>& condition = project.run.condition;
    const bool autoFiles = project.settings.autoFile.IsOn();
    const auto scan = [&] {
        condition.Clear({ProjectState::AutoFileMissing, ProjectState::DataFileCorrupt, ProjectState::IndexFileMissing});
        if (autoFiles)
            ScanAutoFiles(project, {.progress = showProgress});
    };
    scan();
    if (RepairAfterCrash(project))
        scan();
    UpdateAutoFileSelection(project);

    const QString dataFile = project.files.dataFile;
    const DataFileTimes times = AwaitDataFileTimes(project, dataFile);
    const BlockFormat format = GetBlockFormat(project, dataFile);
    if (times.blockCount == 0 && format.changedValues && GetFileSize64(dataFile) > 0 &&
        !FileExists(IndexFileFor(format, dataFile)))
        condition.Set(ProjectState::IndexFileMissing);
    if (times.status != DataFileStatus::Valid)
        condition.Set(ProjectState::DataFileCorrupt);
    // A service's project waits for its index. With other channels, its data would be unreadable for good.
    const bool awaitsIndex = IsServiceMode() && condition.Has(ProjectState::IndexFileMissing);
    condition.Assign(ProjectState::NoRecordedData,
                     times.blockCount == 0 && !awaitsIndex && !(autoFiles && HasAnyData(project)));
    project.run.jobs.Set(ProjectJob::RefreshTitles);
    if (!PublishTimes(project, times))
        return false;

    if (!NeedsSections(project))
        return true;
    std::vector<IndexInfo> segments = BuildSegments(project, dataFile, times, true);
    const std::scoped_lock lock(DataFileLock());
    project.recorded.segments = std::move(segments);
    return true;
}

void RepairBeforeRecording(CProject& project)
{
    if (project.IsMeasuring())
        return;
    QStringList files{LastWrittenFile(project)};
    // After the clock was set back, the file that is continued is not the one with the latest time.
    if (project.settings.autoFile.mode == AutoFileMode::Extended)
        files += FindLastWritten(project, CopyAutoFileList(project)).value_or(AFInfo()).path;
    files.removeDuplicates();
    files.removeAll(QString());
    for (const QString& file : files)
        RepairWithSecondCopy(project, file);
}

TimeRange RecordedRange(const CProject& project, bool allFiles)
{
    std::unique_lock lock(DataFileLock());
    TimeRange range = allFiles ? project.recorded.totalRange : project.recorded.fileRange;
    // What is being recorded moves only the end of the file.
    if (allFiles && range.first != 0 && project.IsMeasuring())
        range.last = std::max(range.last, project.recorded.fileRange.last);
    lock.unlock();
    if (range.first == 0)
        return range;
    if (!allFiles || !project.settings.autoFile.IsOn())
        return WidenBySetBacks(project, project.files.dataFile, range);

    std::vector<AFInfo> files = CopyAutoFileList(project);
    std::erase_if(files, [](const AFInfo& file) { return !file.IsUsable(); });
    for (const AFInfo& file : files) {
        TimeRange own{file.firstTime, file.lastTime};
        const double margin = FurthestSetBack(project, own, file.scanCount);
        const bool mayPass = own.first - margin < range.first || own.last + margin > range.last;
        if (mayPass || &file == &files.front() || &file == &files.back())
            own = WidenBySetBacks(project, file.path, own);
        range = {std::min(range.first, own.first), std::max(range.last, own.last)};
    }
    return range;
}

bool HasAnyData(const CProject& project)
{
    const std::vector<AFInfo> list = CopyAutoFileList(project);
    return std::ranges::any_of(list, [](const AFInfo& file) { return GetFileSize64(file.path) > 0; }) ||
           GetFileSize64(project.files.dataFile) > 0;
}

bool UsesMeasurementStarts(const CProject& project)
{
    const ProjectSettings& settings = project.settings;
    return settings.measurementStarts.keep || settings.reduction.type != ReductionType::Off ||
           settings.storedOrigin == ProjectOrigin::FileImport;
}

double MeasurementStartTolerance(const CProject& project)
{
    constexpr double StoredPrecision = 0.001;
    return std::min(StoredPrecision, project.settings.interval.seconds / 2);
}

std::vector<IndexInfo> BuildSegmentIndex(const CProject& project, const QString& dataFile, bool showProgress)
{
    return BuildSegments(project, dataFile, GetDataFileTimes(project, dataFile), showProgress);
}

std::vector<IndexInfo> GetSegmentIndex(const CProject& project, const QString& dataFile, std::int64_t blockCount)
{
    {
        const std::scoped_lock lock(DataFileLock());
        const RecordedData& recorded = project.recorded;
        if (!project.settings.autoFile.IsOn() && dataFile == project.files.dataFile.Get() &&
            recorded.blockCount == blockCount && !recorded.segments.empty())
            return recorded.segments;
    }
    return BuildSegmentIndex(project, dataFile);
}

TimeValue FindMeasurementStart(const CProject& project, TimeValue firstScan)
{
    std::unique_lock lock(DataFileLock());
    const std::vector<double>& starts = project.settings.measurementStarts.times;
    const auto next = std::ranges::upper_bound(starts, firstScan + MeasurementStartTolerance(project));
    if (!UsesMeasurementStarts(project) || next == starts.begin())
        return firstScan;
    const TimeValue start = std::min(*std::prev(next), firstScan);
    lock.unlock();
    if (!project.settings.autoFile.IsOn())
        return start;

    const DataReduction& reduction = project.settings.reduction;
    const double interval = project.settings.interval.seconds;
    const double tolerance = MeasurementStartTolerance(project);
    TimeValue lastBefore = 0;
    // How long the file of `firstScan` is and how far apart its scans are: they tell how soon after its beginning it
    // got the first.
    double length = std::numeric_limits<double>::max();
    double spacing = length;
    TimeValue noted = 0;
    TimeValue endBefore = 0;
    std::unique_lock listLock(AutoFileListLock());
    for (const AFInfo& file : project.autoFiles.list) {
        if (file.firstTime < firstScan && file.lastTime >= start)
            lastBefore = std::max(lastBefore, file.lastTime);
        // A file that is being written is listed from its beginning on, not from its first scan. The clock may have
        // been set back in it.
        if (std::max(file.firstTime, file.lastTime) < firstScan - tolerance)
            endBefore = std::max(endBefore, file.lastTime);
        else if (file.firstTime < firstScan + tolerance)
            noted = project.autoFiles.fileBeginnings.value(file.name);
        if (reduction.intervalSaving && file.scanCount > 1 && std::abs(file.firstTime - firstScan) < tolerance) {
            length = file.lastTime - file.firstTime;
            spacing = length / static_cast<double>(file.scanCount - 1);
        }
    }
    listLock.unlock();
    // A list file that comes back with its drive may tell of an earlier file of that name.
    if (noted > std::max(start, endBefore - tolerance) && noted < firstScan + tolerance)
        return noted;
    const auto isWithin = [&](double wait, TimeValue begin) {
        return firstScan - begin <= std::max(reduction.timeBase + interval, wait + tolerance);
    };
    // An automatic file that goes on with a measurement counts from its own first scan, saved or not. Earlier versions
    // of the program did not note it. The file before may have saved none, or be deleted. After a pause, it begins
    // later than planned.
    const TimeValue change = LastPlannedChange(project.settings.autoFile, firstScan);
    if (change > std::max(lastBefore, start))
        return isWithin(spacing, change)
                   ? firstScan - std::floor((firstScan - change + tolerance) / interval) * interval
                   : firstScan;
    // A start that lies further back than the file is long is that of a deleted one, unless the first row was late.
    return lastBefore == 0 && isWithin(std::max(length, 2 * reduction.timeBase), start) ? start : firstScan;
}

IndexInfo FindSegmentStart(std::span<const IndexInfo> segments, TimeValue time)
{
    const auto last = std::find_if(segments.rbegin(), segments.rend(),
                                   [time](const IndexInfo& segment) { return segment.time <= time; });
    return last != segments.rend() ? *last : segments.empty() ? IndexInfo() : segments.front();
}

IndexInfo FindSegmentStart(const CProject& project, TimeValue time)
{
    const std::scoped_lock lock(DataFileLock());
    const RecordedData& recorded = project.recorded;
    const IndexInfo segment = FindSegmentStart(recorded.segments, time);
    const bool inside = segment.time > recorded.fileRange.first && segment.time < recorded.fileRange.last;
    return inside ? segment : IndexInfo{recorded.fileRange.first, recorded.dataOffset};
}

std::int64_t FindDataTimeRange(CProject& project, TimeValue from, TimeValue to, const QString& file)
{
    RecordedBlocks recorded(project, {.file = file});
    if (recorded.Count() == 0)
        return 0;
    const auto blockAt = [&](TimeValue time) { return std::min(recorded.FindTime(time), recorded.Count() - 1); };
    return blockAt(to) - blockAt(from) + 1;
}

std::int64_t GetBlockIndexAtTime(CProject& project, TimeValue time, TimeValue start, const QString& file)
{
    return std::max<std::int64_t>(FindDataTimeRange(project, start, time, file) - 1, 0);
}
