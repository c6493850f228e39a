#include "engine/project/file/project_file.h"

#include "common/busy.h"
#include "common/files/damaged_file.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/step_painting.h"
#include "common/strings/stored_text.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/hooks/script_host.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_text.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/stored_projects.h"
#include "engine/project/file/texts.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/project_variables.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/texts.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/repair/data_validation.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/outputs.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/user_access.h"
#include "platform/file_system.h"

#include <algorithm>
#include <new>
#include <span>

namespace {

constexpr char Unreadable[] = "Project cannot be read!";
constexpr char OpeningProject[] = "Opening project...";
constexpr char Corrupt[] = "The project file is corrupt and cannot be loaded!!!";
constexpr char TooNew[] = "The version of the project is %1.1f and is not supported by this ZELK version.";
constexpr char SameIdentity[] =
    "A project with the same ID is already loaded. Projects should not be copied outside ZELK!!!";
constexpr char Restored[] = "%s was damaged and has been replaced by its backup. The damaged file: %s";
constexpr char IndexMissing[] = "At least one corresponding index file of a data file is missing!";

bool IsSound(const QByteArray& projectFile)
{
    const std::optional<ProjectText> text = ProjectText::Split(projectFile);
    return text && text->IsChecksumRight();
}

/// Gives the place where the damaged file is kept. Nothing when the file is sound, is missing or has no sound backup.
std::optional<QString> RestoreProjectFile(const QString& path)
{
    const std::optional<QByteArray> damaged = ReadWholeFile(path);
    const QByteArray backup = ReadFileToBuffer(ReplaceFileExtension(path, ".bak"));
    return damaged && !IsSound(*damaged) && IsSound(backup) ? ReplaceDamagedFile(path, backup) : std::nullopt;
}

/// One opening of a project file.
class ProjectOpener {
public:
    ProjectOpener(CProject& project, const QString& path, const ProjectOpenOptions& options)
        : m_project(project), m_path(path), m_options(options)
    {
    }

    /// With a backup, a file that cannot be read is tried once more before anybody is told.
    ProjectOpenResult Open(const std::optional<platform::FileStatus>& backup = {})
    {
        m_backup = backup;
        try {
            TakeRequest();
            m_reportErrors = m_options.reportErrors && !m_backup;
            ProjectOpenResult result = ReadFile();
            if (result == ProjectOpenResult::Failed && m_backup) {
                m_reportErrors = m_options.reportErrors;
                const std::optional<QString> damaged = RestoreProjectFile(m_path);
                result = ReadFile();
                if (damaged && result == ProjectOpenResult::Opened)
                    ReportRestoration(Format(Restored, m_path, *damaged));
            }
            return result == ProjectOpenResult::Opened ? Finish() : result;
        } catch (const WorkCancelled&) {
            return ProjectOpenResult::Declined;
        } catch (const std::bad_alloc&) {
            if (MayShow())
                ShowMemoryErrorBox();
            return ProjectOpenResult::Refused;
        } catch (...) {
            LogCaughtException("CProject::OpenProject");
            Tell(LoadResourceText(text::OperationFailed));
            return ProjectOpenResult::Failed;
        }
    }

private:
    bool IsQuiet() const { return m_options.flags.Has(ProjectOpenFlag::Quiet); }
    bool MayShow() const { return !IsQuiet() && IsUserInterfaceThread(); }
    bool IsAttended() const { return MayShow() && !Connected<MeasurementControl>().IsStartingUnattended(); }

    void Tell(const QString& message) const
    {
        if (MayShow())
            ServiceMessageText(message);
    }

    void ReportRestoration(const QString& message) const
    {
        AddDeviceMessage(MessageKind::ProjectLoadError, message);
        if (IsAttended())
            Tell(message);
    }

    QString WithPath(const QString& message) const
    {
        return Format("%s:\n%s", message, m_project.files.displayPath.Get());
    }

    void TakeRequest()
    {
        ProjectOpenInfo& request = m_project.document.openInfo;
        if (const std::optional<ProjectOpenInfo> pending = TakePendingOpen(m_path))
            request = *pending;
        SetProjectPath(m_project, m_path);
        m_project.run.condition.Store({});
        m_project.run.condition.Assign(ProjectState::LocalCopy, !m_options.serverPath.isEmpty());

        // The data lie where the project really is: on the server, or in the batch file.
        const QString realPath = request.displayPath.isEmpty() ? m_options.serverPath : request.displayPath;
        if (!realPath.isEmpty() && realPath != m_path) {
            m_project.files.displayPath = realPath;
            m_project.files.dataBasePath = realPath;
        }
        m_project.recorded.dataOffset = m_options.flags.Has(ProjectOpenFlag::IgnoreDataOffset)
                                            ? 0
                                            : m_options.dataOffset.value_or(request.dataOffset);
    }

    /// What an earlier attempt has read must not be added to.
    void ResetProject()
    {
        const bool isRemoteView = m_project.IsRemoteView();
        m_project.layout = {};
        m_project.scanDevices.clear();
        m_project.channels = {};
        m_project.settings = {};
        if (isRemoteView)
            m_project.settings.origin = ProjectOrigin::RemoteView;
        std::scoped_lock lock(m_project.variables.lock);
        m_project.variables.list.clear();
    }

