#include "features/batch/session/batch_filing.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/painted_waits.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/file/batch_header.h"
#include "features/batch/file/batch_paths.h"
#include "features/batch/file/batch_recovery.h"
#include "features/batch/file/batch_writer.h"
#include "features/batch/session/session_info.h"

namespace {

/// The unit may have another project by now.
std::shared_ptr<CProject> FindProjectOf(const BatchSessionInfo& session, const BatchInfo& batch)
{
    if (session.HasUnit(batch.unit) && IsSamePath(session.units[batch.unit].projectName, batch.projectPath)) {
        if (std::shared_ptr<CProject> project = session.units[batch.unit].project.lock())
            return project;
    }
    const std::shared_ptr<CProject> project = MakeProject();
    const ProjectOpenOptions options{.flags = {ProjectOpenFlag::Quiet, ProjectOpenFlag::SkipAccessCheck}};
    return OpenProject(*project, batch.projectPath, options) == ProjectOpenResult::Opened ? project : nullptr;
}

class Filing {
public:
    Filing(const BatchSessionInfo& session, BatchInfo& batch, CProject& project)
        : m_database(session.database), m_batch(batch), m_project(project), m_record(MakeBatchFileInfo(batch))
    {
        const QString folder = ExpandTimePlaceholders(batch.startTime, ApplyPathSubstitutions(session.folder));
        m_record.path =
            batch.path.isEmpty() ? MakeBatchFilePath(folder, batch.name) : ConfineBatchFilePath(folder, batch.path);
        const QString& directory = session.MaskOf(batch).directory;
        m_record.directory = directory.isEmpty() ? batch.unitName : ExpandTimePlaceholders(batch.startTime, directory);
        PluginHooks& plugin = Connected<PluginHooks>();
        m_record.directory = plugin.DLLSetAFDBDirectory(m_record.directory).value_or(m_record.directory);
        plugin.ModifyBatchFileInfo(project, m_record, m_database);
        m_target = m_record.path;
    }

    bool Run()
    {
        // The batch's last scans may be the first that the project's own folder has refused.
        SaveManager& saves = TheSaveManager();
        if (saves.CanUseAlternativeDirectory() && saves.HasPendingSave(m_project, SaveKind::ProjectData))
            saves.ResolveFailedSaves(m_project);
        if (!AwaitLastScans() || !DrainProjectSaves(m_project))
            return false;
        if (m_project.saving.inAlternativeFolder && !FileExists(BesideProject()))
            return LeaveBesideProject();
        m_record.path = FindPlaceOfBatch(m_batch.guid, m_target);
        if (!EnsureBatchFolder(m_record.path) || (!FileExists(m_record.path) && !Pack(m_record.path)))
            return LeaveInAlternativeFolder();
        return FileBatchRecord(m_database, m_record) ||
               (TheSaveManager().CanUseAlternativeDirectory() &&
                AddBatchRecoveryEntry(m_database, m_record.path, m_record.path));
    }

    const QString& Target() const { return m_target; }

private:
    /// The other units do not wait for a disk that refuses them, or a drive that is away.
    bool AwaitLastScans() const
    {
        constexpr double LongestWaitSeconds = 30;
        constexpr int PollMilliseconds = 20;
        const PaintedWaits waits;
        SaveManager& saves = TheSaveManager();
        const std::uint64_t lastSave = saves.SaveMark(); // The project may be recording the next batch.
        for (const double start = GetPerformanceSeconds(); !saves.WaitForProjectSaved(m_project, 0, lastSave);
             SleepMilliseconds(PollMilliseconds)) {
            if (m_project.saving.writeError != WriteErrorState::None || IsDriveSilent(m_project.files.path) ||
                GetPerformanceSeconds() - start > LongestWaitSeconds)
                return false;
        }
        return true;
    }

    QString BesideProject() const { return ReplaceFileExtension(m_project.files.path, BatchFileExtension); }

    bool Pack(const QString& path, Flags<BatchFileOption> options = BatchFileOption::WhollyHere)
    {
        return MakeBatchFile(m_project, path, options | BatchFileOption::OwnAlarms, m_batch, m_record).has_value();
    }

    /// Part of the recording is at home and out of reach; the file is completed when the project returns there. A
    /// later batch of the same absence lies wholly in the alternative folder, and is packed as usual.
    bool LeaveBesideProject()
    {
        const QString beside = BesideProject();
        {
            const std::scoped_lock lock(DataFileLock());
            m_project.settings.batchRestore = {m_database, m_target, m_batch.dataName};
        }
        const bool packed = SaveProjectFile(m_project) == SaveResult::Saved && Pack(beside, BatchFileOption::Quiet);
        {
            // The project returns under this lock, so either it will find the file, or it is home already.
            const std::scoped_lock lock(DataFileLock());
            if (m_project.saving.inAlternativeFolder)
                return packed;
        }
        RemoveFile(beside);
        return Run();
    }

    bool LeaveInAlternativeFolder()
    {
        if (!TheSaveManager().CanUseAlternativeDirectory())
            return false;
        const QString waiting =
            FindPlaceOfBatch(m_batch.guid, ReplaceFileDirectory(m_target, Settings()->folders.alternativeSaving));
        if ((!FileExists(waiting) && !Pack(waiting)) || !AddBatchRecoveryEntry(m_database, waiting, m_target))
            return false;
        AddDeviceMessage(MessageKind::SavingToAlternativeDrive, waiting);
        return true;
    }

    const QString m_database;
    const BatchInfo& m_batch;
    CProject& m_project;
    BatchFileInfo m_record;
    QString m_target;
};

} // namespace

bool FileEndedBatch(const BatchSessionInfo& session, BatchInfo& batch)
{
    QString failedFile = batch.projectPath;
    if (const std::shared_ptr<CProject> project = FindProjectOf(session, batch)) {
        Filing filing(session, batch, *project);
        if (filing.Run())
            return true;
        failedFile = filing.Target();
    }
    if (!std::exchange(batch.failureReported, true))
        AddDeviceMessage(MessageKind::BatchFileError, failedFile);
    return false;
}
