#include "features/batch/file/electronic_record.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/numbered_file_name.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/time/time_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/automatic_export.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/print_queue.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/settings/messages/messages.h"
#include "features/batch/batch_scripts.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/file/batch_paths.h"
#include "features/batch/file/batch_project.h"

namespace {

constexpr int MostRetries = 5;

ElectronicRecordRule RuleOfProject(const CProject& project, const QString& suffix)
{
    const ElectronicRecords& settings = project.settings.electronicRecords;
    ElectronicRecordRule rule;
    rule.database = settings.database;
    rule.folder = settings.destinationFolder;
    rule.directory = settings.databaseFolder;
    rule.batchText = suffix;
    rule.signatures.enabled = TheAuditTrail().IsActive();
    return rule;
}

QString RecordName(const CProject& project, const QString& suffix, TimeValue start)
{
    // A project that has moved to the alternative saving folder has another name there.
    const QString home = project.settings.home.path;
    QString name = GetFileBaseName(home.isEmpty() ? project.files.path.Get() : home);
    const AutoFileSettings& autoFile = project.settings.autoFile;
    if (autoFile.mode == AutoFileMode::Extended && autoFile.naming == AutoFileNaming::Number) {
        const TimeFields date = SplitTimeValue(start);
        name += Format("_%d_%02d_%02d", date.year, date.month, date.day);
    }
    return suffix.isEmpty() ? name : name + u'_' + suffix;
}

/// A rule's own levels become the project's.
BatchSignatures TakeSignatures(ElectronicRecords& settings, const BatchSignatures& ofRule)
{
    if (!ofRule.enabled)
        return {};
    if (ofRule.count != 0) {
        settings.signingLevels = std::min(ofRule.count, MaxSigningLevels);
        settings.levelDescriptions = ofRule.texts;
    }
    return {true, settings.signingLevels, settings.levelDescriptions};
}

BatchInfo MakeBatch(CProject& project, const ElectronicRecordRule& rule, const QString& suffix, TimeRange range)
{
    BatchInfo batch;
    batch.guid = QUuid::createUuid();
    batch.startTime = range.first;
    batch.endTime = range.last;
    batch.name = RecordName(project, suffix, range.first);
    batch.batchText = rule.batchText;
    batch.lotNumber = rule.lotNumber;
    batch.printout = rule.printout;
    batch.signatures = TakeSignatures(project.settings.electronicRecords, rule.signatures);
    for (int index = 0; index < BatchFieldCount; ++index) {
        batch.fields[index].caption = rule.captions[index];
        batch.fields[index].used = !rule.captions[index].isEmpty();
    }
    return batch;
}

void LetScriptComplete(CProject& project, const ElectronicRecordRule& rule, const QString& folder, BatchInfo& batch)
{
    const QString proposed = batch.path;
    WriteTrace(proposed, "ERESSCRIPT1");
    if (rule.runScript)
        RunBatchScript(rule.scriptFile, ScriptKindOf(ScriptEvent::Unnamed), project, batch);
    else
        RunBatchScriptEvent(project, ScriptEvent::Unnamed, batch);
    WriteTrace(batch.path, "ERESSCRIPT2");
    if (batch.path != proposed)
        batch.path = ConfineBatchFilePath(folder, batch.path);
}

BatchFileInfo MakeRecord(CProject& project, const ElectronicRecordRule& rule, const BatchInfo& batch)
{
    BatchFileInfo record = MakeBatchFileInfo(batch);
    record.identifiers.insert(record.identifiers.begin(), rule.fixedIdentifiers.begin(), rule.fixedIdentifiers.end());
    PluginHooks& plugin = Connected<PluginHooks>();
    record.directory = plugin.DLLSetAFDBDirectory(rule.directory).value_or(rule.directory);
    plugin.ModifyBatchFileInfo(project, record, ApplyPathSubstitutions(rule.database));
    return record;
}

/// Only what the batch file holds, and nothing of a file that is still being recorded. Of a view's files, only its
/// server knows which that is.
void DeleteSources(CProject& project, const QString& dataFile, const PackedBatch& packed)
{
    // A network folder does not show the server's lock.
    const bool isRecording = project.remote.runsOnServer || IsRecordedElsewhere(project) ||
                             (project.IsMeasuring() && IsSamePath(dataFile, project.files.onlineDataFile));
    if (isRecording || packed.dataSize != GetFileSize64(dataFile))
        return;
    if (!Connected<AutomaticExport>().DeleteAfterExport(dataFile, {dataFile, MakeDeviceDataFileName(dataFile)}))
        RemoveDataFileWithIndex(dataFile);
    for (const QString& file : packed.imageFiles)
        RemoveFile(file);
    project.run.serviceJobs.Set(ServiceJob::UpdateDataFileInfo);
}

bool Fail(const QString& path)
{
    AddDeviceMessage(MessageKind::BatchFileError, path);
    return false;
}

} // namespace

