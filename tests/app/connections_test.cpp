// An interface that nobody connects is silent: it acts as its feature does when switched off.

#include "all_interfaces.h"
#include "support/ui/running_program.h"

#include <set>

#include <gtest/gtest.h>

namespace {

/// Their own bodies do the work; only tests put another in their place.
const std::set<QString> CompleteAsTheyAre{"PrintSpooler"};

TEST(Connections, TheStartedProgramHasEveryInterfaceConnected)
{
    const RunningProgram program;
    ASSERT_TRUE(AllInterfaces.contains("Prompts"));
    for (const auto& [name, isConnected] : AllInterfaces)
        EXPECT_TRUE(isConnected() || CompleteAsTheyAre.contains(name)) << qPrintable(name);
}

} // namespace
