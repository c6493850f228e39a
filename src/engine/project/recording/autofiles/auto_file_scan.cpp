#include "engine/project/recording/autofiles/auto_file_scan.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/recording_prompts.h"
#include "engine/settings/program/settings.h"
#include "platform/file_system.h"

#include <QHash>
#include <QSet>

#include <algorithm>
#include <cmath>

namespace {

constexpr std::size_t FilesWorthQuickUpdate = 100;
constexpr std::size_t EntriesOfQuickUpdate = 20;
constexpr std::size_t FilesWorthProgress = 10;
constexpr char ListFileExtension[] = ".afi";
constexpr char RecordedOrderKey[] = "RECORDED ORDER:";

/// The progress bar in the status bar, for as long as the object lives.
class StatusProgress {
public:
    StatusProgress(bool wanted, std::size_t total)
        : m_shown(wanted && total > FilesWorthProgress && IsUserInterfaceThread())
    {
        if (m_shown)
            Connected<RecordingPrompts>().ShowStatusProgress(static_cast<int>(total));
    }
    ~StatusProgress()
    {
        if (m_shown)
            Connected<RecordingPrompts>().HideStatusProgress();
    }
    StatusProgress(const StatusProgress&) = delete;
    StatusProgress& operator=(const StatusProgress&) = delete;

