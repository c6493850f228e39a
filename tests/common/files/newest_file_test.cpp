#include "common/files/newest_file.h"

#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

TEST(FindNewestFileByName, GoesByTheNameAndOffersTheNewestFirst)
{
    EXPECT_EQ(FindNewestFileByName(TestFolder(), "*.alm"), QString());
    for (const char* name : {"2024_01.alm", "2024_11.alm", "2023_12.alm", "2025_01.txt"})
        WriteTestFile(TestPath(name), "x");
    EXPECT_EQ(FindNewestFileByName(TestFolder(), "*.alm"), "2024_11");

    ScriptedPrompts user;
    user.choices = {2};
    EXPECT_EQ(FindNewestFileByName(TestFolder(), "*.alm", NewestFileChoice::ByUser), "2023_12");
    EXPECT_EQ(FindNewestFileByName(TestFolder(), "*.alm", NewestFileChoice::ByUser), std::nullopt);
}
