#include "engine/project/change/stored_changes.h"

#include "common/connector.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/change/take_over.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/stored_projects.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/tokens/variables.h"

void TakeStoredChanges(CProject& project)
{
    if (project.IsMeasuring() || project.IsRemoteView() || project.run.condition.Has(ProjectState::ScreenEditorOpen))
        return;
    const QString path = project.files.path;
    const std::int64_t fileTime = GetProjectFileTime(path);
    if (fileTime == project.files.knownFileTime || !IsUnchangedHere(project))
        return;
    const std::shared_ptr<CProject> stored = ReadStoredSetup(path);
    if (!stored || stored->settings.guid != project.settings.guid)
        return;
    stored->settings.origin = project.settings.origin;
    // Some drives round the times of their files later on.
    if (DigestOf(*stored) == DigestOf(project)) {
        project.files.knownFileTime = fileTime;
        return;
    }
    // The other one may have deleted the data. But with an older file that was brought back, they could not be read.
    if (!FitsRecordedData(project, *stored))
        UpdateDataFileInfo(project);
    if (IsRecordedWithOtherChannels(project) || !FitsRecordedData(project, *stored))
        return;
    const std::vector<int> formerIds = ChannelIds(project);
    WaitUntilUnused(project);
    TakeOverConfiguration(project, *stored, TakeMath::Yes, true);
    for (const ProjectVariableInfo& variable : stored->variables.list)
        SetVariable(project, variable.name, variable.value, variable.flags);
    Connected<ResourceAnalyses>().LoadRADataPoints(project);
    UpdateSetDeviceFlag(project);
    ReloadChannelEvents(project);
    if (const auto renumbering = FollowChannels(formerIds, project))
        Connected<WindowLayouts>().FollowChannels(project, *renumbering, true);
    MakeDataFileName(project);
    UpdateDataFileInfo(project);
    project.files.knownFileTime = fileTime;
    NoteStoredProject(path, fileTime, DigestOf(project));
    Connected<ProjectViews>().UpdateAllViews(project, ProjectViewHint::SettingsChanged);
    PostCommand({.code = MF_CMD_NOTIFY_CONFIG_CHANGED, .projectGuid = project.settings.guid});
}
