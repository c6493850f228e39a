#include "engine/project/logging/logging_means.h"

#include "common/connector.h"
#include "common/system/thread_rules.h"
#include "common/time/clock.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"

#include <cmath>
#include <limits>
#include <mutex>

namespace {

/// Guards the sums and the request that goes with them. Held for one loop over the channels.
std::mutex meansLock;

/// By distance, so that a clock set back does not silence the service.
bool HasPeriodPassed(LoggingService service, TimeValue since, TimeValue clock)
{
    return std::abs(clock - since) >= LoggingPeriod(service);
}

} // namespace

void AddToMean(RunningSum& sum, double value, bool isCounter)
{
    if (isCounter)
        sum = {};
    sum.Add(value);
}

std::optional<double> TakeMean(RunningSum& sum)
{
    const RunningSum taken = std::exchange(sum, {});
    const double mean = taken.count > 0 ? taken.sum / taken.count : NAN;
    // A database refuses a row for one value that its column cannot hold.
    return std::abs(mean) <= std::numeric_limits<float>::max() ? std::optional(mean) : std::nullopt;
}

void ResetLoggingMeans(CProject& project, LoggingService service)
{
    AssertGuiThread();
    const bool cloud = service == LoggingService::Cloud;
    const std::scoped_lock lock(meansLock);
    for (Channel& channel : project.channels)
        (cloud ? channel.run.cloudMean : channel.run.sqlMean) = {};
    if (project.run.serviceJobs.Take(cloud ? ServiceJob::CloudValuesDue : ServiceJob::SqlRowDue))
        WidenReupload(project, cloud ? project.remote.cloudReupload : project.remote.sqlReupload,
                      {project.run.loggedScanTime - LoggingPeriod(service), project.run.loggedScanTime});
}

void FeedLoggingMeans(CProject& project, TimeValue clock)
{
    ProjectRunState& run = project.run;
    if (!run.cloudActive && !run.sqlActive)
        return;
    const std::scoped_lock lock(meansLock);
    run.loggedScanTime = run.scanTime;
    for (Channel& channel : project.channels) {
        ChannelRunState& state = channel.run;
        if (!state.current.IsValid())
            continue;
        const bool isCounter = channel.settings.type == ChannelType::Integrator;
        if (run.cloudActive)
            AddToMean(state.cloudMean, state.current.value, isCounter);
        if (run.sqlActive)
            AddToMean(state.sqlMean, state.current.value, isCounter);
    }
    if (run.cloudActive && HasPeriodPassed(LoggingService::Cloud, run.lastCloudTime, clock))
        run.serviceJobs.Set(ServiceJob::CloudValuesDue);
    if (run.sqlActive && HasPeriodPassed(LoggingService::Sql, run.lastSqlTime, clock))
        run.serviceJobs.Set(ServiceJob::SqlRowDue);
}

std::optional<MeanRow> TakeDueMeans(CProject& project, LoggingService service)
{
    AssertGuiThread();
    const bool cloud = service == LoggingService::Cloud;
    const std::scoped_lock lock(meansLock);
    if (!project.run.serviceJobs.Take(cloud ? ServiceJob::CloudValuesDue : ServiceJob::SqlRowDue))
        return std::nullopt;
    MeanRow row{.time = project.run.loggedScanTime};
    for (Channel& channel : project.channels)
        row.means.push_back(TakeMean(cloud ? channel.run.cloudMean : channel.run.sqlMean));
    if (cloud)
        project.run.lastCloudTime = GetLocalTimeSeconds();
    return row;
}

std::vector<std::shared_ptr<CProject>> ProjectsToLog()
{
    std::vector<std::shared_ptr<CProject>> projects = Connected<MeasurementControl>().RunningProjects();
    for (const std::shared_ptr<CProject>& document : ProjectDocuments()) {
        if (std::ranges::count(projects, document) == 0)
            projects.push_back(document);
    }
    return projects;
}