    void Step()
    {
        if (m_shown)
            Connected<RecordingPrompts>().SetStatusProgress(++m_done);
    }

private:
    const bool m_shown;
    int m_done = 0;
};

/// Between the last '~' and the last '.' of the file's name.
QString NamePartOf(const QString& path)
{
    const QString title = GetFileBaseName(path);
    const qsizetype mark = title.lastIndexOf(u'~');
    return mark < 0 ? QString() : title.sliced(mark + 1);
}

/// With name, path, time and size.
std::vector<AFInfo> FindFiles(const CProject& project)
{
    const QString base = GetDataBasePath(project);
    const QString prefix = GetFileBaseName(base) + u'~';
    const auto found =
        platform::ListFolder(ApplyPathSubstitutions(GetFileDirectory(base)), prefix + u'*' + DataFileExtension);
    const NamesakeProjects namesakes(base);
    std::vector<AFInfo> files;
    for (const platform::FileStatus& status : found.value_or(std::vector<platform::FileStatus>())) {
        if (status.isFolder || !status.name.startsWith(prefix, Qt::CaseInsensitive) || namesakes.Own(status.name))
            continue;
        AFInfo& file = files.emplace_back();
        file.name = RemoveFileExtension(status.name).sliced(prefix.size());
        file.path = MakeSubDataFileName(base, file.name);
        file.fileTime = std::floor(UtcMillisecondsToTimeValue(status.modifiedUtcMilliseconds));
        file.fileSize = status.size;
    }
    return files;
}

void ReadTimes(CProject& project, AFInfo& file)
{
    const DataFileTimes times = AwaitDataFileTimes(project, file.path);
    const TimeRange range = times.blockCount > 0 ? times.range : TimeRange();
    file.firstTime = range.first;
    file.lastTime = range.last;
    file.scanCount = times.blockCount;
    file.health = times.status == DataFileStatus::Valid ? AutoFileHealth::Readable
                  : times.blockCount > 0                ? AutoFileHealth::Corrupt
                                                        : AutoFileHealth::NoReadableTimes;
    if (times.status != DataFileStatus::Valid) {
        project.run.condition.Set(ProjectState::DataFileCorrupt);
        WriteTrace(file.path, "Corrupt file");
    }
}

/// The program was killed, or was in the alternative folder, before it could store the file's new place in the order.
/// Then only the files themselves can tell which was recorded last. `listed` is null for a file that the list lacks.
/// The last place is right all the same, for it is stored as soon as a file is begun.
void ForgetPlaceIfBegunAnew(CProject& project, const AFInfo* listed, const AFInfo& file)
{
    constexpr double RoundingMargin = 0.001;
    if (project.IsMeasuring() || (listed && std::abs(file.firstTime - listed->firstTime) <= RoundingMargin))
        return;
    const std::scoped_lock lock(AutoFileListLock());
    QStringList& order = project.autoFiles.recordedOrder;
    if (!order.isEmpty() && order.last() != file.name)
        order.removeAll(file.name);
}

QHash<QString, AFInfo> ByPath(const std::vector<AFInfo>& list)
{
    QHash<QString, AFInfo> entries;
    for (const AFInfo& entry : list)
        entries.insert(entry.path.toUpper(), entry);
    return entries;
}

std::vector<AFInfo> ScanAll(CProject& project, std::vector<AFInfo> files, const AutoFileScan& scan)
{
    std::vector<AFInfo> stored;
    LoadAFInfo(project, stored);
    const QHash<QString, AFInfo> known = ByPath(stored);
    const bool withIndexes =
        scan.mode == AutoFileScanMode::FullWithIndexes && project.settings.format.saveMode == SaveMode::ChangedValues;
    StatusProgress progress(scan.progress, files.size());
    for (AFInfo& file : files) {
        progress.Step();
        if (withIndexes && !FileExists(MakeDeviceDataFileName(file.path)))
            AwaitDataFileInfo(project, file.path);
        // The time has whole seconds, and a file can grow within one.
        const auto old = known.constFind(file.path.toUpper());
        if (old != known.cend() && old->fileTime == file.fileTime && old->fileSize == file.fileSize)
            file = *old;
        else
            ReadTimes(project, file);
        ForgetPlaceIfBegunAnew(project, old == known.cend() ? nullptr : &*old, file);
    }
    std::ranges::stable_sort(files, {},
                             [](const AFInfo& file) { return std::pair(file.scanCount == 0, file.firstTime); });
    return files;
}

std::optional<std::vector<AFInfo>> UpdateNewest(CProject& project, const std::vector<AFInfo>& files)
{
    std::unique_lock lock(AutoFileListLock());
    std::vector<AFInfo> list = project.autoFiles.list;
    lock.unlock();
    std::erase_if(list, [](const AFInfo& entry) { return entry.scanCount == 0; });
    if (files.size() < FilesWorthQuickUpdate || files.size() != list.size() ||
        (!IsDataAcquisitionServer() && LoadAFInfo(project, list) != std::ssize(files)))
        return std::nullopt;
    const QHash<QString, AFInfo> onDisk = ByPath(files);
    if (!std::ranges::all_of(list, [&](const AFInfo& entry) { return onDisk.contains(entry.path.toUpper()); }))
        return std::nullopt;
    const auto newest = list.cend() - EntriesOfQuickUpdate;
    for (auto entry = list.begin(); entry != list.end(); ++entry) {
        AFInfo file = onDisk.value(entry->path.toUpper());
        // Where the clock was set back, the file that grows may stand among the old ones.
        if (entry < newest && file.fileTime == entry->fileTime && file.fileSize == entry->fileSize)
            continue;
        ReadTimes(project, file);
        ForgetPlaceIfBegunAnew(project, &*entry, file);
        if (file.scanCount > 0)
            *entry = file;
    }
    return list;
}

/// The file being written is in the list before it is on the disk. Where the clock was set back, it does not begin
/// last. In the alternative folder, it had another path.
void KeepUnwrittenEntry(const CProject& project, const std::vector<AFInfo>& old, std::vector<AFInfo>& list)
{
    const QString base = GetDataBasePath(project);
    const QString onlineFile = project.files.onlineDataFile;
    const auto age = [&](const AFInfo& entry) {
        return std::pair(IsSamePath(entry.path, onlineFile), entry.firstTime);
    };
    const AFInfo* latest = nullptr;
    for (const AFInfo& entry : old) {
        if (entry.scanCount != 0 || entry.firstTime == 0 || (latest && age(entry) < age(*latest)))
            continue;
        if (IsFollowUpFileOf(base, entry.path) || IsSamePath(entry.path, onlineFile))
            latest = &entry;
    }
    if (!latest)
        return;
    // The earlier file of that name may not be deleted yet.
    std::erase_if(list, [&](const AFInfo& entry) {
        return std::max(entry.firstTime, entry.lastTime) < latest->firstTime - SecondsPerMinute &&
               IsSamePath(entry.path, latest->path);
    });
    if (std::ranges::none_of(list, [&](const AFInfo& entry) { return IsSamePath(entry.path, latest->path); }))
        list.push_back(*latest);
}

QString OwnListFile(const CProject& project)
{
    const QString remotePath = project.IsRemoteView() ? project.files.derivedBasePath.Get() : QString();
    return ReplaceFileExtension(remotePath.isEmpty() ? project.files.path.Get() : remotePath, ListFileExtension);
}

QString HomeListFile(const CProject& project)
{
    return RemoveFileExtension(project.files.path) + QLatin1String("~home") + ListFileExtension;
}

QString SpareListFile(const CProject& project)
{
    return JoinPath(GetTempDirectory(), Format("ZELK%s.afi", FormatGuid(project.settings.guid)));
}

QByteArray FormatListFile(const CProject& project, const std::vector<AFInfo>& list)
{
    QByteArray entries;
    int count = 0;
    for (const AFInfo& file : list) {
        if (file.scanCount == 0)
            continue;
        entries += FormatStored("%s\n\n%lf,%lf,%lf,%I64d,%I64d,%d,0\n", file.path, file.firstTime, file.lastTime,
                                file.fileTime, file.scanCount, file.fileSize, file.health);
        ++count;
    }
    return FormatStored("%s\n\n%d,0\n", FormatGuid(project.settings.guid), count) + entries;
}

std::vector<AFInfo> ParseListFile(const CProject& project, QByteArrayView content)
{
    std::vector<AFInfo> list;
    TextCursor cursor(content);
    if (ParseGuid(cursor.TakeText()) != project.settings.guid)
        return list;
    cursor.SkipLine();
    const QString base = GetDataBasePath(project);
    for (int count = LeadingInt(cursor.TakeLine()); count > 0; --count) {
        AFInfo file;
        file.path = cursor.TakeText();
        cursor.SkipLine();
        const QByteArray numbers = cursor.TakeLine();
        if (ScanNumbers(numbers, file.firstTime, file.lastTime, file.fileTime, file.scanCount, file.fileSize,
                        file.health) == 0)
            break;
        WriteTrace(FromCodePage(numbers), file.path);
        // The files follow their project when its folder is moved.
        file.name = NamePartOf(file.path);
        if (!file.name.isEmpty())
            file.path = MakeSubDataFileName(base, file.name);
        list.push_back(std::move(file));
    }
    return list;
}

/// Behind the entries, where earlier versions of the program do not look. Names that are no longer in use are left out.
QByteArray FormatRecordedOrder(const QStringList& order, const std::vector<AFInfo>& list, const QString& onlineName)
{
    QSet<QString> used{onlineName.toUpper()};
    for (const AFInfo& file : list)
        used.insert(file.name.toUpper());
    QByteArray lines = RecordedOrderKey + QByteArray("\n");
    for (const QString& name : order) {
        if (used.contains(name.toUpper()))
            lines += FormatStored("%s\n", name);
    }
    return lines + '\n';
}

QStringList ParseRecordedOrder(QByteArrayView content)
{
    QStringList order;
    const qsizetype start = content.lastIndexOf(RecordedOrderKey);
    if (start < 0)
        return order;
    TextCursor cursor(content.sliced(start));
    cursor.SkipLine();
    for (QString name = cursor.TakeText(); !name.isEmpty(); name = cursor.TakeText())
        order += name;
    return order;
}

std::vector<AFInfo> ParseIntact(const CProject& project, const std::optional<QByteArray>& content)
{
    const bool isIntact = content && VerifyBufferCrc(*content, CrcCheck::Tolerant);
    return isIntact ? ParseListFile(project, *content) : std::vector<AFInfo>();
}

} // namespace