    ProjectOpenResult FailWith(const QString& message, bool show) const
    {
        if (!m_reportErrors)
            return ProjectOpenResult::Failed;
        if (show)
            Tell(message);
        RemoteServer& server = Connected<RemoteServer>();
        const int client = server.ZServFindClient(m_project.document.openInfo.remoteClient);
        if (client != RemoteServer::NoClient && IsUserInterfaceThread())
            server.ZServSendToClient(client, ZCLIENT_MSG_LOAD_RESULT, {.text = ToStoredText(CollectedMessages())});
        return ProjectOpenResult::Failed;
    }

    ProjectOpenResult ReadFile()
    {
        const auto status = platform::GetFileStatus(ApplyPathSubstitutions(m_path));
        if (!status)
            return ProjectOpenResult::Failed;
        const auto run = [&](const LongWork& work) {
            if (status->size >= LargeProjectFile)
                DoLongWork(OpeningProject, IsAttended() ? Flags<BusyFlag>() : BusyFlag::NoCancel, work);
            else
                work([](double) {});
        };
        std::optional<QByteArray> bytes;
        std::optional<ProjectText> file;
        bool isChecksumRight = false;
        run([&](const WorkReport&) {
            bytes = OpenFileShared(m_path, OpenMode::Read).ReadAll();
            file = bytes ? ProjectText::Split(*bytes) : std::nullopt;
            isChecksumRight = file && file->IsChecksumRight();
        });
        if (!file)
            return FailWith(Unreadable, IsAttended());
        if (!(file->Version() <= ProjectFileVersion + FileVersion::Tolerance))
            return FailWith(Format(TooNew, file->Version()), true);
        const bool isDamaged = !isChecksumRight && !IsMasterControlOn();
        if (isDamaged && file->Version() > FileVersion::LastWithoutChecksum)
            return FailWith(Corrupt, IsAttended());

        ResetProject();
        m_project.files.knownFileTime = status->modifiedUtcMilliseconds;
        const bool hasOwners = file->ReadHead(m_project, m_options.flags.Has(ProjectOpenFlag::IgnoreOrigin));
        // As an ordinary project, the forged member of a batch file would have its scripts run.
        const bool isForged =
            !m_project.files.batchFilePath.IsEmpty() && m_project.settings.origin != ProjectOrigin::BatchFile;
        if (isForged || (hasOwners && !CheckAccess()) || !CheckIdentity())
            return ProjectOpenResult::Refused;
        if (!file->ReadBody(m_project, run))
            return FailWith(Unreadable, IsAttended());
        if (isDamaged && m_project.settings.format.blockCrc)
            return FailWith(Corrupt, true);
        // With its backup there, a start need not write it again.
        const bool isBackedUp = m_backup && m_backup->size == status->size &&
                                m_backup->modifiedUtcMilliseconds >= status->modifiedUtcMilliseconds;
        NoteStoredProject(m_path, isBackedUp ? status->modifiedUtcMilliseconds : 0, DigestOf(*bytes));
        return ProjectOpenResult::Opened;
    }

    bool CheckAccess() const
    {
        if (m_options.flags.HasAny({ProjectOpenFlag::IgnoreDataOffset, ProjectOpenFlag::SkipAccessCheck}) ||
            CheckProjectAccess(m_project.settings.owners))
            return true;
        Tell(WithPath(LoadResourceText(text::NoProjectAccess)));
        return false;
    }

    bool IsTwin(const CProject& other) const
    {
        const bool isAtAnotherServer =
            m_project.IsRemoteView() && other.remote.serverConnection != m_project.remote.serverConnection;
        return &other != &m_project && other.settings.guid == m_project.settings.guid &&
               other.IsRemoteView() == m_project.IsRemoteView() && !isAtAnotherServer &&
               !IsSamePath(other.files.path, m_path) && !IsSamePath(other.files.pendingPath, m_path);
    }

    bool CheckIdentity() const
    {
        if (m_project.document.openKind != OpenKind::Visible ||
            std::ranges::none_of(ProjectDocuments(), [this](const auto& other) { return IsTwin(*other); }))
            return true;
        // The oldest files have no identity.
        if (m_project.settings.origin == ProjectOrigin::BatchFile || m_project.settings.guid.isNull()) {
            NewProjectIdentity(m_project);
            return true;
        }
        Tell(WithPath(SameIdentity));
        return false;
    }

    ProjectOpenResult Finish()
    {
        if (const QString& file = m_project.document.openInfo.functionFile; !file.isEmpty())
            m_project.settings.functionFile = file;
        if (m_project.settings.origin == ProjectOrigin::BatchFile)
            Connected<BatchFiles>().UseBatchMembers(m_project);
        MakeDataFileName(m_project);
        if (!m_options.dataFilePath.isEmpty())
            m_project.files.dataFile = m_options.dataFilePath;
        PaintBetweenSteps();
        // Only an open one can be given another file of user functions.
        if (!InitMath(m_project, IsQuiet()) && m_project.document.openKind != OpenKind::Visible)
            return ProjectOpenResult::Failed;
        UpdateSetDeviceFlag(m_project);

        const ProjectOpenResult result = ExamineData();
        if (result == ProjectOpenResult::Opened)
            LoadFollowUps();
        return result;
    }

