#include "features/plugins/plugin_call.h"

#include "common/log/log.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

std::int32_t Throw(const char**, std::intptr_t*, std::uint32_t*)
{
    throw std::runtime_error("broken");
}

TEST(PluginCall, AnEntryThatFailsForEveryValueDoesNotFillTheDiskWithItsLog)
{
    TestClock clock;
    SetLogFiles(TestFolder(), {});
    const auto call = [] {
        return PluginCall(reinterpret_cast<void*>(Throw), "DLLModifyChannelRawData", {}, {}).Run();
    };
    for (int value = 0; value < 1000; ++value)
        EXPECT_EQ(call(), 0);
    EXPECT_EQ(ReadTestFile(LogFilePath()).count("DLLModifyChannelRawData"), 1);
    clock.Advance(61);
    call();
    EXPECT_EQ(ReadTestFile(LogFilePath()).count("DLLModifyChannelRawData"), 2);
}

} // namespace
