#include "engine/project/dataops/deleting/data_deletion.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/dataops/deleting/block_removal.h"
#include "engine/project/dataops/deleting/data_archive.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/thermal/image_file.h"

namespace {

/// Times are entered and shown in milliseconds.
constexpr double TimeTolerance = 0.001;

/// What the audit trail is told.
struct Deletion {
    TimeRange range;
    QString prefix; ///< names the file, where that is not the project's only one
    QString archive = {};
};

bool Fail()
{
    ServiceMessage(text::OperationFailed);
    return false;
}

QString SelectedRecord(const CProject& project)
{
    const std::scoped_lock lock(AutoFileListLock());
    return project.settings.autoFile.IsOn() && project.autoFiles.selectedIndex > 0 ? project.autoFiles.selected.name
                                                                                   : QString();
}

QString RecordPrefix(const QString& record)
{
    return record.isEmpty() ? QString() : Format("%s %s: ", text::AutoFileRecord, record);
}

bool HoldsZeroMeasurements(const QString& file)
{
    return HasExtension(file, {"zm"});
}

QString FilePrefix(const CProject& project, const QString& file)
{
    if (HoldsZeroMeasurements(file))
        return GetFileNameOfPath(file) + ": ";
    return project.settings.autoFile.IsOn() ? RecordPrefix(GetFileBaseName(file)) : QString();
}

TimeRange WholeRecording(const CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    return project.recorded.totalRange;
}

void TellViews(CProject& project, DeleteFlags flags, ProjectViewHint hint)
{
    if (!flags.Has(DeleteFlag::Quiet))
        Connected<ProjectViews>().UpdateAllViews(project, hint);
}

void LogDeletion(const CProject& project, const Deletion& deletion)
{
    const QString line = Format("%s%s - %s --> %s", deletion.prefix, ProjectTimeToText(project, deletion.range.first),
                                ProjectTimeToText(project, deletion.range.last), deletion.archive);
    TheAuditTrail().LogProjectAction(AuditAction::DataDeleted, &project, {line});
}

/// When the last data go, the alarms and the event log go with them, so the copy must hold everything.
std::optional<QString> ArchiveBlocks(CProject& project, BlockReader& reader, const BlockSpans& blocks, TimeRange range,
                                     const QString& namedFile)
{
    const auto staysWithData = [&reader](const QString& file) {
        return !IsSamePath(file, reader.Path()) && GetFileSize64(file) > 0;
    };
    if (blocks.front().first == 0 && blocks.front().end >= reader.Count() &&
        std::ranges::none_of(ListDataFiles(project), staysWithData))
        return BackupAllData(project);
    return BackupDataRange(project, range, namedFile, blocks);
}

bool OpenDataFile(CProject& project, const QString& dataFile, BlockReader& reader)
{
    return MayEditData(project) && GetDataFileTimes(project, dataFile).blockCount > 0 &&
           reader.Open(GetBlockFormat(project, dataFile), dataFile);
}

/// Of the first valid block from `number` on, going in that direction; 0 when there is none.
TimeValue TimeFrom(BlockReader& reader, std::int64_t number, int step = 1)
{
    for (; number >= 0 && number < reader.Count(); number += step) {
        if (const BlockBytes block = reader.ValidBlock(number); !block.empty())
            return DecodeBlockTime(reader.Format().indexType, block).time;
    }
    return 0;
}

bool IsWithin(TimeValue time, TimeRange range)
{
    return time >= range.first && time <= range.last;
}

bool HasStartWithin(const CProject& project, TimeRange range)
{
    const std::scoped_lock lock(DataFileLock());
    return std::ranges::any_of(project.settings.measurementStarts.times,
                               [range](TimeValue time) { return IsWithin(time, range); });
}

/// `replacement` is 0 for none.
void ReplaceStarts(CProject& project, TimeRange range, TimeValue replacement)
{
    const std::scoped_lock lock(DataFileLock());
    std::vector<double>& starts = project.settings.measurementStarts.times;
    std::erase_if(starts, [range](TimeValue time) { return IsWithin(time, range); });
    if (replacement != 0 && !std::ranges::binary_search(starts, replacement))
        starts.insert(std::ranges::upper_bound(starts, replacement), replacement);
}

void ClearOutEmptyProject(CProject& project, DeleteFlags flags)
{
    if (!flags.Has(DeleteFlag::Quiet))
        Connected<ProjectViews>().CloseDataViews(project);
    ClearChannelEvents(project);
    RemoveFile(GetChannelEventFileName(project));
    RemoveProjectData(project);
    DeleteAlarmFiles(project);
}

bool IsEmptyNow(const CProject& project)
{
    return !project.HasRecordedData() && !HasAnyData(project);
}

void FinishDeletion(CProject& project, const Deletion& deletion, DeleteFlags flags)
{
    ForgetRecordedPositions(project);
    Connected<ResourceAnalyses>().InvalidateRADataPoints(project, deletion.range.first, deletion.range.last);
    TellViews(project, flags, ProjectViewHint::RestoreCursors);
    UpdateDataFileInfo(project);
    if (IsEmptyNow(project)) {
        ClearOutEmptyProject(project, flags);
        // Zero measurements and the buffers of a held measurement are in the old format.
        if (!project.IsMeasuring() && project.settings.zeroMeasurement.records.empty()) {
            project.settings.format.blockCrc = true;
            UpgradeTimeStorage(project);
        }
    }
    SaveConfiguration(project);
    LogDeletion(project, deletion);
    TellViews(project, flags, ProjectViewHint::DataChanged);
}

QStringList ListImageFiles(const CProject& project)
{
    QStringList files = ListFollowUpFiles(GetDataBasePath(project));
    files.removeIf([](const QString& file) { return !HasExtension(file, {"irdx"}); });
    return files;
}

bool RemoveAllDataFiles(CProject& project)
{
    const DataMaintenance maintenance(project);
    bool removed = true;
    const auto remove = [&removed](const QString& file) {
        const bool gone = !FileExists(file) || RemoveFile(file) == FILE_OK;
        removed = removed && gone;
        return gone;
    };
    for (const QString& file : ListDataFiles(project) + QStringList{project.files.dataFile.Get()}) {
        if (remove(file))
            remove(MakeDeviceDataFileName(file));
    }
    std::ranges::for_each(ListImageFiles(project), remove);
    if (remove(GetDerivedFileName(project))) {
        remove(MakeDeviceDataFileName(GetDerivedFileName(project)));
        project.settings.zeroMeasurement.records.clear();
        project.settings.zeroMeasurement.selected = -1;
        ResetScanFlags(project);
    }
    if (removed) {
        const std::scoped_lock lock(AutoFileListLock());
        project.autoFiles.list.clear();
    }
    return removed;
}

} // namespace

