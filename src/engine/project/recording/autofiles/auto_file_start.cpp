#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/hooks/automatic_export.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/relocation.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/autofiles/series_order.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/recording_prompts.h"
#include "engine/project/recording/texts.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/settings/program/settings.h"

namespace {

/// Where an extended series stands.
struct Series {
    QString currentName;
    int current = 0;
    int highest = 0;
    TimeValue begin = 0; ///< of the current file; 0 while a project is running
};

std::optional<Series> FindSeries(CProject& project)
{
    const std::vector<AFInfo> list = ListSeries(project);
    if (list.empty())
        return std::nullopt;
    Series series{.currentName = project.autoFiles.onlineName, .highest = HighestAutoFileNumber(list)};
    // A running project's file may have no block on the disk yet.
    if (!project.IsMeasuring() || series.currentName.isEmpty()) {
        const AFInfo last = FindLastWritten(project, list).value_or(list.front());
        series.currentName = last.name;
        series.begin = last.firstTime;
        if (CompleteRecordedOrder(project, list, last))
            DoLongWork("Saving data...", BusyFlag::NoCancel, [&](const WorkReport&) { SaveAFInfo(project); });
    }
    series.current = AutoFileNumberFromName(series.currentName);
    return series;
}

bool ContinuesSilently(const CProject& project, AutoFileStart start)
{
    return start == AutoFileStart::Continue || Connected<MeasurementControl>().IsStartingUnattended() ||
           (Settings()->gapFilling.afterRestartWithoutData && project.autoFiles.mayContinueSilently);
}

std::optional<int> ChooseNumber(const AutoFileSettings& settings, const Series& series, bool mayAsk)
{
    const bool atEnd = series.current == settings.endNumber;
    const int proposal = atEnd                              ? settings.startNumber
                         : series.current == series.highest ? series.current + 1
                                                            : series.current;
    if (settings.restart == AutoFileRestart::CreateNewFile || (!mayAsk && !atEnd))
        return proposal;
    // Unasked, it replaces no file that the running series would keep.
    if (!mayAsk)
        return settings.stopAtEnd ? series.current : settings.restartNumber;
    return Connected<RecordingPrompts>().AskAutoFileNumber({proposal, series.current, settings.endNumber});
}

void ReplaceDataFile(const CProject& project, const QString& dataFile)
{
    Connected<AutomaticExport>().DropExports(dataFile);
    DeleteSecondCopy(project, dataFile);
    for (const QString& image : ListIRImageFiles(dataFile))
        RemoveFile(image);
    RemoveDataFileWithIndex(dataFile);
}

AutoFileResult AppendOrReplace(const CProject& project, bool isLatestFile, bool mayAsk)
{
    const QString path = project.files.onlineDataFile;
    const auto isSame = [&path](const AFInfo& file) { return IsSamePath(file.path, path); };
    if (!FileExists(path) && std::ranges::none_of(ListFilesAtHome(project), isSame)) {
        // Where the whole series is missing or away, its copies may be all that is left of it.
        if (!CopyAutoFileList(project).empty() && FileExists(GetDataBasePath(project)))
            DeleteSecondCopy(project, path);
        return AutoFileResult::Done;
    }
    // In a series that has wrapped round, the proposal is the latest recording, which must not go unasked.
    RequestResult answer = isLatestFile ? REQ_YES : REQ_NO;
    // A series that stops at its end is not meant to come round and replace its first file.
    const AutoFileSettings& settings = project.settings.autoFile;
    if (mayAsk && (settings.restart != AutoFileRestart::CreateNewFile || (settings.stopAtEnd && !isLatestFile)))
        answer =
            ShowRequestDialog(text::ZelkMessage, text::RecordNumberExists, text::AppendToRecord, text::ReplaceRecord);
    if (answer == REQ_NO) {
        ReplaceDataFile(project, path);
        DeleteFileAtHome(project, path);
        RemoveDataFileWithIndex(ReplaceFileExtension(path, ".ZM"));
    }
    return answer == REQ_YES || answer == REQ_NO ? AutoFileResult::Done : AutoFileResult::Failed;
}

/// A series that begins in a running measurement replaces none of an earlier one, unless that has used all numbers.
void BeginBehindEarlierSeries(CProject& project)
{
    const AutoFileSettings& settings = project.settings.autoFile;
    const int highest = HighestAutoFileNumber(ListSeries(project));
    if (settings.restart != AutoFileRestart::CreateNewFile || highest >= settings.endNumber ||
        !FileExists(project.files.onlineDataFile))
        return;
    project.autoFiles.number = highest + 1;
    project.autoFiles.nextName = QString();
    MakeOnlineDataPath(project);
}

/// While the project's own drive was away, the second copy may have got files that are nowhere else.
void PassFilesOfCopy(CProject& project)
{
    const auto latest = FindLastWritten(project, CopyAutoFileList(project));
    // A running measurement does not wait for the copy's drive.
    if (!latest || !SavesSecondCopy(project) || project.IsMeasuring())
        return;
    const auto isOnlyInCopy = [&](const QString& file) {
        const QString copy = MakeCompanionFileName(GetAdditionalSaveName(project), file);
        return !FileExists(file) && AwaitDataFileTimes(project, copy).range.last > latest->lastTime;
    };
    // A plug-in may give the same name again.
    for (QString passed, file = project.files.onlineDataFile;
         file != passed && project.autoFiles.number < project.settings.autoFile.endNumber && isOnlyInCopy(file);
         file = project.files.onlineDataFile) {
        passed = file;
        ++project.autoFiles.number;
        project.autoFiles.nextName = QString();
        MakeOnlineDataPath(project);
    }
}

/// Or the next change of the file, which cannot wait for the copy's drive, would replace them there.
void PassNextFilesOfCopy(CProject& project)
{
    AutoFileState& files = project.autoFiles;
    if (!SavesSecondCopy(project) || project.IsMeasuring())
        return;
    const int current = files.number++;
    const QString name = files.nextName;
    files.nextName = QString();
    MakeOnlineDataPath(project);
    PassFilesOfCopy(project);
    if (files.number > current + 1)
        return;
    files.number = current;
    files.nextName = name;
    MakeOnlineDataPath(project);
}

/// A start that nobody is asked about would replace the first file of a series that stops at its end.
bool HasEnded(const AutoFileSettings& settings, const Series& series, bool mayAsk)
{
    return !mayAsk && settings.stopAtEnd && settings.restart == AutoFileRestart::CreateNewFile &&
           series.current >= settings.endNumber;
}

AutoFileResult StartExtendedSeries(CProject& project, AutoFileStart start)
{
    const auto series = start == AutoFileStart::NewSeries ? std::nullopt : FindSeries(project);
    // Other settings leave a stopped project with the file that it has.
    const bool keepsFile = start == AutoFileStart::Continue && !project.autoFiles.onlineName.IsEmpty();
    const bool silent = series && ContinuesSilently(project, start);
    const bool mayAsk = !std::exchange(project.autoFiles.skipContinueQuestion, false);
    if (series && !silent && HasEnded(project.settings.autoFile, *series, mayAsk))
        return AutoFileResult::SeriesEnded;
    const std::optional<int> number = !series  ? project.settings.autoFile.startNumber
                                      : silent ? series->current
                                               : ChooseNumber(project.settings.autoFile, *series, mayAsk);
    if (!number)
        return AutoFileResult::Cancelled;
    const bool continues = series && number == series->current;
    project.autoFiles.number = *number;
    project.autoFiles.nextName = continues ? series->currentName : QString();
    MakeOnlineDataPath(project);
    if (start == AutoFileStart::NewSeries)
        BeginBehindEarlierSeries(project);
    if (silent) {
        // Or a computer that restarts every day would never begin the next file.
        if (!project.IsMeasuring())
            project.autoFiles.lastChangeTime = std::floor(series->begin);
        if (!keepsFile)
            PassNextFilesOfCopy(project);
        return AutoFileResult::Done;
    }
    PassFilesOfCopy(project);
    return AppendOrReplace(project, continues, mayAsk);
}

AutoFileResult ChooseFirstFile(CProject& project, AutoFileStart start)
{
    const AutoFileMode mode = project.settings.autoFile.mode;
    SetAutoFileIntervalPeriod(project);
    if (!project.IsMeasuring() || project.run.condition.Has(ProjectState::RecordingStopped))
        project.autoFiles.lastChangeTime = 0;
    if (mode == AutoFileMode::Standard) {
        project.autoFiles.nextName = MakeAutoFilePeriodName(project, GetLocalTimeSeconds());
        project.autoFiles.proposedName = project.autoFiles.nextName;
        MakeOnlineDataPath(project);
        if (TestAFRemove(project))
            ReplaceDataFile(project, project.files.onlineDataFile);
    }
    ScanAutoFiles(project, {.progress = true, .keepSelection = false, .mode = AutoFileScanMode::Quick});
    if (mode == AutoFileMode::Standard) {
        NameStandardFile(project, GetLocalTimeSeconds());
        if (project.autoFiles.nextName.Get() != project.autoFiles.proposedName)
            MakeOnlineDataPath(project);
    } else if (mode == AutoFileMode::Extended) {
        if (const AutoFileResult result = StartExtendedSeries(project, start); result != AutoFileResult::Done)
            return result;
    } else if (mode == AutoFileMode::BatchManager) {
        project.files.onlineDataFile = QString();
        if (!project.autoFiles.nextName.IsEmpty())
            MakeOnlineDataPath(project);
    }
    UpdateDataFileInfo(project);
    BeginNewDataFile(project);
    return AutoFileResult::Done;
}

} // namespace

