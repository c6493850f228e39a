#include "features/analysis/statistics/statistic_run.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/value_status.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/project/change/channel_watch.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/reading/recorded_step.h"
#include "engine/project/runtime/start_checks.h"
#include "features/analysis/recorded_pass.h"
#include "features/analysis/statistics/texts.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double CelsiusToKelvin = 273.15;
/// The customary activation energy of 83.144 kJ/mol over the gas constant, in kelvin.
constexpr double ActivationTemperature = 10000;
/// Takes in a scan that lies on a limit but for rounding, as after the range was written to a layout.
constexpr double RoundingMargin = 0.00001;
constexpr double LargestEndTolerance = 0.5;

struct WantedStatistics {
    explicit WantedStatistics(const MultiFramePrintJob& job)
    {
        const auto has = [&job](StatisticColumn column) {
            return job.allStatistics || std::ranges::count(job.columns, column) > 0;
        };
        minimum = has(StatisticColumn::Minimum);
        maximum = has(StatisticColumn::Maximum);
        deviation = has(StatisticColumn::StandardDeviation);
        mean = has(StatisticColumn::Mean) || deviation;
        mkt = has(StatisticColumn::MeanKineticTemperature);
    }

    bool minimum, maximum, deviation, mean, mkt;
};

class ChannelAccumulator {
public:
    void Add(double value, TimeValue time, double weight, const WantedStatistics& wanted)
    {
        if (m_result.count++ == 0)
            m_origin = value;
        const double offset = value - m_origin;
        m_weight += weight;
        m_sum += offset * weight;
        m_sumOfSquares += offset * offset * weight;
        if (wanted.minimum && value < m_result.minimum) {
            m_result.minimum = value;
            m_result.minimumTime = time;
        }
        if (wanted.maximum && value > m_result.maximum) {
            m_result.maximum = value;
            m_result.maximumTime = time;
        }
        if (wanted.mkt)
            m_rateSum += weight * std::exp(-ActivationTemperature / (value + CelsiusToKelvin));
    }

    ChannelStatistic Result(const WantedStatistics& wanted) const
    {
        ChannelStatistic result = m_result;
        if (result.count == 0)
            return result;
        const auto count = static_cast<double>(result.count);
        if (wanted.mean)
            result.mean = m_origin + m_sum / m_weight;
        if (wanted.deviation)
            result.standardDeviation = std::sqrt(std::abs(m_sumOfSquares - m_sum * m_sum / m_weight) * count /
                                                 m_weight / std::max(count - 1, 1.0));
        if (wanted.mkt)
            result.meanKineticTemperature = TemperatureOfRate(m_rateSum / m_weight);
        return result;
    }

private:
    static double TemperatureOfRate(double rate)
    {
        const double temperature = -ActivationTemperature / std::log(rate) - CelsiusToKelvin;
        return rate > 0 && std::isfinite(rate) && std::isfinite(temperature) ? temperature : -NoStatisticValue;
    }

    ChannelStatistic m_result;
    /// The sums count from the first value: else the small spread of a large reading would be lost in their rounding.
    double m_origin = 0;
    double m_weight = 0;
    double m_sum = 0;
    double m_sumOfSquares = 0;
    double m_rateSum = 0;
};

ReadOptions ChooseFilesToRead(CProject& project, const MultiFramePrintJob& job, const QString& dataFile)
{
    if (!job.readProjectFiles)
        return {.file = dataFile.isEmpty() ? project.files.dataFile.Get() : dataFile};
    if (project.settings.autoFile.IsOn())
        ScanAutoFiles(project);
    return {.range = job.range};
}

/// False when it was cancelled. It ends early once the channels were replaced.
bool Accumulate(CProject& project, RecordedDataReader& reader, MultiFramePrintJob& job, const ChannelWatch& watch)
{
    const double tolerance = job.exactEnd ? 0 : std::min(project.settings.interval.seconds / 2, LargestEndTolerance);
    const TimeRange range{job.range.first - RoundingMargin, job.range.last + RoundingMargin + tolerance};
    const WantedStatistics wanted(job);
    const bool weighs = HasUnequalSteps(project.settings);
    std::vector<ChannelAccumulator> channels(job.results.size());

    WriteTrace("RSD 5");
    RecordedPass pass(project, reader, range, job.silent ? std::nullopt : std::optional(text::ComputingStatistics));
    WriteTrace("RSD 6");
    while (!watch.WereReplaced() && pass.Next()) {
        const TimeValue time = reader.Time();
        if (job.scanCount++ == 0)
            job.scanned.first = time;
        job.scanned.last = time;
        const double weight = weighs ? reader.Step() : 1;
        const std::span<const ComputedValue> values = reader.Values();
        for (std::size_t position = 0; position < channels.size(); ++position) {
            if (IsStatusValid(values[position].status))
                channels[position].Add(values[position].value, time, weight, wanted);
        }
    }
    std::ranges::transform(channels, job.results.begin(),
                           [&wanted](const ChannelAccumulator& channel) { return channel.Result(wanted); });
    return !pass.IsCancelled();
}

/// What a statistic without a window reads.
struct StatisticSource {
    QString file;
    TimeRange range;
};