    ProjectOpenResult ExamineData()
    {
        if (!m_project.settings.home.path.Get().isEmpty())
            LoadFilesAtHome(m_project);
        // Without their stored list every automatic file must be read, which takes a while.
        const bool mustScan =
            m_project.settings.autoFile.IsOn() && LoadAFInfo(m_project, m_project.autoFiles.list) <= 0;
        UpdateDataFileInfo(m_project, mustScan && IsAttended());
        // A torn file counts as without data, but can be repaired only in its own format. Zero measurements have it
        // too.
        if (m_project.settings.format.indexType == IndexType::WholeSeconds && !HasAnyData(m_project) &&
            !FileExists(GetDerivedFileName(m_project)))
            UpgradeTimeStorage(m_project);

        if (m_project.run.condition.Has(ProjectState::DataFileCorrupt)) {
            const QString message = LoadResourceText(text::DataFileCorrupt);
            if (IsServiceMode() && HasUnreadableFile()) {
                ReportAsService(message);
                return ProjectOpenResult::Failed;
            }
            if (IsServiceMode() || WorkForOthers::IsOn())
                WriteLogLine(Format("Damaged scans are skipped: %s", m_project.files.displayPath.Get()));
            else if (IsAttended() && !AskAboutCorruptData(message))
                return ProjectOpenResult::Declined;
        }
        if (m_project.run.condition.Has(ProjectState::IndexFileMissing)) {
            if (IsServiceMode())
                ReportAsService(IndexMissing);
            else if (IsAttended())
                Tell(WithPath(IndexMissing));
            // A document starts once a full disk has room for it. Whatever reads a helper's data would find none.
            if (IsServiceMode() && m_project.document.openKind == OpenKind::Hidden)
                return ProjectOpenResult::Failed;
        }
        return ProjectOpenResult::Opened;
    }

    /// Rather than one whose damaged blocks can be skipped.
    bool HasUnreadableFile() const
    {
        const DataFileTimes times = GetDataFileTimes(m_project, m_project.files.dataFile);
        return (times.status != DataFileStatus::Valid && times.blockCount == 0) ||
               std::ranges::count(CopyAutoFileList(m_project), AutoFileHealth::NoReadableTimes, &AFInfo::health) > 0;
    }

    void ReportAsService(const QString& message) const
    {
        AddDeviceMessage(MessageKind::ProjectLoadError, Format("%s: %s", message, m_project.files.displayPath.Get()));
    }

    bool AskAboutCorruptData(const QString& message)
    {
        const RequestResult answer =
            ShowRequestDialog(text::ZelkMessage, WithPath(message), text::Continue, "Validate file");
        if (answer == REQ_NO)
            CheckDataFiles(m_project);
        return answer != REQ_CANCEL;
    }

    void LoadFollowUps()
    {
        const bool mayUseWindows = IsUserInterfaceThread();
        if (mayUseWindows)
            Connected<WindowLayouts>().LoadWindowLayouts(m_project);
        ReadZeroMeasurement(m_project);
        // Without a file of their own, the events that an old project file held must stay.
        if (FileExists(GetChannelEventFileName(m_project)))
            ReadChannelEvents(m_project);
        if (FileExists(GetEventLogFileName(m_project)))
            AwaitEventLog(m_project, IsQuiet());
        if (m_project.settings.origin == ProjectOrigin::BatchFile)
            Connected<BatchFiles>().ReadStoredRecord(m_project);
        Connected<ResourceAnalyses>().LoadRADataPoints(m_project);
        Connected<PluginHooks>().ProjectLoaded(m_project);
        UpdateOutputUseFlag(m_project);
        Connected<ScriptHost>().LoadScripts(m_project, IsQuiet());
        Connected<ScriptHost>().CallScriptEvent(m_project, ScriptEvent::ProjectOpened);
        if (mayUseWindows && Settings()->processMonitor.opening == ProcessMonitorOpening::WithProject)
            Connected<StatusWindow>().OpenStatusBarLinks(m_project);
        AssignBatchUnit(m_project, m_project.document.openInfo);
    }

    CProject& m_project;
    const QString m_path;
    const ProjectOpenOptions m_options;
    std::optional<platform::FileStatus> m_backup;
    bool m_reportErrors = true;
};

} // namespace

ProjectOpenResult OpenProject(CProject& project, const QString& path, const ProjectOpenOptions& options)
{
    return ProjectOpener(project, path, options).Open();
}

ProjectOpenResult OpenProjectWithBackup(CProject& project, const QString& path, ProjectOpenOptions options)
{
    return ProjectOpener(project, path, options)
        .Open(platform::GetFileStatus(ApplyPathSubstitutions(ReplaceFileExtension(path, ".bak"))));
}