bool DeleteDataRange(CProject& project, DeleteFlags flags)
{
    const ProjectUse use(project);
    const QString record = SelectedRecord(project);
    const QString question = record.isEmpty() ? Format(text::DeleteProjectDataQuestion, ShownProjectName(project))
                                              : Format(text::DeleteRecordDataQuestion, record);
    const RequestResult choice = ShowRequestDialog(text::ZelkMessage, question, text::AllData, text::SelectRange);
    if (choice == REQ_CANCEL)
        return false;
    if (choice == REQ_YES)
        return AskQuestion(text::DeleteAllDataQuestion) == REQ_CONFIRMED && DeleteAllData(project, flags);

    // Only the record that the question has named loses data.
    const TimeRange offered = RecordedRange(project, record.isEmpty());
    auto range = SelectTimeRange(project, offered);
    if (!range)
        return false;
    if (!record.isEmpty())
        range = {std::max(range->first, offered.first), std::min(range->last, offered.last)};
    const QString confirmation = Format(text::DeleteRangeQuestion, ProjectTimeToText(project, range->first),
                                        ProjectTimeToText(project, range->last));
    return AskQuestion(confirmation) == REQ_CONFIRMED && DeleteDataRange(project, *range, flags);
}

bool DeleteDataRange(CProject& project, TimeRange range, DeleteFlags flags)
{
    const ProjectUse use(project);
    const QString dataFile = project.files.dataFile;
    BlockReader reader;
    if (!OpenDataFile(project, dataFile, reader))
        return Fail();
    const double tolerance = std::min(TimeTolerance, project.settings.interval.seconds / 2);
    const BlockSpans blocks = FindAllSpans(reader, range.first, range.last + tolerance);
    if (blocks.empty())
        return true;

    Deletion deletion{range, RecordPrefix(SelectedRecord(project))};
    if (!flags.Has(DeleteFlag::NoBackup)) {
        const auto archive = ArchiveBlocks(project, reader, blocks, range, {});
        if (!archive)
            return Fail();
        deletion.archive = *archive;
    }

    // The other automatic files keep their data, and so their starts.
    TimeRange cut = range;
    if (project.settings.autoFile.IsOn())
        cut = {std::max(range.first, TimeFrom(reader, 0)),
               std::min(range.last, TimeFrom(reader, reader.Count() - 1, -1))};
    const TimeValue newStart = HasStartWithin(project, cut) ? TimeFrom(reader, blocks.back().end) : 0;
    reader.Close();

    TellViews(project, flags, ProjectViewHint::HideCursors);
    const std::optional<bool> removed = RemoveBlocks(project, dataFile, blocks, newStart != 0);
    if (!removed.value_or(false)) {
        TellViews(project, flags, ProjectViewHint::RestoreCursors);
        return removed && Fail();
    }
    QStringList leftImages;
    for (const QString& images : ListIRImageFiles(dataFile)) {
        if (DeleteImageRange(images, range.first, range.last) == ImageDeletion::Failed)
            leftImages += GetFileNameOfPath(images);
    }
    ReplaceStarts(project, cut, newStart);
    FinishDeletion(project, deletion, flags);
    if (!leftImages.isEmpty())
        ServiceMessageText("The data were deleted, but not the images in " + leftImages.join(", "));
    return leftImages.isEmpty();
}