std::optional<StatisticSource> ExamineSource(const CProject& project, const QString& file)
{
    const DataFileTimes times = GetDataFileTimes(project, file);
    return times.blockCount > 0 ? std::optional(StatisticSource{file, WidenBySetBacks(project, file, times.range)})
                                : std::nullopt;
}

std::optional<StatisticSource> FindSource(CProject& project, MultiFramePrintJob& job, const QString& autoFileName)
{
    // A print job for a finished file may get its turn after the measurement has stopped.
    if (!project.IsMeasuring() && (autoFileName.isEmpty() || !project.settings.autoFile.IsOn())) {
        WriteTrace("RS3");
        UpdateDataFileInfo(project);
        Flags tests{DataTest::RecordedData, DataTest::Math};
        tests.Assign(DataTest::Quiet, job.silent);
        if (TestInvalidData(project, tests) != InvalidData::None)
            return std::nullopt;
        return ExamineSource(project, project.files.dataFile);
    }
    WriteTrace("RS2");
    if (!autoFileName.isEmpty())
        return ExamineSource(project, GetAutoFileName(project, autoFileName));
    if (job.range.first == 0)
        return std::nullopt;
    job.readProjectFiles = true;
    return StatisticSource{{}, job.range.last == 0 ? RecordedBlocks(project).Range() : job.range};
}

bool HasSeveralAutoFiles(const CProject& project)
{
    const std::scoped_lock lock(AutoFileListLock());
    return project.autoFiles.list.size() > 1;
}

} // namespace

StatisticOutcome ComputeStatistics(CProject& project, MultiFramePrintJob& job, const QString& dataFile)
{
    WriteTrace("RSD 1");
    job.completed = false;
    job.scanCount = 0;
    job.scanned = {};
    WriteTrace("RSD 3");
    const ReadOptions files = ChooseFilesToRead(project, job, dataFile);
    WriteTrace(Format("%s - %s", FormatDateTime(job.range.first), FormatDateTime(job.range.last)));

    WriteTrace("RSD 4");
    RecordedDataReader reader(project, files);
    const ChannelWatch watch(project);
    job.results.assign(reader.Values().size(), {});
    if (!reader.HasData()) {
        WriteTrace("RSD 2");
        return StatisticOutcome::NoData;
    }
    job.completed = job.range.last < job.range.first || Accumulate(project, reader, job, watch);
    // The results go by the positions of the former channels.
    if (watch.WereReplaced())
        return ComputeStatistics(project, job, dataFile);
    WriteTrace("RSD 7");
    WriteTrace(Format("Statistic: %s,%s,%lld", FormatDateTime(job.scanned.first), FormatDateTime(job.scanned.last),
                      job.results.empty() ? 0 : job.results.front().count));
    return job.completed ? StatisticOutcome::Completed : StatisticOutcome::Cancelled;
}

void StoreStatisticResult(CProject& project, const MultiFramePrintJob& job)
{
    if (!job.completed)
        return;
    StatisticResultInfo stored{
        job.range.first, job.range.last, job.scanned.first, job.scanned.last, static_cast<int>(job.scanCount), {}};
    for (const ChannelStatistic& result : job.results) {
        stored.channels.push_back({result.count, static_cast<float>(result.minimum), result.minimumTime,
                                   static_cast<float>(result.maximum), result.maximumTime,
                                   static_cast<float>(result.mean), static_cast<float>(result.standardDeviation),
                                   static_cast<float>(result.meanKineticTemperature)});
    }
    StoreStatisticResult(project, std::move(stored), job.resultSlots);
}

bool RunProjectStatistic(CProject& project, MultiFramePrintJob& job, const QString& autoFileName)
{
    WriteTrace("RS1");
    const ProjectUse use(project);
    job.completed = false;
    const std::optional<StatisticSource> source = FindSource(project, job, autoFileName);
    if (!source)
        return false;
    WriteTrace("RS4");
    if (job.range.first == 0)
        job.range.first = source->range.first;
    if (job.range.last == 0)
        job.range.last = source->range.last;
    WriteTrace("RS5");
    if (job.columns.empty())
        BuildStatisticColumns(project, job, {});
    if (job.channelSelection.empty())
        job.channelSelection.assign(project.channels.Count(), true);
    WriteTrace("RS6");
    ComputeStatistics(project, job, source->file);
    StoreStatisticResult(project, job);
    WriteTrace("RS7");
    return job.completed;
}

bool SelectStatisticTimeRange(const CProject& project, MultiFramePrintJob& job)
{
    RequestResult answer = REQ_NO;
    const bool isMeasuring = project.IsMeasuring() || (project.IsRemoteView() && project.remote.runsOnServer);
    if (isMeasuring && HasSeveralAutoFiles(project))
        answer = ShowRequestDialog(text::ZelkMessage, text::SelectAutoFiles, text::AllAutoFiles, text::CurrentFile);
    if (answer == REQ_CANCEL)
        return false;
    const bool allFiles = answer == REQ_YES || job.readProjectFiles;
    const std::optional<TimeRange> range = SelectTimeRange(
        project, answer == REQ_YES ? RecordedRange(project, true) : job.range, {.wholeRecording = allFiles});
    if (!range)
        return false;
    job.range = *range;
    job.readProjectFiles = allFiles;
    return true;
}
