#include "common/log/memory_dump.h"

#include <gmock/gmock.h>

TEST(MemoryDump, WritesElementsCharactersAndBrackets)
{
    const QByteArray bytes("\1\2\3\4\5\6\7\x8");
    EXPECT_EQ(FormatDump(bytes), "01 02 03 04 05 06 07 08 \r\n");
    EXPECT_EQ(FormatDump(bytes, {.elementWidth = 4, .decimal = true}), "0067305985 0134678021 \r\n");
    EXPECT_EQ(FormatDump(bytes, {.elementWidth = 8, .decimal = true}), "00578437695752307201 \r\n");
    EXPECT_EQ(
        FormatDump(
            "Az\n",
            {.commas = true, .padding = 1, .characters = DumpCharacters::Bytes, .brackets = DumpBrackets::Square}),
        "[ 41, 7A, 0A       Az. ]\r\n");
}
