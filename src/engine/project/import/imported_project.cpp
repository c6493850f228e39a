#include "engine/project/import/imported_project.h"

#include "common/connector.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/files/texts.h"
#include "engine/texts.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

constexpr qsizetype WriteSize = 256 * 1024;
constexpr double SaveWaitSeconds = 300;
constexpr std::uint8_t DownloadDisplayType = 16;
constexpr int ImportSpecifier = 1;
constexpr double ShortestClockInterval = 0.001;

bool IsBeingRecorded(const QString& projectPath)
{
    const std::shared_ptr<CProject> loaded = FindLoadedProject(projectPath);
    return (loaded && loaded->IsMeasuring()) || IsRecordedElsewhere(projectPath);
}

} // namespace

QString AskImportTarget(const QString& filePath)
{
    static const QRegularExpression refused(QStringLiteral("[.~§*?]"));
    return SelectProjectFileToSave(text::TargetProject, GetFileBaseName(filePath).replace(refused, "_"));
}

bool CheckImportTarget(const QString& filePath, const QString& projectPath, ImportOptions options)
{
    // Not every target has come through the dialog: scripts name theirs, and some importers derive several.
    if (!options.Has(IMPORT_HEADER_ONLY) && IsBeingRecorded(projectPath)) {
        if (!options.Has(IMPORT_QUIET))
            ServiceMessageText("The import would overwrite a project that is being recorded!");
        return false;
    }
    const auto isSource = [&filePath](const QString& file) { return IsSamePath(file, filePath); };
    if (std::ranges::none_of(ListFollowUpFiles(projectPath, true), isSource))
        return true;
    if (!options.Has(IMPORT_QUIET))
        ServiceMessageText("A project of this name would overwrite the file that is being imported!");
    return false;
}

bool ConfirmFurtherTarget(const QString& projectPath, ImportOptions options)
{
    return !options.Has(IMPORT_CHOSEN_TARGET) || ConfirmProjectFileToSave(projectPath);
}

ImportedProject::ImportedProject(const QString& path, ImportOptions options)
    : m_project(MakeProject(OpenKind::Hidden)), m_options(options)
{
    ProjectSettings& settings = m_project->settings;
    settings.origin = settings.storedOrigin = ProjectOrigin::FileImport;
    settings.format = {};
    SetProjectPath(*m_project, path);
    MakeDataFileName(*m_project);
}

void ImportedProject::MarkAsDownload()
{
    ProjectSettings& settings = m_project->settings;
    settings.origin = settings.storedOrigin = ProjectOrigin::DeviceDownload;
    settings.displayType = DownloadDisplayType;
}

TimeValue ImportedProject::ChooseTimeBase(TimeValue firstScan, double interval)
{
    SetScanInterval(*m_project, interval);
    if (interval >= ShortestClockInterval)
        return firstScan;
    m_project->settings.format.indexType = IndexType::Relative;
    return 0;
}

void ImportedProject::DescribeTrigger(TimeValue trigger, double position, std::optional<TimeValue> firstScan)
{
    auto& comments = m_project->settings.description.comments;
    comments[0] =
        Format("%s: %s (%g)", text::TriggerTypeColumn, FormatDateTime(trigger, TimeLayout::Milliseconds), position);
    if (firstScan)
        comments[1] = Format("%s: %s", text::FirstScanLabel, FormatDateTime(*firstScan, TimeLayout::Milliseconds));
}

bool ImportedProject::Begin(std::vector<ImportChannelInfo> channels, double progressTotal)
{
    if (channels.empty() || channels.size() > MaxImportChannels)
        return false;
    m_channels = std::move(channels);
    if (!m_options.Has(IMPORT_NO_PROGRESS))
        m_progress.emplace(text::ImportCaption, progressTotal);
    if (m_options.Has(IMPORT_HEADER_ONLY))
        return true;
    if (!m_dataFile.emplace(ApplyPathSubstitutions(m_project->files.dataFile)))
        return false;
    if (!m_options.Has(IMPORT_TO_BLOCK_BUFFER))
        return true;
    // The save manager appends, so it needs an empty file to begin with.
    RemoveFormerFiles();
    RemoveDataFileWithIndex(m_project->files.dataFile);
    PrepareImportBlockBuffer(*m_project, static_cast<int>(m_channels.size()));
    return m_dataFile->Commit();
}

