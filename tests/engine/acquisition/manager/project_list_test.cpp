#include "engine/acquisition/manager/project_list.h"

#include "common/files/crc_trailer.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace {

bool LoadText(ProjectList& list, const QByteArray& content)
{
    WriteTestFile(TestPath("List.prl"), content + MakeCrcTrailer(content));
    return list.Load(TestPath("List.prl"));
}

TEST(ProjectListFile, IsWrittenLineByLineAndReadBack)
{
    const ProjectList list{{{"C:\\a b.pro", 0}, {"/data/b.pro", -7}}, TestPath("List.prl")};
    ASSERT_TRUE(list.Save());
    QByteArray bytes = ReadTestFile(list.file);
    EXPECT_EQ(bytes.chopped(CrcTrailerSize),
              "#ZELK PROJECTLIST FILE\n1,2,0,0,0\n0,0,0\nC:\\a b.pro\n-7,0,0\n/data/b.pro\n");

    ProjectList read;
    ASSERT_TRUE(read.Load(list.file));
    EXPECT_EQ(read.entries, list.entries);

    WriteTestFile(list.file, bytes.replace("b.pro", "c.pro"));
    EXPECT_FALSE(read.Load(list.file));
    EXPECT_EQ(read.entries, list.entries);
    EXPECT_FALSE((ProjectList{list.entries, TestPath("missing/List.prl")}.Save()));
}

TEST(ProjectListFile, KeepsLettersOutsideTheCodePage)
{
    const ProjectList list{{{"/home/Łukasz/Печь?.pro", 0}}, TestPath("List.prl")};
    ASSERT_TRUE(list.Save());
    ProjectList read;
    ASSERT_TRUE(read.Load(list.file));
    EXPECT_EQ(read.entries, list.entries);
}

TEST(ProjectListFile, ToleratesOtherLineEndsAndWrongCounts)
{
    ProjectList list;
    EXPECT_FALSE(LoadText(list, "#ZELK PROJECTLIST\n1,0\n"));
    ASSERT_TRUE(LoadText(list, "#ZELK PROJECTLIST FILE 2\r\n1,2\r\n5,0,0\r\na.pro\r\n"));
    EXPECT_EQ(list.entries, (std::vector<ProjectListInfo>{{"a.pro", 5}, {"", 5}}));
    ASSERT_TRUE(LoadText(list, "#ZELK PROJECTLIST FILE\n1,2000000000\n"));
    EXPECT_LT(list.entries.size(), 1000u);
}

} // namespace
