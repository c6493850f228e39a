#include "common/files/paths.h"

#include <gmock/gmock.h>

TEST(Paths, EditsNames)
{
    const std::pair<QString, const char*> cases[] = {
        {JoinPath("", "name"), "\\name"},
        {JoinPath("($PROJECTDIR)", "a"), "($PROJECTDIR)\\a"},
        {JoinPath("/srv/data", "a"), "/srv/data/a"},
        {JoinPath("C:\\a\\", "b"), "C:\\a\\b"},
        {GetFileExtension("C:\\my.dir\\file"), "dir\\file"},
        {RemoveFileExtension("C:\\my.dir\\file"), "C:\\my"},
        {ReplaceFileExtension("/home/u/.local/file", "txt"), "/home/u/.local/file.txt"},
        {ReplaceFileExtension("data.txt", ".csv"), "data.csv"},
        {ReplaceFileDirectory("C:\\a\\b.dat", "/x"), "/x/b.dat"},
        {ReplaceDirectoryPrefix("c:\\old\\sub\\maß.dat", "C:\\Old", "D:\\new"), "D:\\new\\SUB\\MAß.DAT"},
        {ReplaceDirectoryPrefix("c:\\else\\b.dat", "C:\\Old", "D:\\new"), "D:\\new\\B.DAT"},
        {ReplaceFileName("C:\\a\\b.dat", "new"), "C:\\a\\new.dat"},
        {ReplaceFileName("C:\\a\\b.dat", "new.txt"), "C:\\a\\new.txt"},
        {ReplaceInFileName("C:\\dat\\dat1.dat", "dat", "x"), "C:\\dat\\x1.dat"},
        {ReplaceInFileName("dat1.dat", "dat", "x"), "dat1.dat"},
        {SetBracketIndex("data", 1, true), "data[1]"},
        {SetBracketIndex("data[7].txt", 2), "data[2].txt"},
        {SetBracketIndex("data[3].txt", 1, true), "data[4].txt"},
        {MakeValidFileName("C:\\x:y*z.1.txt "), "C:\\x_y_z_1.txt"},
        {MakeValidFileName("/home/u/.local/a.b?.txt"), "/home/u/.local/a_b_.txt"},
        {MakeValidFileName("/data/../a.txt"), "/data/__/a.txt"},
        {GetFileDirectory("file.txt"), "\\"},
        {GetFileDirectory("/a/b.txt"), "/a/"},
    };
    for (const auto& [actual, expected] : cases)
        EXPECT_EQ(actual, QString(expected));
}

TEST(Paths, SplitsDrivesAndServers)
{
    const auto split = [](const QString& path) {
        const PathParts parts = SplitPath(path);
        return QStringList{parts.drive, parts.folder, parts.name, parts.extension}.join('|');
    };
    EXPECT_EQ(split("\\\\server\\share\\dir\\f.txt"), "\\\\server|\\share\\dir\\|f|.txt");
    EXPECT_EQ(split("\\\\server.example"), "\\\\server.example|||");
    EXPECT_EQ(split("C:\\a.b\\c"), "C:|\\a.b\\|c|");
    EXPECT_EQ(split("C:a.b.c"), "C:||a.b|.c");

    EXPECT_TRUE(IsHiddenSharePath("\\\\server\\data$\\f.txt"));
    EXPECT_FALSE(IsHiddenSharePath("C:\\data\\f$"));
}
