#include "engine/project/file/old_second_copy.h"

#include "common/busy.h"
#include "common/files/crc_trailer.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/project_text.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/format/block_search.h"
#include "engine/project/recording/format/file_window.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>

namespace {

constexpr int BlocksTried = 10;
constexpr int LockAttempts = 50;
constexpr int LockPollMilliseconds = 20;
/// Random ones are of version 4.
constexpr ushort SecondCopyVersion = 0x8000;
constexpr ushort VersionMask = 0xF000;

bool IsSecondCopyIdentity(const QUuid& guid)
{
    return (guid.data3 & VersionMask) == SecondCopyVersion;
}

/// What the identities of a project's second copies share, also once the project was restored from one of them.
std::array<uchar, 8> OwnerMark(const QUuid& guid)
{
    return std::to_array(
        (IsSecondCopyIdentity(guid) ? guid : QUuid::createUuidV5(guid, QByteArray("second copy"))).data4);
}

/// Whether a project was copied in a file manager: it has the identity of the original, which is still there.
bool IsTwinOf(const QString& original, const CProject& project)
{
    const QString own = PathAtHome(project);
    if (original.isEmpty() || IsSamePath(original, own))
        return false;
    const auto stored = ReadProjectFileGuid(original);
    return stored && OwnerMark(stored->guid) == OwnerMark(project.settings.guid) && !IsSameFile(original, own);
}

/// Copies of earlier versions do not tell.
bool IsOtherOwner(const ProjectFileIdentity& copy, const CProject& project)
{
    return IsSecondCopyIdentity(copy.guid) &&
           (OwnerMark(copy.guid) != OwnerMark(project.settings.guid) || IsTwinOf(copy.secondCopyOf, project));
}

struct StoredChannel {
    int id = 0;
    DeviceType deviceType{};
    int specifier = 0;
    QString inputName;

