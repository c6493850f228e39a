// Measures the pass that computes all five statistics: 20 channels by 500,000 scans, in both save modes.

#include "../recording/recorded_project.h"
#include "features/analysis/statistics/statistic_run.h"

#include <QTemporaryDir>

#include <cstdio>

namespace {

constexpr double TargetMillionsPerSecond = 20;
constexpr double MeanOfFirstChannel = 499.5;

/// False when the result is wrong.
bool Measure(const char* name, CProject& project)
{
    MultiFramePrintJob job;
    job.range = {Start, Start + Scans * project.settings.interval.seconds};
    job.allStatistics = true;
    const double milliseconds = BestMilliseconds([&] { ComputeStatistics(project, job); });
    const ChannelStatistic& first = job.results.front();
    std::printf("%-15s %lld scans (mean %.1f, MKT %.3f) in %.1f ms, %.0f million values a second (target %.0f)\n", name,
                static_cast<long long>(job.scanCount), first.mean, first.meanKineticTemperature, milliseconds,
                static_cast<double>(job.scanCount * Channels) / milliseconds / 1000, TargetMillionsPerSecond);
    return job.completed && job.scanCount == Scans && first.mean == MeanOfFirstChannel;
}

} // namespace

int main()
{
    const QTemporaryDir folder;
    const bool fixed = Measure("fixed blocks", *Record(folder.filePath("Fixed.pro"), SaveMode::FixedBlocks));
    const bool changed = Measure("changed values", *Record(folder.filePath("Changed.pro"), SaveMode::ChangedValues));
    return fixed && changed ? 0 : 1;
}