bool DeleteAllData(CProject& project, DeleteFlags flags)
{
    const ProjectUse use(project);
    if (!MayEditData(project) || project.settings.origin == ProjectOrigin::BatchFile)
        return Fail();
    if (project.settings.autoFile.IsOn())
        ScanAutoFiles(project);
    const auto archive = flags.Has(DeleteFlag::NoBackup) ? QString() : BackupAllData(project);
    if (!archive)
        return Fail();
    const Deletion deletion{WholeRecording(project), RecordPrefix(SelectedRecord(project)), *archive};

    TellViews(project, flags, ProjectViewHint::HideCursors);
    const bool removed = RemoveAllDataFiles(project);
    if (removed)
        ReplaceStarts(project, {0, TimeValueLimit}, 0);
    FinishDeletion(project, deletion, flags);
    return removed || Fail();
}

bool DeleteDataBlocks(CProject& project, const QString& dataFile, std::int64_t first, std::int64_t last,
                      DeleteFlags flags)
{
    const ProjectUse use(project);
    BlockReader reader;
    if (!OpenDataFile(project, dataFile, reader) || first < 0 || first > last || first >= reader.Count())
        return Fail();
    const BlockSpan blocks{first, std::min(last, reader.Count() - 1) + 1};
    Deletion deletion{{TimeFrom(reader, first), TimeFrom(reader, blocks.end - 1, -1)}, FilePrefix(project, dataFile)};
    const auto archive = flags.Has(DeleteFlag::NoBackup)
                             ? QString()
                             : ArchiveBlocks(project, reader, {blocks}, deletion.range, dataFile);
    reader.Close();
    const std::optional<bool> removed = archive ? RemoveBlocks(project, dataFile, {blocks}) : false;
    if (!removed.value_or(false))
        return removed && Fail();
    deletion.archive = *archive;
    LogDeletion(project, deletion);

    ForgetRecordedPositions(project);
    Connected<ResourceAnalyses>().InvalidateRADataPoints(project, deletion.range.first, deletion.range.last);
    UpdateDataFileInfo(project);
    if (flags.Has(DeleteFlag::NoFollowUp))
        return true;
    if (IsEmptyNow(project) && !HoldsZeroMeasurements(dataFile)) {
        ClearOutEmptyProject(project, flags);
        RemoveAdditionalSaveFiles(project);
    }
    TellViews(project, flags, ProjectViewHint::DataChanged);
    return true;
}

int UpgradeTimeStorage(CProject& project)
{
    if (project.settings.format.indexType == IndexType::WholeSeconds) {
        project.settings.format.indexType = IndexType::Double;
        for (ScanDeviceEntry& entry : project.scanDevices)
            entry.coding = ScanDeviceDefaults();
    }
    return LayoutScanBlock(project);
}
