#include "features/export/export_queue.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/painted_waits.h"
#include "common/system/main_tick_rest.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/relocation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/messages/messages.h"
#include "features/export/text_export.h"
#include "features/export/texts.h"

#include <QScopedValueRollback>

namespace {

/// Half of a tick.
constexpr std::chrono::milliseconds Slice{25};
/// A disk that keeps failing does not hold an export up for ever.
constexpr double LongestSaveWait = 30;

bool WaitsForTrigger(const CProject& project)
{
    return project.run.triggerState == TriggerState::WaitingForStart;
}

/// While the project's drive is away, nobody can read what was recorded there before.
bool LacksDataAtHome(const CProject& project, const QString& dataFile)
{
    const auto isSame = [&](const AFInfo& file) { return IsSamePath(file.path, dataFile); };
    return project.saving.inAlternativeFolder &&
           (dataFile.isEmpty() || std::ranges::any_of(ListFilesAtHome(project), isSame));
}

} // namespace

struct ExportQueue::Entry {
    Entry(CProject& owner, const QString& file) : project(owner), use(owner), dataFile(file) {}

    /// A project that scans fast always has something to save, but this one waits only for what was queued before it.
    bool IsOnDisk() const { return !TheSaveManager().HasPendingSave(project, SaveKind::ProjectData, lastSave); }

    bool HasWaitedLong() const { return GetPerformanceSeconds() - queued > LongestSaveWait; }

    /// False when there is nothing to export.
    bool Begin()
    {
        const ExportRequest request{.dataFile = dataFile, .flags = ExportFlag::Silent};
        if (const std::optional<ExportJob> job = PrepareExport(project, request))
            writer.emplace(project, *job, ChooseSilentTarget(project, request, *job));
        return writer.has_value();
    }

    CProject& project;
    const ProjectUse use;
    const MainTickUse tickUse;
    const QString dataFile;
    const double queued = GetPerformanceSeconds();
    const std::uint64_t lastSave = TheSaveManager().SaveMark();
    QStringList filesToDelete;
    std::optional<TextExport> writer;
};

ExportQueue::ExportQueue() = default;
ExportQueue::~ExportQueue() = default;

bool ExportQueue::ExportProjectDataWhenIdle(CProject& project, const ExportRequest& request)
{
    if (WaitsForTrigger(project))
        return false;
    TheSaveManager().WaitForProjectSaved(project, LongestSaveWait);
    return ExportProjectData(project, request);
}

void ExportQueue::QueueExport(CProject& project, const QString& dataFile)
{
    if (WaitsForTrigger(project))
        return;
    const bool isIncomplete = LacksDataAtHome(project, dataFile);
    const std::scoped_lock lock(m_mutex);
    if (isIncomplete)
        m_awaited.push_back({project.weak_from_this(), dataFile});
    else
        m_entries.emplace_back(project, dataFile);
}

bool ExportQueue::DeleteAfterExport(const QString& dataFile, const QStringList& files)
{
    if (IsUserInterfaceThread())
        QueueAwaited(nullptr); // A file that has come home has another path there.
    const std::scoped_lock lock(m_mutex);
    if (const auto awaited = std::ranges::find(m_awaited, dataFile, &AwaitedExport::dataFile);
        awaited != m_awaited.end()) {
        awaited->filesToDelete += files;
        return true;
    }
    const auto last = std::ranges::find(m_entries.rbegin(), m_entries.rend(), dataFile, &Entry::dataFile);
    if (last == m_entries.rend())
        return false;
    last->filesToDelete += files;
    return true;
}

void ExportQueue::QueueAwaited(const CProject* project)
{
    const std::scoped_lock lock(m_mutex);
    std::erase_if(m_awaited, [&](const AwaitedExport& awaited) {
        const std::shared_ptr<CProject> owner = awaited.project.lock();
        const bool mayWait = owner && (owner.get() != project || owner->IsMeasuring());
        if (!owner || (owner->saving.inAlternativeFolder && mayWait))
            return !owner;
        const auto present = [&](const QString& file) {
            return file.isEmpty() || owner->saving.inAlternativeFolder
                       ? file
                       : ReplaceFileExtension(
                             MakeSubDataFileName(owner->files.path, GetFileTitleAfterTilde(file, true)),
                             GetPathExtension(file));
        };
        Entry& entry = m_entries.emplace_back(*owner, present(awaited.dataFile));
        std::ranges::transform(awaited.filesToDelete, std::back_inserter(entry.filesToDelete), present);
        return true;
    });
}

void ExportQueue::ServeExports()
{
    QueueAwaited(nullptr);
    Entry* const entry = FirstOf(nullptr);
    if (!entry)
        return;
    if (entry->writer || ((entry->IsOnDisk() || entry->HasWaitedLong()) && ReachesFolder()))
        Work(*entry, std::chrono::steady_clock::now() + Slice);
}

/// A silent drive gets its files once it answers.
bool ExportQueue::ReachesFolder()
{
    const QString folder = GetProgramFolders().exports;
    const DriveAnswer answer = AskDriveOf(folder);
    if (answer == DriveAnswer::None && !std::exchange(m_isSilenceReported, true))
        AddDeviceMessage(MessageKind::DiskWriteError, folder);
    m_isSilenceReported &= answer != DriveAnswer::Prompt;
    return answer == DriveAnswer::Prompt;
}

void ExportQueue::FinishExports(const CProject& project)
{
    if (IsUserInterfaceThread())
        FinishAllOf(&project);
}

void ExportQueue::FinishAll()
{
    FinishAllOf(nullptr);
}

ExportQueue::Entry* ExportQueue::FirstOf(const CProject* project)
{
    if (m_working)
        return nullptr;
    const std::scoped_lock lock(m_mutex);
    const auto found =
        std::ranges::find_if(m_entries, [&](const Entry& entry) { return !project || &entry.project == project; });
    return found == m_entries.end() ? nullptr : &*found;
}

void ExportQueue::FinishAllOf(const CProject* project)
{
    const PaintedWaits waits;
    QueueAwaited(project);
    while (Entry* entry = FirstOf(project)) {
        if (!entry->writer && !entry->IsOnDisk())
            TheSaveManager().WaitForProjectSaved(entry->project, LongestSaveWait);
        Work(*entry, TextExport::Deadline::max());
    }
}

void ExportQueue::Work(Entry& entry, TextExport::Deadline deadline)
{
    const QScopedValueRollback working(m_working, true);
    const auto goesOn = [&] {
        if (!entry.writer && !entry.Begin())
            return false;
        // A whole file takes long.
        bool atEnd = false;
        const auto write = [&](const WorkReport&) { atEnd = entry.writer->WriteRows(deadline); };
        deadline == TextExport::Deadline::max() ? DoLongWork(text::ExportCaption, BusyFlag::NoCancel, write)
                                                : write({});
        if (!atEnd)
            return true;
        entry.writer->Finish();
        return false;
    };
    if (Guarded("ExportProjectData", goesOn, false))
        return;

    std::list<Entry> done;
    {
        const std::scoped_lock lock(m_mutex);
        done.splice(done.end(), m_entries, std::ranges::find(m_entries, &entry, [](Entry& other) { return &other; }));
    }
    for (const QString& file : entry.filesToDelete)
        TheSaveManager().SaveData({.kind = SaveKind::DeleteFile, .path = file});
}
