#include "features/scripting/global_schedulers.h"

#include "common/connector.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/script_host.h"
#include "engine/settings/program/settings.h"

#include <gmock/gmock.h>

namespace {

constexpr TimeValue Start = 1'000'000'000;

struct Jobs : ScriptHost, PrintQueue {
    void StartScript(const ScriptRequest& request) override
    {
        done += QString("%1 at %2").arg(request.file).arg(second);
    }
    bool QueueMessagesPrintJob(TimeValue from, TimeValue to, const QString& layout) override
    {
        done += QString("%1 %2-%3").arg(layout).arg(from - Start).arg(to - Start);
        return true;
    }

    void RunUntil(int last)
    {
        for (; second <= last; ++second)
            schedulers.RunGlobalSchedulers(Start + second);
    }

    GlobalSchedulers schedulers;
    int second = 0;
    QStringList done;
    Connection<ScriptHost> scripts{*this};
    Connection<PrintQueue> printing{*this};
};

GSInfo Every(int minutes, GlobalSchedulerType type, const QString& file, bool active = true)
{
    GSInfo job{.active = active, .type = type, .schedule = {}, .fileName = file};
    job.schedule.intervalOn = true;
    job.schedule.minutes = minutes;
    return job;
}

TEST(GlobalSchedulers, AnEditOfTheListLeavesTheOtherSchedulersCounting)
{
    using enum GlobalSchedulerType;
    Jobs jobs;
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.globalSchedulers = {Every(1, Script, "a"), Every(1, Script, "off", false),
                                     Every(2, PrintMessageWindow, "list")};
    });
    jobs.RunUntil(99);
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.globalSchedulers = {Every(2, PrintMessageWindow, "list"), Every(2, Script, "a")};
    });
    jobs.RunUntil(240);
    EXPECT_THAT(jobs.done, testing::ElementsAre("a at 60", "list 0-120", "a at 220", "list 120-240"));
}

} // namespace