    std::weak_ordering operator<=>(const StoredChannel&) const = default;
};

/// In the order of their values. The ids begin anew in a project without data, and then say little.
std::vector<StoredChannel> StoredChannels(const CProject& project, bool withInputs)
{
    std::vector<StoredChannel> channels;
    channels.reserve(project.channels.Count());
    for (const Channel& channel : project.channels) {
        if (!channel.IsStored())
            continue;
        StoredChannel& stored = channels.emplace_back(channel.settings.uniqueId);
        if (withInputs) {
            const DeviceId device = DeviceOf(channel);
            stored = {stored.id, device.type, device.specifier, channel.settings.inputName};
        }
    }
    std::ranges::sort(channels);
    return channels;
}

auto StoredFormat(const CProject& project)
{
    const DataFormat& format = project.settings.format;
    const bool changedValues = format.saveMode == SaveMode::ChangedValues;
    return std::tuple(format.saveMode, format.indexType, format.indexMode, format.blockCrc || changedValues);
}

/// Whether a project without data has got other stored channels or another format since it was last asked for.
bool TakeRecordingChange(const CProject& project, bool mayHaveData)
{
    using Recording = decltype(std::pair(StoredFormat(project), StoredChannels(project, true)));
    static std::mutex lock;
    static std::map<QUuid, Recording> recordings;
    Recording now(StoredFormat(project), StoredChannels(project, true));
    const std::scoped_lock guard(lock);
    Recording& known = recordings.try_emplace(project.settings.guid, now).first->second;
    // With data, they may only have got other inputs, and what waits fits them.
    const bool hasData = project.IsMeasuring() || project.HasRecordedData();
    if (known == now || (mayHaveData && !hasData))
        return false;
    known = std::move(now);
    return !mayHaveData;
}

bool CanGoOnIn(const CProject& recorded, const CProject& project, bool withInputs)
{
    const auto old = StoredChannels(recorded, withInputs);
    const auto now = StoredChannels(project, withInputs);
    const auto [oldEnd, nowEnd] = std::ranges::mismatch(old, now);
    return StoredFormat(recorded) == StoredFormat(project) && oldEnd == old.end() &&
           (nowEnd == now.end() || project.settings.format.saveMode == SaveMode::ChangedValues);
}

bool HasReadableBlocks(const CProject& project, const QString& dataFile)
{
    // One that cannot be opened at the moment may well fit.
    FileWindow data;
    if (!data.Open(dataFile))
        return true;
    BlockFormat format = GetBlockFormat(project, dataFile);
    format.checkCrc |= format.changedValues;
    int tried = 0;
    int valid = 0;
    for (std::int64_t position = format.dataOffset; tried < BlocksTried; ++tried) {
        const BlockBytes block = ReadDataBlock(format, data, position);
        if (block.empty())
            break;
        const std::int64_t length = std::ssize(block);
        valid += IsBlockAt(format, data, position);
        position += length;
    }
    // Without a CRC, only the times can tell.
    return valid > 0 && (IsCrcChecked(format) || valid == tried);
}

TimeValue FirstTime(const CProject& project, const QString& dataFile)
{
    FileWindow data;
    const BlockFormat format = GetBlockFormat(project, dataFile);
    return data.Open(dataFile) ? DecodeBlockTime(format.indexType, ReadDataBlock(format, data, format.dataOffset)).time
                               : 0;
}

/// Whether the project has the scans of this file itself. One of long ago begins earlier.
bool IsCopyOfRecordedFile(const CProject& project, const QString& copy)
{
    const TimeValue first = FirstTime(project, MakeCompanionFileName(GetDataBasePath(project), copy));
    return first != 0 && FirstTime(project, copy) >= first;
}

/// Where a file was chosen for the second copy, the old project would take the new one for its own.
void ForgetSecondCopy(const QString& path)
{
    const auto old = ReadStoredSetup(path);
    if (!old)
        return;
    old->files.path = path;
    if (!SavesSecondCopy(*old))
        return;
    old->settings.secondCopy = {};
    // Storing a project takes this lock, whose holder may be waiting for the save thread, or for the windows' one while
    // that does its work. For the same reason no other thread may store the project.
    std::unique_lock dataLock(DataFileLock(), std::defer_lock);
    for (int attempt = 0; attempt < LockAttempts && !dataLock.try_lock(); ++attempt)
        SleepMilliseconds(LockPollMilliseconds);
    if (!dataLock || !WriteFileWithCrc(path, FormatProjectFile(*old, old->settings.guid), false))
        WriteLogLine(Format("%s still names the second copy of the new project", path));
}

QString TimeMark()
{
    return ExpandTimePlaceholders(GetLocalTimeSeconds(), ".old$Y$M$D$H$I$S");
}

/// The name that a file of the copy has once the mark is behind the copy's title.
QString MarkTitle(const QString& copy, const QString& file, const QString& mark)
{
    return QString(file).insert(RemoveFileExtension(copy).size(), mark);
}

/// Also where there is none.
bool CanGoOnInCopy(const CProject& project, const QString& copy, bool inUse)
{
    const QString home = project.settings.home.path;
    if ((!home.isEmpty() && IsSamePath(copy, home)) || IsRecordedElsewhere(copy))
        return true;
    const auto recorded = ReadStoredSetup(copy);
    const auto owner = ReadProjectFileGuid(copy);
    const bool isOwn = !owner || !IsOtherOwner(*owner, project);
    const bool sameInputs = !recorded || (isOwn && CanGoOnIn(*recorded, project, true));
    const bool sameChannels = !recorded || (isOwn && CanGoOnIn(*recorded, project, false));
    const auto hasData = [](const QString& file) { return HasExtension(file, {"dat"}) && GetFileSize64(file) > 0; };
    const auto fits = [&](const QString& file) {
        return (sameInputs || (sameChannels && (inUse || IsCopyOfRecordedFile(project, file)))) &&
               HasReadableBlocks(project, file);
    };
    // Mostly the latest file tells enough. There may be thousands, on a slow drive.
    const ProjectFiles& files = project.files;
    const QString latest = MakeCompanionFileName(copy, project.IsMeasuring() ? files.onlineDataFile : files.dataFile);
    if (hasData(latest) && fits(latest))
        return true;
    QStringList dataFiles = ListFollowUpFiles(copy);
    dataFiles.removeIf(std::not_fn(hasData));
    return dataFiles.isEmpty() || std::ranges::any_of(dataFiles, fits);
}

/// Gives one of the files, or none if nothing could be moved.
std::optional<QString> MoveApart(const QString& copy, const QString& mark)
{
    std::optional<QString> moved;
    std::optional<SaveHold> hold(std::in_place, copy);
    for (const QString& file : ListFollowUpFiles(copy, true)) {
        // Readers build the indexes anew.
        const QString newName = MarkTitle(copy, file, mark);
        if (HasExtension(file, {"idx"}))
            RemoveFile(file);
        else if (RenameFile(file, newName) == FILE_OK)
            moved = newName;
    }
    hold.reset();
    if (moved)
        ForgetSecondCopy(MarkTitle(copy, copy, mark));
    return moved;
}

} // namespace

QUuid NewSecondCopyIdentity(const QUuid& project)
{
    QUuid guid = QUuid::createUuid();
    guid.data3 = (guid.data3 & ~VersionMask) | SecondCopyVersion;
    std::ranges::copy(OwnerMark(project), guid.data4);
    return guid;
}