int ScanAutoFiles(CProject& project, const AutoFileScan& scan)
{
    const std::vector<AFInfo> files = project.settings.autoFile.IsOn() ? FindFiles(project) : std::vector<AFInfo>();
    AutoFileState& state = project.autoFiles;
    // On a drive that is away nothing can be seen. A running series would begin anew, over the files that it has there.
    if (project.IsMeasuring() && files.empty() && !FileExists(GetDataBasePath(project)))
        return static_cast<int>(CopyAutoFileList(project).size());
    {
        const std::scoped_lock lock(AutoFileListLock());
        state.foundFiles.clear();
        for (const AFInfo& file : files)
            state.foundFiles << file.path;
    }
    // The files are read without a lock, for the measurement and the save thread need the list meanwhile.
    auto list = scan.mode == AutoFileScanMode::Quick ? UpdateNewest(project, files) : std::nullopt;
    const bool isFullScan = !list;
    if (isFullScan)
        list = ScanAll(project, files, scan);

    const std::scoped_lock dataLock(DataFileLock());
    const std::scoped_lock listLock(AutoFileListLock());
    if (isFullScan && !scan.keepSelection)
        state.selectedIndex = 0;
    KeepUnwrittenEntry(project, state.list, *list);
    state.list = std::move(*list);
    state.listUpdateTime = GetLocalTimeSeconds();
    if (project.settings.autoFile.IsOn())
        UpdateAutoFileRange(project);
    return static_cast<int>(state.list.size());
}