AutoFileResult InitAutoFile(CProject& project, AutoFileStart start)
{
    if (!project.run.kind.Has(RunKind::AutoFileActive))
        return AutoFileResult::Done;
    if (project.run.kind.HasAny({RunKind::Reference, RunKind::Test})) {
        project.autoFiles.number = 0;
        return AutoFileResult::Done;
    }
    try {
        return ChooseFirstFile(project, start);
    } catch (...) {
        ServiceMessage(text::OperationFailed);
        WriteTraceText("Project::InitAutoFile failed");
        return AutoFileResult::Failed;
    }
}

void DeleteOldestFilesAtStart(CProject& project)
{
    const ProjectRunState& run = project.run;
    const AutoFileMode mode = project.settings.autoFile.mode;
    const QString newFile = project.files.onlineDataFile;
    const std::vector<AFInfo> list = CopyAutoFileList(project);
    const auto isContinued = [&](const AFInfo& file) { return file.scanCount > 0 && IsSamePath(file.path, newFile); };
    if (!run.kind.Has(RunKind::AutoFileActive) || run.kind.HasAny({RunKind::Reference, RunKind::Test}) ||
        mode == AutoFileMode::BatchManager || newFile.isEmpty() || std::ranges::any_of(list, isContinued))
        return;
    // Names with a date are no numbers of a series. Their scans tell which file is the last.
    const auto last = mode == AutoFileMode::Extended ? FindLastWritten(project, list) : std::nullopt;
    // One for the new file, and one more, or a project whose files all begin with a start would never come down again.
    constexpr int AtMost = 2;
    DeleteOldestFiles(project, last ? last->path : QString(), AtMost);
}
