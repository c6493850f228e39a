#include "engine/project/dataops/project_files.h"

#include "common/connector.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/painted_waits.h"
#include "engine/hooks/automatic_export.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/recording/recording_prompts.h"
#include "engine/project/recording/texts.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "platform/drive_calls.h"
#include "platform/path_mapper.h"

#include <QFileInfo>
#include <QSet>
#include <algorithm>

namespace {

constexpr double SaveWaitSeconds = 5;
constexpr int WholePercent = 100;

/// The same text however an existing file is reached.
QString IdentityOf(const QString& path)
{
    const QString written = ApplyPathSubstitutions(path);
    const auto identify = [written] {
        const QFileInfo file(platform::MapPath(written));
        return file.exists() ? file.canonicalFilePath() : file.absoluteFilePath().toCaseFolded();
    };
    return platform::CallDrive(platform::FindDrive(written), identify, written.toCaseFolded());
}

} // namespace

QString CounterpartOf(const QString& file, const QString& from, const QString& to)
{
    return RemoveFileExtension(to) + GetFileNameOfPath(file).mid(GetFileBaseName(from).size());
}

bool WouldReplaceFilesOf(const QString& target, const QString& source)
{
    QSet<QString> sourceFiles;
    for (const QString& file : ListFollowUpFiles(source) + QStringList{source})
        sourceFiles += IdentityOf(file);
    return std::ranges::any_of(ListFollowUpFiles(target) + QStringList{target},
                               [&](const QString& file) { return sourceFiles.contains(IdentityOf(file)); });
}

bool IsSameFile(const QString& first, const QString& second)
{
    return IdentityOf(first) == IdentityOf(second);
}

bool HasExtension(const QString& path, const QStringList& extensions)
{
    return extensions.contains(GetFileExtension(path), Qt::CaseInsensitive);
}

QStringList ListDataFiles(const CProject& project)
{
    QStringList files;
    if (project.settings.autoFile.IsOn()) {
        const std::scoped_lock lock(AutoFileListLock());
        for (const AFInfo& entry : project.autoFiles.list)
            files += entry.path;
    }
    if (files.isEmpty())
        files += project.files.dataFile.Get();
    return files;
}

BlockSpans FindAllSpans(BlockReader& reader, TimeValue from, TimeValue until, BlockSpan within)
{
    BlockSpans spans;
    DoFileWork(GetFileSize64(reader.Path()), text::ScanningData, BusyFlag::NoCancel,
               [&](const WorkReport&) { spans = reader.FindSpans(from, until, within); });
    return spans;
}

void BringToDisk(CProject& project, double longestWaitSeconds)
{
    if (project.IsMeasuring()) {
        const ProjectLock lock(project);
        SaveData(project, {.flush = true});
    }
    const PaintedWaits waits;
    TheSaveManager().WaitForProjectSaved(project, longestWaitSeconds);
}

bool WaitForQueuedData(const CProject& project)
{
    Connected<AutomaticExport>().FinishExports(project);
    const PaintedWaits waits;
    return TheSaveManager().WaitForProjectSaved(project, SaveWaitSeconds);
}

bool MayEditData(const CProject& project)
{
    return !IsRecordedElsewhere(project) && !HasOutdatedChannels(project) && WaitForQueuedData(project);
}

DataMaintenance::DataMaintenance(CProject& project) : m_project(project)
{
    const SaveHold hold(project);
    ++project.saving.underMaintenance;
}

DataMaintenance::~DataMaintenance()
{
    --m_project.saving.underMaintenance;
}

PercentProgress::PercentProgress()
{
    Connected<RecordingPrompts>().ShowStatusProgress(WholePercent);
}

PercentProgress::~PercentProgress()
{
    Connected<RecordingPrompts>().HideStatusProgress();
}

void PercentProgress::Set(double done, double total)
{
    const int percent = total > 0 ? static_cast<int>(std::clamp(done / total, 0.0, 1.0) * WholePercent) : 0;
    if (std::exchange(m_percent, percent) != percent)
        Connected<RecordingPrompts>().SetStatusProgress(percent);
}