bool ImportedProject::ShowProgress(double done)
{
    if (m_progress)
        return m_progress->Update(done);
    constexpr double PaintSeconds = 0.03;
    if (IsUserInterfaceThread() && GetPerformanceSeconds() - m_lastPaint > PaintSeconds) {
        // Whoever wants no progress window expects nothing else to happen meanwhile.
        const OnlyPainting onlyPainting;
        Connected<Prompts>().PaintWindows(false);
        m_lastPaint = GetPerformanceSeconds();
    }
    return true;
}

bool ImportedProject::AddScan(TimeValue time, ImportCells cells, bool beginsSection)
{
    if (cells.size() != m_channels.size())
        return false;
    for (std::size_t channel = 0; channel < cells.size(); ++channel) {
        if (cells[channel].IsValid() && !m_channels[channel].exactRange)
            m_channels[channel].NoteValue(cells[channel].value);
    }
    const bool first = m_scanCount++ == 0;
    m_times = {first ? time : m_times.first, time};

    if (m_options.Has(IMPORT_HEADER_ONLY))
        return true;
    if (m_options.Has(IMPORT_TO_BLOCK_BUFFER))
        AddImportScanToBlockBuffer(*m_project, time, cells, first || beginsSection, m_options);
    else
        WriteImportScanBlock(*m_project, time, m_blocks,
                             beginsSection || (first && !m_options.Has(IMPORT_CONTINUATION)), cells);
    return m_blocks.size() < WriteSize || WriteCollectedBlocks();
}

void ImportedProject::CreateChannels(DeviceType deviceType, const QString& serialNumber)
{
    if (std::exchange(m_hasChannels, true))
        return;
    // Channels change the layout by which the buffered blocks are cut.
    if (m_options.Has(IMPORT_TO_BLOCK_BUFFER) && !m_options.Has(IMPORT_HEADER_ONLY)) {
        FlushChangedValueBlocks(*m_project);
        m_blocksSaved = TheSaveManager().WaitForProjectSaved(*m_project, SaveWaitSeconds);
    }
    CreateChannelsFromImport(*m_project, m_channels, {deviceType, ImportSpecifier});
    InitScanDevices(*m_project);
    m_project->scanDevices.at(0).serialNumber = serialNumber;
    m_project->settings.importInfo.serialNumber = serialNumber;
}

std::shared_ptr<CProject> ImportedProject::Finish(DeviceType deviceType, const QString& serialNumber)
{
    if (m_channels.empty())
        return nullptr;
    CreateChannels(deviceType, serialNumber);
    const bool headerOnly = m_options.Has(IMPORT_HEADER_ONLY);
    const bool stored = headerOnly || (StoreData() && SaveProjectFile(*m_project) == SaveResult::Saved);
    m_progress.reset();
    if (!stored)
        return nullptr;

    if (!headerOnly)
        UpdateDataFileInfo(*m_project);
    else
        m_project->recorded.fileRange = m_project->recorded.totalRange = m_times;
    // Not before, or the main tick would meet a half-built project.
    if (!m_options.Has(IMPORT_HIDDEN_PROJECT)) {
        m_project->document.openKind = OpenKind::Frameless;
        AddProjectDocument(m_project);
    }
    return m_project;
}

bool ImportedProject::WriteCollectedBlocks()
{
    const bool written = m_dataFile->Write(m_blocks);
    m_blocks.truncate(0);
    return written;
}

bool ImportedProject::StoreData()
{
    if (m_options.Has(IMPORT_TO_BLOCK_BUFFER))
        return m_blocksSaved;
    bool stored = m_dataFile && WriteCollectedBlocks();
    if (stored) {
        DoFileWork(m_dataFile->Content().Size(), text::ImportCaption, BusyFlag::NoCancel,
                   [&](const WorkReport&) { stored = m_dataFile->Commit(); });
    }
    if (!stored)
        return false;
    RemoveFormerFiles();
    return true;
}

/// The alarms, events and automatic files of a project that is replaced would pass for those of the new one.
void ImportedProject::RemoveFormerFiles() const
{
    if (GetFileSize64(m_project->files.path) != 0)
        RemoveFollowUpFiles(m_project->files.path, m_project->files.dataFile);
}
