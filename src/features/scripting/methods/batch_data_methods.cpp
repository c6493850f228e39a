#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "features/batch/batch_scripts.h"
#include "features/batch/batch_windows.h"
#include "features/batch/file/batch_project.h"
#include "features/batch/session/batch_manager.h"
#include "features/scripting/methods/script_texts.h"
#include "features/scripting/script_runner.h"

namespace script {

namespace {

constexpr int NameKind = 1;
constexpr int ValueKind = 2;
constexpr int DeviceLineCount = 3;

bool IsBatchProject(const CProject* project)
{
    return project && project->settings.origin == ProjectOrigin::BatchFile;
}

void SetRemoteBatchInfo(const BatchFileInfo& record)
{
    BatchInfo& batch = TheScriptBatchData().batch;
    batch = {};
    batch.batchText = record.batchText;
    batch.name = record.name;
    batch.lotNumber = record.lotNumber;
    batch.path = record.path;
    batch.unitName = record.unit;
    for (int line = 0; line < std::min<int>(std::ssize(record.identifiers), BatchFieldCount); ++line) {
        const BatchFileIDInfo& entry = record.identifiers[line];
        batch.fields[line] = {.caption = entry.name,
                              .value = entry.value,
                              .used = true,
                              .toDevices = entry.flag == BatchFileIDInfo::DeviceLineFlag};
    }
}

/// The end script of a dialog finds the batch for which that dialog was made.
BatchInfo& Data()
{
    static int filledRun = 0;
    const ScriptInfo& run = CurrentScript();
    if (run.context.batchRecord && std::exchange(filledRun, run.runNumber) != run.runNumber)
        SetRemoteBatchInfo(*run.context.batchRecord);
    return TheScriptBatchData().batch;
}

/// For reading: a project that was opened from a batch file has its own.
const BatchInfo& UpdateRemoteBatchInfo()
{
    const BatchInfo& batch = Data();
    const std::shared_ptr<CProject> project = ScriptRunner::Running().GetScriptProject();
    if (IsBatchProject(project.get()))
        SetRemoteBatchInfo(BatchRecordOf(*project).value_or(BatchFileInfo()));
    return batch;
}

template <QString BatchInfo::*Field>
QString Get()
{
    return UpdateRemoteBatchInfo().*Field;
}

template <QString BatchInfo::*Field>
void Set(const QString& text)
{
    Data().*Field = text;
}

int BatchGetUnitID()
{
    return UpdateRemoteBatchInfo().unit + 1;
}

bool IsLine(int line)
{
    return line >= 1 && line <= BatchFieldCount;
}

QString TextOf(const BatchField& field, int kind)
{
    return kind == NameKind ? field.caption : kind == ValueKind ? field.value : QString();
}

QString BatchGetInfo(int line, int kind)
{
    return IsLine(line) ? TextOf(UpdateRemoteBatchInfo().fields[line - 1], kind) : QString();
}

QString BatchGetDXInfo(int line, int kind)
{
    int found = 0;
    for (const BatchField& field : UpdateRemoteBatchInfo().fields) {
        if (field.toDevices && ++found == line && line <= DeviceLineCount)
            return TextOf(field, kind);
    }
    return {};
}

bool BatchSetInfo(int line, int kind, const QString& given)
{
    if (!IsLine(line) || (kind != NameKind && kind != ValueKind))
        return false;
    const QString text = DecodeWebText(given).replace('\n', ' ');
    BatchField& field = Data().fields[line - 1];
    (kind == NameKind ? field.caption : field.value) = text;

    const std::shared_ptr<CProject> project = ScriptRunner::Running().GetScriptProject();
    std::optional<BatchFileInfo> record = IsBatchProject(project.get()) ? BatchRecordOf(*project) : std::nullopt;
    if (record && line <= std::ssize(record->identifiers)) {
        BatchFileIDInfo& entry = record->identifiers[line - 1];
        (kind == NameKind ? entry.name : entry.value) = text;
        SetBatchRecord(*project, *record);
    }
    return true;
}

bool BatchSetInfoOptions(int line, int used, int mustBeFilled)
{
    if (!IsLine(line))
        return false;
    Data().fields[line - 1].used = used != 0;
    Data().fields[line - 1].mustBeFilled = mustBeFilled != 0;
    return true;
}

/// The batch for which the script runs, else the one that its project is recording.
BatchInfo BatchOf(const CProject& project)
{
    if (IsBatchScriptRunning() && CurrentScript().context.awaited)
        return Data();
    const auto session = TheBatchManager().Snapshot();
    const BatchInfo* recording =
        session->Batch(project.batch.linked ? session->GetRecordingBatchOfUnit(project.batch.unitIndex) : NoBatch);
    return recording ? *recording : BatchInfo();
}

template <TimeValue BatchFileInfo::*Stored, TimeValue BatchInfo::*Running>
OleDate GetTime(CProject& project)
{
    const std::optional<BatchFileInfo> record = IsBatchProject(&project) ? BatchRecordOf(project) : std::nullopt;
    return OleDate::Of(record ? (*record).*Stored : BatchOf(project).*Running);
}

bool SetAFBatchDirectory(CProject& project, const QString& folder)
{
    project.settings.electronicRecords.destinationFolder = folder;
    return true;
}

bool UpdateBatchFile(CProject& project, int flags, int moreFlags)
{
    constexpr int Configuration = 0x1;
    constexpr int Record = 0x2;
    constexpr int LeaveWindow = 0x1;
    if (!IsBatchProject(&project))
        return false;
    bool done = !(flags & Configuration) || SaveConfiguration(project, true);
    if (flags & Record) {
        done = UpdateBatchRecord(project) && done;
        if (!(moreFlags & LeaveWindow))
            Connected<BatchWindows>().RefreshDatabaseWindow();
    }
    return done;
}

constexpr ScriptMethod Methods[] = {
    Method<Get<&BatchInfo::name>>("BatchGetName"),
    Method<Set<&BatchInfo::name>>("BatchSetName"),
    Method<Get<&BatchInfo::batchText>>("BatchGetBatch"),
    Method<Set<&BatchInfo::batchText>>("BatchSetBatch"),
    Method<Get<&BatchInfo::path>>("BatchGetFileName"),
    Method<Set<&BatchInfo::path>>("BatchSetFileName"),
    Method<Get<&BatchInfo::lotNumber>>("BatchGetLotNumber"),
    Method<Get<&BatchInfo::unitName>>("BatchGetUnitName"),
    Method<Get<&BatchInfo::maskName>>("BatchGetMaskName"),
    SCRIPT_METHOD(BatchGetUnitID),
    SCRIPT_METHOD(BatchGetInfo),
    SCRIPT_METHOD(BatchGetDXInfo),
    SCRIPT_METHOD(BatchSetInfo),
    SCRIPT_METHOD(BatchSetInfoOptions),
    Method<GetTime<&BatchFileInfo::startTime, &BatchInfo::startTime>>("BatchGetStartTime"),
    Method<GetTime<&BatchFileInfo::endTime, &BatchInfo::endTime>>("BatchGetEndTime"),
    SCRIPT_METHOD(SetAFBatchDirectory),
    SCRIPT_METHOD(UpdateBatchFile),
};

} // namespace

ScriptMethods BatchDataMethods()
{
    return Methods;
}

} // namespace script
