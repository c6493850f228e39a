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
#include "engine/project/dataops/project_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/file/sections/section_writer.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/autofiles/series_order.h"
#include "engine/project/recording/format/data_file_index.h"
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
constexpr char BeginningsKey[] = "BEGINNINGS:";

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
    const std::vector<platform::FileStatus> found =
        platform::ListFolder(ApplyPathSubstitutions(GetFileDirectory(base)), prefix + u'*' + DataFileExtension)
            .value_or(std::vector<platform::FileStatus>());
    const NamesakeProjects namesakes(base);
    std::vector<AFInfo> files;
    files.reserve(found.size());
    for (const platform::FileStatus& status : found) {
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
    if (!order.isEmpty() && order.last() != file.name) {
        order.removeAll(file.name);
        project.autoFiles.fileBeginnings.remove(file.name);
    }
}

QHash<QString, AFInfo> ByPath(const std::vector<AFInfo>& list)
{
    QHash<QString, AFInfo> entries;
    for (const AFInfo& entry : list)
        entries.insert(entry.path, entry);
    return entries;
}

std::vector<AFInfo> ScanAll(CProject& project, std::vector<AFInfo> files, const AutoFileScan& scan)
{
    // While the project records, its list is newer than the list file. But one that comes home has another folder's.
    std::vector<AFInfo> stored = CopyAutoFileList(project);
    QHash<QString, AFInfo> known = ByPath(stored);
    if (!project.IsMeasuring() ||
        std::ranges::none_of(files, [&](const AFInfo& file) { return known.contains(file.path); })) {
        LoadAFInfo(project, stored);
        known = ByPath(stored);
    }
    const bool withIndexes =
        scan.mode == AutoFileScanMode::FullWithIndexes && project.settings.format.saveMode == SaveMode::ChangedValues;
    std::optional<PercentProgress> progress;
    if (scan.progress && files.size() > FilesWorthProgress && IsUserInterfaceThread())
        progress.emplace();
    for (AFInfo& file : files) {
        if (withIndexes && !FileExists(MakeDeviceDataFileName(file.path)))
            AwaitDataFileInfo(project, file.path);
        // The time has whole seconds, and a file can grow within one.
        const auto old = known.constFind(file.path);
        if (old != known.cend() && old->scanCount != 0 && old->fileTime == file.fileTime &&
            old->fileSize == file.fileSize) {
            file = *old;
        } else {
            if (progress)
                progress->Set(static_cast<double>(&file - files.data()), static_cast<double>(files.size()));
            ReadTimes(project, file);
        }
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
    if (!std::ranges::all_of(list, [&](const AFInfo& entry) { return onDisk.contains(entry.path); }))
        return std::nullopt;
    const auto newest = list.cend() - EntriesOfQuickUpdate;
    for (auto entry = list.begin(); entry != list.end(); ++entry) {
        AFInfo file = onDisk.value(entry->path);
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
    bool isListed = false;
    std::erase_if(list, [&](const AFInfo& entry) {
        if (!IsFileAt(entry, latest->path))
            return false;
        // The earlier file of that name may not be deleted yet.
        const bool isEarlier = std::max(entry.firstTime, entry.lastTime) < latest->firstTime - SecondsPerMinute;
        isListed = isListed || !isEarlier;
        return isEarlier;
    });
    if (!isListed)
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
    SectionWriter lines;
    lines.TextLine(FormatGuid(project.settings.guid));
    lines.EmptyLines(1);
    lines.Fields(std::ranges::count_if(list, &AFInfo::scanCount), Reserved());
    for (const AFInfo& file : list) {
        if (file.scanCount == 0)
            continue;
        lines.Line(ToStoredText(file.path));
        lines.EmptyLines(1);
        lines.Fields(Fixed{file.firstTime}, Fixed{file.lastTime}, Fixed{file.fileTime},
                     Fixed{static_cast<double>(file.scanCount), 0}, Fixed{static_cast<double>(file.fileSize), 0},
                     file.health, Reserved());
    }
    return lines.TakeBytes();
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
            lines += ToStoredText(name) + '\n';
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

/// Behind that order, two lines for each file.
QByteArray FormatBeginnings(const QHash<QString, TimeValue>& beginnings, const std::vector<AFInfo>& list)
{
    if (beginnings.isEmpty())
        return {};
    SectionWriter lines;
    lines.Line(BeginningsKey);
    for (const AFInfo& file : list) {
        if (const auto beginning = beginnings.constFind(file.name); beginning != beginnings.cend()) {
            lines.Line(ToStoredText(file.name));
            lines.Fields(Fixed{*beginning});
        }
    }
    lines.EmptyLines(1);
    return lines.TakeBytes();
}

QHash<QString, TimeValue> ParseBeginnings(QByteArrayView content)
{
    QHash<QString, TimeValue> beginnings;
    const qsizetype start = content.lastIndexOf(BeginningsKey);
    if (start < 0)
        return beginnings;
    TextCursor cursor(content.sliced(start));
    cursor.SkipLine();
    for (QString name = cursor.TakeText(); !name.isEmpty(); name = cursor.TakeText())
        beginnings.insert(name, LeadingDouble(cursor.TakeLine()));
    return beginnings;
}

/// The folder was just listed, and a slow drive need not be asked again.
bool IsThere(const CProject& project, const std::vector<AFInfo>& found, const QString& path)
{
    const auto isIt = [&path](const AFInfo& file) { return file.path.compare(path, Qt::CaseInsensitive) == 0; };
    return std::ranges::any_of(found, isIt) ||
           (!IsSamePath(GetFileDirectory(path), GetFileDirectory(GetDataBasePath(project))) && FileExists(path));
}

std::vector<AFInfo> ParseIntact(const CProject& project, const std::optional<QByteArray>& content)
{
    const bool isIntact = content && VerifyBufferCrc(*content, CrcCheck::Tolerant);
    return isIntact ? ParseListFile(project, *content) : std::vector<AFInfo>();
}

} // namespace

int ScanAutoFiles(CProject& project, const AutoFileScan& scan)
{
    std::vector<AFInfo> files = project.settings.autoFile.IsOn() ? FindFiles(project) : std::vector<AFInfo>();
    AutoFileState& state = project.autoFiles;
    // On a drive that is away nothing can be seen. A running series would begin anew, over the files that it has there.
    if (project.IsMeasuring() && files.empty() && !FileExists(GetDataBasePath(project)))
        return static_cast<int>(CopyAutoFileList(project).size());
    QString selected;
    {
        const std::scoped_lock lock(AutoFileListLock());
        selected = state.selected.path;
        state.foundFiles.clear();
        for (const AFInfo& file : files)
            state.foundFiles << file.path;
    }
    const bool isSelectedThere = IsThere(project, files, selected);
    // The files are read without a lock, for the measurement and the save thread need the list meanwhile.
    auto list = scan.mode == AutoFileScanMode::Quick ? UpdateNewest(project, files) : std::nullopt;
    const bool isFullScan = !list;
    if (isFullScan)
        list = ScanAll(project, std::move(files), scan);

    const std::scoped_lock dataLock(DataFileLock());
    const std::scoped_lock listLock(AutoFileListLock());
    if ((isFullScan && !scan.keepSelection) || (!isSelectedThere && state.selected.path == selected))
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
    std::vector<AFInfo> list = project.autoFiles.list;
    std::vector<AFInfo> filesAtHome = project.autoFiles.filesAtHome;
    const QStringList order = project.autoFiles.recordedOrder;
    const QHash<QString, TimeValue> beginnings = project.autoFiles.fileBeginnings;
    // A path that was remembered before the project moved is of no use.
    const QString spare = SpareListFile(project);
    const bool usesSpare = project.autoFiles.listFile == spare;
    lock.unlock();
    QString target = OwnListFile(project);
    if (usesSpare && !FileExists(target))
        target = spare;

    if (list.empty()) {
        RemoveFile(target);
        return;
    }
    QByteArray content = FormatListFile(project, list);
    std::ranges::move(filesAtHome, std::back_inserter(list));
    content += FormatRecordedOrder(order, list, project.autoFiles.onlineName) + FormatBeginnings(beginnings, list);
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
    if (!loaded.empty() && !project.IsMeasuring()) {
        state.recordedOrder = ParseRecordedOrder(*content);
        state.fileBeginnings = ParseBeginnings(*content);
    }
    state.listUpdateTime = GetLocalTimeSeconds();
    list = std::move(loaded);
    const auto isListed = [&known](const QString& found) { return known.contains(found); };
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
