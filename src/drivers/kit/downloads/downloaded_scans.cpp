#include "drivers/kit/downloads/downloaded_scans.h"

#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/import/data_import.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "platform/stop_signal.h"

void RecordingInterval::AddReading(TimeValue time)
{
    if (m_lastTime) {
        const double step = time - *m_lastTime;
        m_confirmed = std::max(m_confirmed, std::min(step, m_lastStep.value_or(0)));
        m_lastStep = step;
    }
    m_lastTime = time;
}

double RecordingInterval::Seconds() const
{
    return std::max(m_least, m_confirmed > 0 ? m_confirmed : m_lastStep.value_or(0));
}

bool GapScans::AddScan(TimeValue time, ImportCells cells)
{
    if (std::ssize(cells) != m_channelNames.size())
        return false;
    AppendFixedBlock({}, time, m_blocks, false, cells);
    m_interval.AddReading(time);
    ++m_count;
    return true;
}

bool GapScans::Deliver(int deviceIndex, std::optional<double> scanInterval, const QString& setupText) const
{
    return m_count == 0 || CreateGapDataProject({deviceIndex, m_channelNames, m_blocks,
                                                 scanInterval.value_or(m_interval.Seconds()), setupText});
}

DownloadWindow::DownloadWindow(const PromptText& caption, double total, bool quiet)
{
    if (!quiet)
        m_window.emplace(caption, total);
}

bool DownloadWindow::Update(double done)
{
    constexpr double PumpSeconds = 0.05;
    if (m_window)
        return m_window->Update(done);
    if (const double now = GetPerformanceSeconds(); now - m_lastPump >= PumpSeconds) {
        m_lastPump = now;
        PumpOneMessage();
    }
    return !platform::IsStopRequested();
}

std::optional<DownloadRequest> AskDownloadRequest(const DriverCall& call)
{
    if (!call.block.text.isEmpty()) {
        const QStringList lines = call.block.text.split(u'\n');
        return DownloadRequest{lines[0].trimmed(), {lines.value(1).toDouble(), lines.value(2).toDouble()}, true};
    }
    const TimeValue now = GetLocalTimeSeconds();
    const std::optional<TimeRangePrompt> range = EditTimeRange({.from = TruncateToDay(now), .to = now});
    const QString path = range ? SelectProjectFileToSave(text::TargetProject) : QString();
    if (path.isEmpty())
        return std::nullopt;
    return DownloadRequest{path, {range->from, range->to}};
}

DownloadedProject::DownloadedProject(const QString& path, ImportOptions options)
    : ImportedProject(path, options | IMPORT_HIDDEN_PROJECT)
{
    MarkAsDownload();
}

DeviceStatus DownloadedProject::FinishDownload(const DriverCall& call, std::optional<double> scanInterval,
                                               const QString& serialNumber, const QString& baseProjectPath)
{
    if (scanInterval)
        SetScanInterval(Project(), *scanInterval);
    std::shared_ptr<CProject> project = Finish(call.device.type, serialNumber);
    call.block.text = project ? FinishImportedProject(std::move(project), baseProjectPath) : QString();
    return call.block.text.isEmpty() ? DEV_STATUS_ERROR : DEV_STATUS_CONTINUE;
}
