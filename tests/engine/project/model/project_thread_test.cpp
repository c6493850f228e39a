#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"

#include <gtest/gtest.h>

#include <thread>

TEST(ProjectThread, AWorkerMayChangeOnlyAHiddenProject)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto addChannelOnWorker = [](OpenKind kind) { std::jthread([kind] { AddChannel(*MakeProject(kind)); }); };
    addChannelOnWorker(OpenKind::Hidden);
    EXPECT_DEATH(addChannelOnWorker(OpenKind::Visible), "Not on the GUI thread: .*AddChannel");
}
