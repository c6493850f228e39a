#include "engine/project/model/project.h"

#include "common/files/files.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/model/state/gap_state.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/project_variables.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/model/state/view_state.h"

struct CProject::Parts {
    ProjectAlarms alarms;
    AutoFileState autoFiles;
    DAFState daf;
    EventState events;
    GapState gaps;
    ScanHistory history;
    MathState math;
    RecordedData recorded;
    RecordingState recording;
    RemoteState remote;
    SaveTarget saving;
    StatisticResults statistics;
    ProjectVariables variables;
    ViewState views;
};

CProject::CProject()
    : m_parts(std::make_unique<Parts>()), alarms(m_parts->alarms), autoFiles(m_parts->autoFiles), daf(m_parts->daf),
      events(m_parts->events), gaps(m_parts->gaps), history(m_parts->history), math(m_parts->math),
      recorded(m_parts->recorded), recording(m_parts->recording), remote(m_parts->remote), saving(m_parts->saving),
      statistics(m_parts->statistics), variables(m_parts->variables), views(m_parts->views)
{
}

CProject::~CProject()
{
    UnregisterOpenProject(this);

    // The project file of a remote view is only a copy of what the server sent. A file that merely says it is one,
    // with no server behind it, is somebody's and stays.
    if (IsRemoteView() && remote.serverConnection >= 0 && !edit.isWorkingCopy && !files.IsUnnamed())
        RemoveFile(files.path);
}

std::shared_ptr<CProject> MakeProject(OpenKind kind)
{
    std::shared_ptr<CProject> project(new CProject);
    project->document.openKind = kind;
    RegisterOpenProject(project);
    return project;
}

void NewProjectIdentity(CProject& project)
{
    project.settings.guid = QUuid::createUuid();
}

bool IsEditable(const CProject& project)
{
    const auto isForeign = [](ProjectOrigin origin) {
        return origin != ProjectOrigin::Local && origin != ProjectOrigin::DeviceDownload;
    };
    if (isForeign(project.settings.origin) && isForeign(project.settings.storedOrigin))
        return false;
    return !project.IsMeasuring() &&
           !project.run.condition.HasAny(
               {ProjectState::ConfigurationOpen, ProjectState::NeverSaved, ProjectState::ScreenEditorOpen});
}

bool RunAllows(const CProject& project, TestAction action)
{
    const Flags<RunKind> kind = project.run.kind.Load();
    if (kind.Has(RunKind::Reference))
        return false;
    return !kind.Has(RunKind::Test) || project.run.testActions.Has(action);
}

void IncrementProjectCounter(CProject& project)
{
    ++project.document.useCount;
}

void DecrementUseCount(CProject& project)
{
    int count = project.document.useCount;
    while (count > 0 && !project.document.useCount.compare_exchange_weak(count, count - 1)) {
    }
}

ProjectUse::ProjectUse(CProject& project) : m_project(project.shared_from_this())
{
    IncrementProjectCounter(*m_project);
}

ProjectUse::~ProjectUse()
{
    DecrementUseCount(*m_project);
}
