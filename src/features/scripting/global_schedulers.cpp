#include "features/scripting/global_schedulers.h"

#include "common/connector.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/script_host.h"
#include "engine/settings/program/settings.h"

#include <algorithm>
#include <cmath>

namespace {

bool IsSameJob(const GSInfo& first, const GSInfo& second)
{
    return first.type == second.type && first.fileName == second.fileName &&
           first.schedule.Format() == second.schedule.Format();
}

void RunJob(const GSInfo& job, TimeValue now)
{
    if (job.type == GlobalSchedulerType::Script)
        Connected<ScriptHost>().StartScript(
            {.file = job.fileName, .context = {.kind = ScriptKind::GlobalScheduler, .askedBy = AskedBy::Program}});
    else
        Connected<PrintQueue>().QueueMessagesPrintJob(job.schedule.previousRun, now, job.fileName);
}

} // namespace

void GlobalSchedulers::RunGlobalSchedulers(TimeValue now)
{
    // Any other second will do, or a clock set back would stop the schedulers until it has caught up.
    if (m_lastLook == std::floor(now))
        return;
    m_lastLook = std::floor(now);
    FollowSettings(now);

    // Collected first: a job may show a message, during which the tick comes here again.
    std::vector<GSInfo> due;
    for (GSInfo& job : m_running) {
        if (job.schedule.IsDue(now) != ScheduleInfo::NotDue)
            due.push_back(job);
    }
    for (const GSInfo& job : due)
        RunJob(job, now);
}

void GlobalSchedulers::FollowSettings(TimeValue now)
{
    const auto settings = Settings();
    std::vector<GSInfo> earlier = std::exchange(m_running, {});
    for (const GSInfo& job : settings->globalSchedulers) {
        if (!job.active)
            continue;
        const auto known = std::ranges::find_if(earlier, [&](const GSInfo& other) { return IsSameJob(job, other); });
        if (known == earlier.end()) {
            m_running.emplace_back(job).schedule.Reset(now);
        } else {
            m_running.push_back(*known);
            earlier.erase(known);
        }
    }
}
