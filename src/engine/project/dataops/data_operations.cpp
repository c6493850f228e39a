#include "engine/project/dataops/data_operations.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/dataops/gaps/manual_gap_filling.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_access.h"

#include <algorithm>

namespace {

bool IsClientOfServer()
{
    const int connection = Connected<RemoteClient>().ProjectServerConnection();
    return connection >= 0 && connection < RemoteServerCount;
}

std::size_t CountAutoFiles(const CProject& project)
{
    const std::scoped_lock lock(AutoFileListLock());
    return project.settings.autoFile.IsOn() ? project.autoFiles.list.size() : 0;
}

} // namespace

bool IsRunningAnywhere(const CProject& project)
{
    return project.IsMeasuring() ||
           (project.IsRemoteView() && !project.run.condition.Has(ProjectState::MeasurementEnded));
}

DataOperationRules GetDataOperationRules(const CProject* project)
{
    const bool local = !IsClientOfServer();
    DataOperationRules rules;
    rules.removeProjects = local && CheckUserRight(Right::RemoveProject);
    rules.combineProjects = local && CheckUserRight(Right::CombineProjects);
    if (!project)
        return rules;

    const ProjectSettings& settings = project->settings;
    const auto may = [project](Right right) { return CheckUserRight(right, project); };
    const bool batchFile = settings.origin == ProjectOrigin::BatchFile;
    const bool received = settings.origin == ProjectOrigin::ReceivedFile;
    const bool ours = !IsRecordedElsewhere(*project);
    const bool changeable = local && ours && !batchFile && !received;
    const bool running = IsRunningAnywhere(*project) || !ours;
    const bool betweenBatches = project->batch.linked && project->run.condition.Has(ProjectState::RecordingStopped);
    const bool hasData = project->HasRecordedData();
    const std::size_t autoFiles = CountAutoFiles(*project);

    rules.copy =
        local && !received && (batchFile || may(Right::CopyProjectWithoutData) || may(Right::CopyProjectWithData));
    rules.combineProjects = rules.combineProjects && changeable;
    rules.deleteLogFiles = changeable && may(Right::RemoveLogFiles);
    rules.deleteData = changeable && !running && hasData && may(Right::DeleteProjectData);
    rules.combineAutoFiles = changeable && autoFiles > 0 && may(Right::CombineAutoFiles);
    rules.deleteAutoFiles = changeable && autoFiles > 0 && may(Right::RemoveAutoFiles);
    rules.combineWithOriginal = (!running || betweenBatches) && !settings.home.path.Get().isEmpty() &&
                                CheckUserRight(Right::CombineWithOriginal);
    rules.checkData = ours && (!running || autoFiles > 1) && hasData && CheckUserRight(Right::CheckDataIntegrity);
    // What the service records, it fills itself, from the memory of its devices.
    const bool isOfService = project->remote.serverConnection == LocalServiceConnection;
    const bool isFillable =
        ours ? local || !project->IsRemoteView() : isOfService && !GapCapableDevices(*project).empty();
    rules.fillGaps = isFillable && hasData && CheckUserRight(Right::GapFilling);
    rules.createIndex = IsMasterControlOn() && settings.format.saveMode == SaveMode::ChangedValues;
    rules.createEmptyFile = IsMasterControlOn();
    rules.updateCloud = settings.cloudConnection >= 0;
    rules.updateSql = settings.sqlConnection >= 0;
    rules.deleteZeroMeasurement = ours && !settings.zeroMeasurement.records.empty();
    return rules;
}

bool CreateIndexFiles(CProject& project)
{
    const WaitCursor wait;
    const ProjectUse use(project);
    bool built = true;
    {
        const DataMaintenance maintenance(project);
        for (const QString& file : ListDataFiles(project))
            built = AwaitDataFileInfo(project, file) && built;
    }
    UpdateDataFileInfo(project);
    return built;
}

void WidenReupload(CProject& project, TimeRange& pending, TimeRange range)
{
    if (!(range.first > 0))
        return;
    const std::scoped_lock lock(project.remote.lock);
    pending = {pending.first > 0 ? std::min(pending.first, range.first) : range.first,
               std::max(pending.last, range.last)};
}

bool RemoveZeroMeasurement(CProject& project)
{
    const QString file = GetDerivedFileName(project);
    if (IsRecordedElsewhere(project) || (FileExists(file) && RemoveFile(file, ErrorMode::Show) != FILE_OK))
        return false;
    RemoveFile(MakeDeviceDataFileName(file));
    RemoveFile(ReplaceFileExtension(file, "zmi"));
    const ProjectLock lock(project);
    project.settings.zeroMeasurement.records.clear();
    project.settings.zeroMeasurement.selected = -1;
    ResetScanFlags(project);
    return true;
}
