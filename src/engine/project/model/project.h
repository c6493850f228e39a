#pragma once

#include "engine/project/model/channels/channel_list.h"
#include "engine/project/model/document_state.h"
#include "engine/project/model/run_state.h"
#include "engine/project/model/scan_layout.h"
#include "engine/project/model/settings/project_settings.h"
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

#include <memory>
#include <vector>

/// One measurement project. It is data: its operations are free functions, declared in one header per topic.
///
/// `settings`, `channels`, `scanDevices`, `layout` and the stored variables are what the project file holds. The GUI
/// thread changes them, in a running project only while the measurement thread is held off. Any other thread that reads
/// them holds one of the three locks that a change takes: `DataFileLock`, `history.lock` or `ChannelAlarmLock`.
class CProject : public std::enable_shared_from_this<CProject> {
    CProject();
    friend std::shared_ptr<CProject> MakeProject(OpenKind kind);

public:
    ~CProject();
    CProject(const CProject&) = delete;
    CProject& operator=(const CProject&) = delete;

    ProjectSettings settings;
    ChannelList channels;
    std::vector<ScanDeviceEntry> scanDevices;    ///< at most `MaxScanDevices`; shadow devices come last
    std::vector<ShadowDeviceInfo> shadowDevices; ///< wishes of scripts, entered into `scanDevices` at the start
    ScanLayout layout;

    ProjectFiles files;
    DocumentState document;
    EditState edit;
    BatchLink batch;
    ProjectRunState run;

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

    /// As titles and lists show it.
    QString Name() const;
    bool IsMeasuring() const { return run.state.Has(RunState::Measuring); }
    bool IsRemoteView() const { return settings.origin == ProjectOrigin::RemoteView; }
    bool HasRecordedData() const { return !run.condition.Has(ProjectState::NoRecordedData); }
};

/// A project with the defaults of a new one and no channels. It is among the open projects until its last owner
/// lets go, but not among the documents (see open_projects.h). Any thread.
std::shared_ptr<CProject> MakeProject(OpenKind kind = OpenKind::Hidden);

/// Gives the project a new GUID.
void NewProjectIdentity(CProject& project);

/// False for a foreign project, a running one, one that was never saved and one that an editor is open on.
bool IsEditable(const CProject& project);

/// Whether the current run produces this output: a reference run none, a test run the chosen ones.
bool RunAllows(const CProject& project, TestAction action);

/// The use count defers closing. Prefer `ProjectUse`.
void IncrementProjectCounter(CProject& project);
void DecrementUseCount(CProject& project);

/// Keeps a project alive and open during long work on it. Any thread.
class ProjectUse {
public:
    explicit ProjectUse(CProject& project);
    ~ProjectUse();
    ProjectUse(const ProjectUse&) = delete;
    ProjectUse& operator=(const ProjectUse&) = delete;

private:
    std::shared_ptr<CProject> m_project;
};
