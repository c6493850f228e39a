#pragma once

#include "common/busy.h"
#include "common/time/calendar.h"
#include "engine/project/import/import_blocks.h"
#include "engine/project/import/import_channels.h"
#include "platform/atomic_file.h"

#include <memory>
#include <optional>

/// What a changed-value block can count.
inline constexpr int MaxImportChannels = 0xFFFF;

/// Asks for the path of the project to be made of a file; empty when cancelled. GUI thread.
QString AskImportTarget(const QString& filePath);
/// False, after a message unless quiet, when a project at that path would take the place of the file, or of one that is
/// being recorded.
bool CheckImportTarget(const QString& filePath, const QString& projectPath, ImportOptions options);
/// For a target whose name was made out of the one that the import was given. False when the user wants to keep a
/// project that has this name.
bool ConfirmFurtherTarget(const QString& projectPath, ImportOptions options);

/// The project that an importer is building. Until `Finish`, a project that has its path already stays as it is,
/// except with `IMPORT_TO_BLOCK_BUFFER`. With `IMPORT_HEADER_ONLY` no file is written or removed. For blocks without a
/// CRC, or with another kind of time, set `Project().settings.format` before the first scan. Any one thread.
class ImportedProject {
public:
    ImportedProject(const QString& path, ImportOptions options);

    CProject& Project() const { return *m_project; }
    std::int64_t ScanCount() const { return m_scanCount; }
    TimeValue FirstTime() const { return m_times.first; }

    /// From `Begin` to `CreateChannels`, for what only the scans tell.
    std::span<ImportChannelInfo> Channels() { return m_channels; }
    /// The project comes from a device's memory, not from a file.
    void MarkAsDownload();
    /// Sets the scan interval, before the first scan. Below a millisecond the times count from the first scan. Returns
    /// the time that this has then.
    TimeValue ChooseTimeBase(TimeValue firstScan, double interval);
    /// A comment line for a recording that was triggered, and one for its first scan unless that has no time.
    void DescribeTrigger(TimeValue trigger, double position, std::optional<TimeValue> firstScan);

    /// `progressTotal` is what `ShowProgress` counts up to. False when the data file cannot be made.
    bool Begin(std::vector<ImportChannelInfo> channels, double progressTotal);
    /// False once the user has cancelled.
    bool ShowProgress(double done);
    /// One cell for each channel, whose range follows the valid ones unless it is exact. The first scan begins a
    /// section in any case. False when the data file cannot be written.
    bool AddScan(TimeValue time, ImportCells cells, bool beginsSection = false);
    /// After the last scan, for an importer that adds colours, groups or further channels before `Finish`.
    void CreateChannels(DeviceType deviceType, const QString& serialNumber = {});
    /// Creates the channels unless that is done, stores all and returns the project; null when it cannot be stored.
    std::shared_ptr<CProject> Finish(DeviceType deviceType, const QString& serialNumber = {});

private:
    bool WriteCollectedBlocks();
    bool StoreData();
    void RemoveFormerFiles() const;

    const std::shared_ptr<CProject> m_project;
    const ImportOptions m_options;
    std::vector<ImportChannelInfo> m_channels;
    std::optional<platform::AtomicFile> m_dataFile;
    QByteArray m_blocks;
    std::optional<BusyWindow> m_progress;
    double m_lastPaint = 0; ///< without a progress window
    std::int64_t m_scanCount = 0;
    TimeRange m_times;
    bool m_hasChannels = false;
    bool m_blocksSaved = false; ///< by the save manager
};