void SaveAFInfo(CProject& project)
{
    if (project.IsRemoteView() || IsRecordedElsewhere(project))
        return;
    const ProjectUse use(project);
    std::unique_lock lock(AutoFileListLock());
    const std::vector<AFInfo> list = project.autoFiles.list;
    std::vector<AFInfo> series = list;
    std::ranges::copy(project.autoFiles.filesAtHome, std::back_inserter(series));
    const QStringList order = project.autoFiles.recordedOrder;
    // A path that was remembered before the project moved is of no use.
    const QString spare = SpareListFile(project);
    QString target = project.autoFiles.listFile == spare ? spare : OwnListFile(project);
    lock.unlock();

    if (list.empty()) {
        RemoveFile(target);
        return;
    }
    const QByteArray content =
        FormatListFile(project, list) + FormatRecordedOrder(order, series, project.autoFiles.onlineName);
    if (!WriteFileWithCrc(target, content, true)) {
        target = spare;
        WriteFileWithCrc(target, content, true);
    }
    lock.lock();
    project.autoFiles.listFile = target;
}

int LoadAFInfo(CProject& project, std::vector<AFInfo>& list)
{
    WriteTrace("***********************\nLoadAFInfo1");
    const QString path = FileExists(OwnListFile(project)) ? OwnListFile(project) : SpareListFile(project);
    WriteTrace(path, "LoadAFInfo path");
    const auto content = ReadWholeFile(path);
    std::vector<AFInfo> loaded = ParseIntact(project, content);
    const QHash<QString, AFInfo> known = ByPath(loaded);

    const std::scoped_lock lock(AutoFileListLock());
    AutoFileState& state = project.autoFiles;
    if (content)
        state.listFile = path;
    // While the project records, it knows better.
    if (!loaded.empty() && !project.IsMeasuring())
        state.recordedOrder = ParseRecordedOrder(*content);
    state.listUpdateTime = GetLocalTimeSeconds();
    list = std::move(loaded);
    const auto isListed = [&known](const QString& found) { return known.contains(found.toUpper()); };
    return std::ranges::all_of(std::as_const(state.foundFiles), isListed) ? static_cast<int>(list.size()) : -1;
}

void SaveFilesAtHome(const CProject& project)
{
    std::unique_lock lock(AutoFileListLock());
    const std::vector<AFInfo> files = project.autoFiles.filesAtHome;
    lock.unlock();
    if (!files.empty())
        WriteFileWithCrc(HomeListFile(project), FormatListFile(project, files), true);
}

void LoadFilesAtHome(CProject& project)
{
    std::vector<AFInfo> files = ParseIntact(project, ReadWholeFile(HomeListFile(project)));
    const std::scoped_lock lock(AutoFileListLock());
    project.autoFiles.filesAtHome = std::move(files);
}