bool MakeEresFile(CProject& project, const QString& suffix, bool interactive, const ElectronicRecordRule* givenRule,
                  QString* resultPath)
{
    const ProjectUse use(project);
    if (resultPath)
        resultPath->clear();
    if (suffix.isEmpty() && project.files.onlineDataFile.IsEmpty())
        MakeOnlineDataPath(project);
    const bool drained = DrainProjectSaves(project);
    const QString dataFile =
        suffix.isEmpty() ? project.files.onlineDataFile.Get() : MakeSubDataFileName(GetDataBasePath(project), suffix);
    WriteTrace(dataFile, "MEF1");
    if (!drained)
        return Fail(dataFile);
    const ElectronicRecordRule rule = givenRule ? *givenRule : RuleOfProject(project, suffix);
    WriteTrace(rule.database, "MEF2");
    const DataFileTimes times = GetDataFileTimes(project, dataFile);
    if (times.blockCount == 0)
        return false;

    const QString folder = ExpandTimePlaceholders(times.range.first, ApplyPathSubstitutions(rule.folder));
    for (const QString& place : {folder, rule.database}) {
        if (IsDriveAway(place))
            return Fail(place);
    }
    EnsureDirectoryExists(folder);
    WriteTrace(folder, "MEF3");
    BatchInfo batch = MakeBatch(project, rule, suffix, times.range);
    batch.path = MakeBatchFilePath(folder, batch.name);
    if (!givenRule)
        batch.projectPath = project.IsRemoteView() ? project.remote.serverPath : project.files.path.Get();
    SetBatchRecord(project, MakeBatchFileInfo(batch));
    LetScriptComplete(project, rule, folder, batch);
    WriteTrace(batch.path, "MEF4");
    if (rule.options.Has(BatchFileOption::DoNotOverwrite) && FileExists(batch.path))
        return false;
    const QString wantedPath = batch.path;
    batch.path = MakeNumberedFileName(wantedPath);
    WriteTrace(batch.path, "MEF5");

    BatchFileInfo record = MakeRecord(project, rule, batch);
    if (interactive && FileExists(record.path)) {
        ServiceMessageText(Format("The batch file %s already exists!!!", record.path));
        return false;
    }
    const WaitCursor cursor;
    WriteTrace(record.path, "MEF6");
    Flags<BatchFileOption> options = rule.options;
    options.Assign(BatchFileOption::Quiet, !interactive);
    std::optional<PackedBatch> packed = MakeBatchFile(project, record.path, options, batch, record, dataFile);
    // At midnight, other computers may file projects of that name there.
    const int mostRetries = rule.options.Has(BatchFileOption::DoNotOverwrite) ? 0 : MostRetries;
    for (int retries = 0; !packed && retries < mostRetries && FileExists(record.path); ++retries) {
        batch.path = MakeNumberedFileName(wantedPath);
        record = MakeRecord(project, rule, batch);
        packed = MakeBatchFile(project, record.path, options, batch, record, dataFile);
    }
    SetBatchRecord(project, record);
    if (!packed)
        return Fail(record.path);
    WriteTrace(record.path, "MEF7");
    if (!FileBatchRecord(rule.database, record))
        return Fail(Format("%s (%s)", record.path, rule.database));
    if (resultPath)
        *resultPath = record.path;
    // The printouts of a finished automatic file are still to read it, and what its database has missed.
    if (project.settings.electronicRecords.deleteAutoFile) {
        const auto remove = [=, &project] {
            // A series that has come round may have a later file of that name by now.
            if (GetDataFileTimes(project, dataFile).range.first == times.range.first)
                DeleteSources(project, dataFile, *packed);
        };
        Connected<PrintQueue>().AfterJobsOf(
            project, [=, &project, range = times.range] { OnceRowsAreSent(project, range, remove); });
    }
    return true;
}