bool IsSecondCopyOfOther(const CProject& project)
{
    const QString copy = GetAdditionalSaveName(project);
    std::optional<ProjectFileIdentity> stored;
    // Its drive may not answer.
    DoLongWork("Reading second copy...", BusyFlag::NoCancel,
               [&](const WorkReport&) { stored = ReadProjectFileGuid(copy); });
    if (stored && IsOtherOwner(*stored, project))
        return true;
    return std::ranges::any_of(OpenProjects(), [&](const auto& other) {
        return other->IsMeasuring() && other->settings.guid != project.settings.guid && SavesSecondCopy(*other) &&
               IsSamePath(GetAdditionalSaveName(*other), copy);
    });
}

bool NameSecondCopyApart(CProject& project)
{
    if (project.IsRemoteView() || !SavesSecondCopy(project) || !IsSecondCopyOfOther(project))
        return false;
    const QString shared = GetAdditionalSaveName(project);
    QString& name = project.settings.secondCopy.path;
    const auto isFree = [&] {
        const auto stored = ReadProjectFileGuid(name);
        return stored ? IsSecondCopyIdentity(stored->guid) && !IsSecondCopyOfOther(project)
                      : ListFollowUpFiles(name, true).isEmpty();
    };
    int number = 1;
    do
        name = Format("%s(%d)%s", RemoveFileExtension(shared), ++number, ProjectFileExtension);
    while (!isFree());
    WriteLogLine(Format("%s is the second copy of another project, that of %s is now %s", shared,
                        project.files.path.Get(), name));
    return true;
}

void GiveUpFormerSecondCopy(const CProject& project)
{
    if (project.IsRemoteView())
        return;
    // While its data are on a drive that is away, too, the project seems to have none.
    const bool mayHaveData =
        !project.settings.home.path.Get().isEmpty() || IsAway(GetFileDirectory(project.files.path)) ||
        TheSaveManager().HasPendingSave(project, SaveKind::ProjectData) ||
        std::ranges::any_of(OpenProjects(), [&](const auto& open) {
            return open->settings.guid == project.settings.guid && (open->IsMeasuring() || open->HasRecordedData());
        });
    if (TakeRecordingChange(project, mayHaveData) && SavesSecondCopy(project))
        TheSaveManager().GiveUpSecondCopy(project);
}

std::optional<QString> KeepOldSecondCopyApart(const CProject& project, bool inUse)
{
    if (project.IsRemoteView() || !SavesSecondCopy(project))
        return std::nullopt;
    const QString copy = GetAdditionalSaveName(project);
    bool fits = false;
    // Its drive may be slow, or not answer. Without a lock, as the caller may hold the save thread's.
    DoLongWork("Reading second copy...", BusyFlag::NoCancel,
               [&](const WorkReport&) { fits = CanGoOnInCopy(project, copy, inUse); });
    if (fits)
        return std::nullopt;

    const std::optional<QString> moved = MoveApart(copy, TimeMark());
    if (moved)
        WriteLogLine(Format("Second copy that does not fit the channels: %s -> %s", copy, *moved));
    return moved;
}

void HandSecondCopyOver(const CProject& project, const QString& predecessor)
{
    if (project.IsRemoteView() || !SavesSecondCopy(project) || IsSecondCopyOfOther(project))
        return;
    const QString copy = GetAdditionalSaveName(project);
    const QString title = GetFileBaseName(predecessor);
    const QString number = title.sliced(std::max<qsizetype>(title.lastIndexOf(u'['), 0));
    // Its drive may not answer.
    DoLongWork("Renaming second copy...", BusyFlag::NoCancel, [&](const WorkReport&) {
        const bool isTaken = !ListFollowUpFiles(MarkTitle(copy, copy, number), true).isEmpty();
        if (!IsRecordedElsewhere(copy))
            MoveApart(copy, isTaken ? TimeMark() : number);
    });
}

bool CompleteEarlierSecondCopy(const CProject& project, const QString& dataFile)
{
    if (!HasExtension(dataFile, {"dat"}))
        return true;
    const QString title = GetFileBaseName(dataFile).section(u'~', 0, 0);
    const QString copy = JoinPath(GetFileDirectory(dataFile), title + ProjectFileExtension);
    if (FileExists(copy))
        return true;
    const auto setup = FileExists(dataFile) ? ReadStoredSetup(project.files.path) : nullptr;
    if (!setup)
        return false;
    const QByteArray text =
        FormatProjectFile(*setup, NewSecondCopyIdentity(project.settings.guid), PathAtHome(project));
    if (!WriteFileWithCrc(copy, text, false))
        WriteLogLine("Cannot write " + copy);
    return true;
}
