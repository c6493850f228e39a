#include "features/scripting/methods/methods.h"

#include "engine/project/file/file_names.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/scan/time_base.h"
#include "features/scripting/methods/channel_fields.h"

namespace script {

namespace {

ScanChannelInfo Newest(const Channel& channel)
{
    return channel.run.current;
}

ScanChannelInfo Saved(const CProject& project, const Channel& channel)
{
    const std::scoped_lock lock(project.history.lock); // in the middle of a scan, neither need be it
    return project.recording.currentIsSaved ? channel.run.current : channel.run.lastSaved;
}

float GetOnlineSavedData(CProject& project, Channel& channel)
{
    const ScanChannelInfo value = Saved(project, channel);
    return value.IsValid() ? value.value : 0;
}

int GetOnlineSavedDataStatus(CProject& project, Channel& channel)
{
    return Saved(project, channel).status;
}

OleDate GetOnlineTime(CProject& project)
{
    return OleDate::Of(project.run.scanTime);
}

OleDate GetOnlineSavedTime(CProject& project)
{
    return OleDate::Of(project.recording.lastSaveTime);
}

int GetOnlineSampleCount(CProject& project)
{
    return project.run.fileScanCount;
}

int GetOnlineTotalSampleCount(CProject& project)
{
    return project.run.scanCount;
}

double GetOnlineTotalRuntime(CProject& project)
{
    return GetMeasurementSeconds(project);
}

bool ProjectDataAvailable(CProject& project)
{
    return project.HasRecordedData();
}

QString AFLastCompletedFile(CProject& project)
{
    return project.autoFiles.lastFinishedFile;
}

QString AFCurrentOnlineFile(CProject& project)
{
    return project.files.onlineDataFile;
}

QString GetCurrentDataFile(CProject& project)
{
    return project.saving.inAlternativeFolder ? project.files.onlineDataFile : project.files.dataFile;
}

/// Whatever its name says: scripts rely on this result.
QString GetHostnameByIP(CProject& project, const QString&, int)
{
    return GetCurrentDataFile(project);
}

bool SetAFOnlineRecordName(CProject& project, const QString& name, int)
{
    if (!RequestAutoFileChange(project, name))
        return false;
    if (!project.IsMeasuring()) {
        project.run.jobs.Clear(ProjectJob::ChangeAutoFile);
        MakeOnlineDataPath(project);
    }
    project.run.jobs.Set({ProjectJob::FilesChanged, ProjectJob::RefreshTitles});
    project.run.serviceJobs.Set(ServiceJob::UpdateDataFileInfo);
    return true;
}

void ClearSaveBuffer(CProject& project)
{
    project.run.serviceJobs.Set(ServiceJob::RestartOnlineBuffer);
}

constexpr ScriptMethod Table[] = {
    Method<ValidValueOf<Newest>>("GetOnlineData"),
    Method<StatusOf<Newest>, -1>("GetOnlineDataStatus"),
    Method<ValueField<Newest>>("GetOnlineDataField"),
    Method<StatusField<Newest>>("GetOnlineDataStatusField"),
    SCRIPT_METHOD(GetOnlineSavedData),
    Method<GetOnlineSavedDataStatus, -1>("GetOnlineSavedDataStatus"),
    SCRIPT_METHOD(GetOnlineTime),
    SCRIPT_METHOD(GetOnlineSavedTime),
    SCRIPT_METHOD(GetOnlineSampleCount),
    SCRIPT_METHOD(GetOnlineTotalSampleCount),
    SCRIPT_METHOD(GetOnlineTotalRuntime),
    SCRIPT_METHOD(ProjectDataAvailable),
    SCRIPT_METHOD(AFLastCompletedFile),
    SCRIPT_METHOD(AFCurrentOnlineFile),
    SCRIPT_METHOD(GetCurrentDataFile),
    SCRIPT_METHOD(GetHostnameByIP),
    SCRIPT_METHOD(SetAFOnlineRecordName),
    SCRIPT_METHOD(ClearSaveBuffer),
};

} // namespace

ScriptMethods OnlineMethods()
{
    return Table;
}

} // namespace script
