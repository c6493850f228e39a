// An interface that nobody connects is silent: it acts as its feature does when switched off.

#include "all_interfaces.h"
#include "support/ui/running_program.h"

#include <set>

#include <gtest/gtest.h>

namespace {

// Those whose feature is not built yet. Strike a name when you connect it, and leave the empty lines: they let two
// such changes merge.
// clang-format off
const std::set<QString> Waiting{




































};
// clang-format on

/// Their own bodies do the work; only tests put another in their place.
const std::set<QString> CompleteAsTheyAre{"PrintSpooler"};

TEST(Connections, TheStartedProgramHasEveryInterfaceConnectedThatIsNotWaiting)
{
    const RunningProgram program;
    ASSERT_TRUE(AllInterfaces.contains("Prompts"));
    for (const auto& [name, isConnected] : AllInterfaces) {
        if (Waiting.contains(name))
            EXPECT_FALSE(isConnected()) << qPrintable(name) << " is connected: strike it from the waiting list";
        else if (!CompleteAsTheyAre.contains(name))
            EXPECT_TRUE(isConnected()) << qPrintable(name) << " is neither connected nor on the waiting list";
    }
    for (const QString& name : Waiting)
        EXPECT_TRUE(AllInterfaces.contains(name)) << qPrintable(name) << " is gone: strike it from the waiting list";
}

} // namespace
