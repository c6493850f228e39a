#include "engine/project/saving/replaced_files.h"

#include "engine/settings/startup/program_paths.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

TEST(ReplacedFiles, AreKnownToTheNextRunUnlessTheirListIsDamaged)
{
    UseTestFolderForProgram();
    const QString path = QStringLiteral("/plant/Ωμέγα~00001.dat");
    for (const QString& each : {QStringLiteral("/a line\nbreak/Plant~00001.dat"), path}) {
        ReplacedFiles().Add(each, {QUuid::createUuid(), 1735063509.25});
        ASSERT_TRUE(ReplacedFiles().Find(each));
        EXPECT_EQ(ReplacedFiles().Find(each)->lastScan, 1735063509.25);
    }

    const QString list = GetProgramPath(ProgramPath::ReplacedFiles);
    WriteTestFile(list, ReadTestFile(list).replace("1735063509", "9735063509"));
    EXPECT_FALSE(ReplacedFiles().Find(path)) << "scans of centuries would go";
}
