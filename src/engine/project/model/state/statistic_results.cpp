#include "engine/project/model/state/statistic_results.h"

#include "engine/project/model/project.h"

void StoreStatisticResult(CProject& project, StatisticResultInfo result, Flags<StatisticHolder> holders)
{
    result.channels.resize(static_cast<std::size_t>(project.channels.Count()));
    if (holders.Has(StatisticHolder::First))
        project.statistics.holders.front() = result;
    if (holders.Has(StatisticHolder::Second))
        project.statistics.holders.back() = result;
}
