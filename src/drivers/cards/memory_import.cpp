#include "drivers/cards/memory_import.h"

#include "common/texts.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/settings/files/file_selection.h"

std::optional<MemoryImportTarget> AskMemoryImportTarget(const DriverCall& call)
{
    if (!call.block.text.isEmpty())
        return MemoryImportTarget{{}, AskDownloadRequest(call)->projectPath};
    const std::optional<QString> base = AskImportMode();
    const QString path = base ? SelectProjectFileToSave(text::TargetProject) : QString();
    return path.isEmpty() ? std::nullopt : std::optional(MemoryImportTarget{*base, path});
}

std::optional<TimeValue> MakeImportedTime(TimeFields fields, double seconds)
{
    if (!(seconds >= 0 && seconds <= SecondsPerMinute))
        return std::nullopt;
    fields.second = static_cast<int>(seconds);
    const TimeValue time = MakeTimeValue(fields);
    return time == InvalidTimeValue ? std::nullopt : std::optional(time + (seconds - fields.second));
}

ScanChannelInfo MakeImportedValue(double value)
{
    constexpr double Overflow = 1e30;
    return std::abs(value) < Overflow ? ScanChannelInfo::WithStatus(ValueStatus::Valid, static_cast<float>(value))
                                      : ScanChannelInfo::WithStatus(ValueStatus::Error);
}

MemoryImport::MemoryImport(const DriverCall& call, MemoryImportTarget target)
    : m_call(call), m_target(std::move(target)), m_project(m_target.projectPath)
{
}

bool MemoryImport::Begin(const std::vector<DeviceChannelInfo>& channels, double progressTotal)
{
    constexpr int Decimals = 4;
    std::vector<ImportChannelInfo> records;
    for (const DeviceChannelInfo& channel : channels)
        records.push_back({.unit = channel.unit, .channelName = channel.name, .decimals = Decimals});
    return m_project.Begin(std::move(records), progressTotal);
}

bool MemoryImport::AddScan(TimeValue time, ImportCells cells)
{
    if (m_project.ScanCount() == 1)
        m_interval = time - m_project.FirstTime();
    m_isCancelled = !m_project.ShowProgress(static_cast<double>(m_project.ScanCount()));
    return !m_isCancelled && m_project.AddScan(time, cells);
}

bool MemoryImport::Finish()
{
    // Clocks that were set back give no interval.
    if (m_interval && *m_interval <= 0)
        m_interval.reset();
    return m_project.ScanCount() > 0 &&
           m_project.FinishDownload(m_call, m_interval, {}, m_target.baseProjectPath) == DEV_STATUS_CONTINUE;
}
