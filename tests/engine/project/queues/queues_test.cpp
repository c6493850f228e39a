#include "common/connector.h"
#include "engine/hooks/script_host.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

std::vector<int> Drain(CommandQueue& queue, TimeValue now)
{
    std::vector<int> values;
    const auto note = [&](MainFrameCommandInfo& command) {
        values.push_back(command.value);
        return CommandOutcome::Done;
    };
    while (queue.RunNext(now, note)) {
    }
    return values;
}

TEST(CommandQueue, RunsDueCommandsInOrderWithoutDuplicates)
{
    CommandQueue queue;
    const QUuid first = QUuid::createUuid();
    queue.Post({.code = MF_CMD_UPDATE_BCV, .value = 1, .dueTime = 110});
    queue.Post({.code = MF_CMD_OPEN_ZSERV_PROJECT, .value = 2, .projectGuid = first});
    queue.Post({.code = MF_CMD_OPEN_ZSERV_PROJECT, .value = 3}, PostMode::UnlessQueued);
    queue.Post({.code = MF_CMD_OPEN_ZSERV_PROJECT, .value = 4, .projectGuid = first}, PostMode::UnlessQueuedForProject);
    queue.Post({.code = MF_CMD_OPEN_ZSERV_PROJECT, .value = 5}, PostMode::UnlessQueuedForProject);
    EXPECT_EQ(Drain(queue, 100), (std::vector{2, 5}));
    EXPECT_EQ(Drain(queue, 110), std::vector{1});
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(CommandQueue, AClockSetBackDelaysOnlyWhatIsPlannedForATimeOfDay)
{
    CommandQueue queue;
    EXPECT_TRUE(Drain(queue, 10000).empty());
    queue.Post({.code = MF_CMD_UPDATE_BCV, .value = 1, .dueTime = 10002});
    queue.Post({.code = MF_CMD_START_SCRIPT, .value = 2, .dueTime = 13600});
    EXPECT_TRUE(Drain(queue, 6400).empty());
    EXPECT_EQ(Drain(queue, 6402), std::vector{1});
    EXPECT_FALSE(queue.HasDueCommands(6402));
    EXPECT_EQ(Drain(queue, 13600), std::vector{2});
}

TEST(CommandQueue, ARunningCommandHoldsUpNoPosterAndMayRetry)
{
    CommandQueue queue;
    queue.Post({.code = MF_CMD_UPDATE_STATUS_VIEW, .value = 1});
    queue.RunNext(0, [&](MainFrameCommandInfo& command) {
        std::jthread([&] {
            queue.Post({.code = MF_CMD_UPDATE_STATUS_VIEW, .value = 2}, PostMode::UnlessQueued);
        }).join();
        EXPECT_TRUE(Drain(queue, 0).empty()) << "another command must not come in the middle of its work";
        queue.Post({.code = MF_CMD_REMOTE_STOP, .value = 3});
        const auto isNext = [](int value) {
            return [value](MainFrameCommandInfo& next) {
                EXPECT_EQ(next.value, value);
                return CommandOutcome::Done;
            };
        };
        EXPECT_TRUE(queue.RunNext(0, isNext(2), true));
        EXPECT_TRUE(queue.RunNext(0, isNext(3), true));
        EXPECT_FALSE(queue.RunNext(0, isNext(0), true)) << "it is not run twice";
        queue.Post({.code = MF_CMD_UPDATE_STATUS_VIEW, .value = 2});
        command.dueTime = 5;
        return CommandOutcome::Retry;
    });
    EXPECT_EQ(queue.Commands().front().dueTime, 5);
    EXPECT_EQ(Drain(queue, 5), (std::vector{1, 2}));
}

TEST(CommandQueue, ACommandKnowsItsPlaceAlsoBehindOneThatWaitsForTheUser)
{
    CommandQueue queue;
    std::vector<int> earlier;
    const CommandQueue::Handler note = [&](MainFrameCommandInfo& command) {
        int count = 0;
        queue.HasEarlier([&count](const MainFrameCommandInfo&) {
            ++count;
            return false;
        });
        earlier.push_back(count);
        queue.RunNext(0, note, true);
        command.dueTime = 1;
        return CommandOutcome::Retry;
    };
    for (int times = 0; times < 3; ++times)
        queue.Post({.code = MF_CMD_BATCH_START});
    queue.RunNext(0, note);
    queue.RunNext(1, note);
    EXPECT_EQ(earlier, (std::vector{0, 1, 2, 0}));
}

TEST(ScriptQueue, RunsOneScriptAtATime)
{
    ScriptQueue queue;
    EXPECT_EQ(queue.EnqueueScript({}), 0) << "nothing would ever take it out";

    struct Host : ScriptHost {
        bool HasScriptEngine() override { return true; }
    } host;
    const Connection<ScriptHost> connection(host);
    const auto project = MakeProject();
    const auto other = MakeProject();
    const ScriptKind eachScan = ScriptKindOf(ScriptEvent::EachScan);
    const int run = queue.EnqueueUnlessQueued({.context = {.kind = eachScan, .project = project}});
    EXPECT_GT(queue.EnqueueUnlessQueued({.context = {.kind = eachScan, .project = other}}), run);

    EXPECT_TRUE(queue.RunNext([&](ScriptInfo& script) {
        EXPECT_EQ(script.runNumber, run);
        EXPECT_TRUE(queue.IsQueued(run));
        EXPECT_EQ(queue.EnqueueUnlessQueued(script), 0);
        EXPECT_FALSE(queue.RunNext([](ScriptInfo&) {}));
    }));
    EXPECT_FALSE(queue.IsQueued(run) || queue.HasScriptsOf(*project));
    EXPECT_TRUE(queue.HasScriptsOf(*other));
}

} // namespace
