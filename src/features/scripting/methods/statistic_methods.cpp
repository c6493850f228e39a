#include "features/scripting/methods/methods.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "engine/project/scan/history_buffers.h"
#include "features/analysis/statistics/statistic_run.h"
#include "features/scripting/methods/script_ranges.h"
#include "features/scripting/script_runner.h"

namespace script {

namespace {

enum class StatisticSwitch : int {
    Minimum = 0x1,
    Mean = 0x2,
    Maximum = 0x4,
    StandardDeviation = 0x8,
    MeanKineticTemperature = 0x10,
};

bool StatisticRun(CProject& project, OleDate from, OleDate to, int bits, const QString& channels, int decimalOption)
{
    using enum StatisticSwitch;
    constexpr int LastDecimalOption = 7;
    TraceStep("OLESR1");
    TraceStep("OLESR2");
    const auto switches = Flags<StatisticSwitch>::FromRaw(bits);
    StatisticPrintOptions options;
    options.selectedChannels = true;
    options.channels = ChannelsOf(project, channels);
    options.minimum = switches.Has(Minimum);
    options.mean = switches.Has(Mean);
    options.maximum = switches.Has(Maximum);
    options.standardDeviation = switches.Has(StandardDeviation);
    options.meanKineticTemperature = switches.Has(MeanKineticTemperature);

    MultiFramePrintJob job;
    job.range = RangeOf(project, from, to);
    job.readProjectFiles = project.settings.autoFile.IsOn();
    job.silent = true;
    job.decimalOption = std::clamp(decimalOption, 0, LastDecimalOption);
    SelectStatisticChannels(project, job, options);
    BuildStatisticColumns(project, job, options);
    TraceStep("OLESR3");
    const bool complete = RunProjectStatistic(project, job);
    WriteTrace(Format("OLESR status: %d", complete));
    return complete;
}

const StatisticResultInfo& LastResult(const CProject& project)
{
    return project.statistics.holders.front();
}

template <ScriptStatistic Type>
float GetValue(int channel)
{
    return ScriptRunner::Running().GetScriptChannelStatistic(channel, Type);
}

template <TimeValue StatisticResultItemInfo::*Field>
OleDate GetExtremeTime(CProject& project, int channel)
{
    const auto& results = LastResult(project).channels;
    return channel >= 1 && channel <= std::ssize(results) ? OleDate::Of(results[channel - 1].*Field) : OleDate();
}

template <TimeValue StatisticResultInfo::*Field>
OleDate GetScanTime(CProject& project)
{
    return OleDate::Of(LastResult(project).*Field);
}

int StatisticCount(CProject& project)
{
    return LastResult(project).scanCount;
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(StatisticRun),
    Method<GetValue<ScriptStatistic::Minimum>>("StatisticGetMinValue"),
    Method<GetValue<ScriptStatistic::Mean>>("StatisticGetMeanValue"),
    Method<GetValue<ScriptStatistic::Maximum>>("StatisticGetMaxValue"),
    Method<GetValue<ScriptStatistic::StandardDeviation>>("StatisticGetStdValue"),
    Method<GetValue<ScriptStatistic::MeanKineticTemperature>>("StatisticGetMktValue"),
    Method<GetValue<ScriptStatistic::ValidScans>>("StatisticGetValidScans"),
    Method<GetExtremeTime<&StatisticResultItemInfo::minimumTime>>("StatisticGetMinTime"),
    Method<GetExtremeTime<&StatisticResultItemInfo::maximumTime>>("StatisticGetMaxTime"),
    Method<GetScanTime<&StatisticResultInfo::firstScanTime>>("StatisticRealStartTime"),
    Method<GetScanTime<&StatisticResultInfo::lastScanTime>>("StatisticRealEndTime"),
    SCRIPT_METHOD(StatisticCount),
    Method<ResetStatistics>("StatisticReset"),
};

} // namespace

ScriptMethods StatisticMethods()
{
    return Methods;
}

} // namespace script
