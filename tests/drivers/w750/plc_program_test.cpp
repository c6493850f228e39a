#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/log/service_message.h"
#include "drivers/w750/program/plc_export.h"
#include "drivers/w750/program/plc_program.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

/// A source that feeds a block, and a comment; then an empty sheet.
PLCProgram MakeProgram()
{
    PLCProgram program;
    program.editorFlag = 1;
    program.gridY = 15;
    program.modules = {
        {.name = "Heating",
         .steps = "1,4-6",
         .items = {{.kind = PLC_ITEM_SOURCE, .operand = "AI3", .rect = {40, 200, 110, 220}},
                   {.functionType = 20, .step = 2, .rect = {200, 100, 300, 420}, .color = Rgb(1, 2, 255)},
                   {.kind = PLC_ITEM_COMMENT, .comment = "Öl", .rect = {-5, 0, 30, 12}}},
         .connections = {{.sourceItem = 0, .targetItem = 1, .inputPin = 10}}},
        {},
    };
    return program;
}

const QByteArray ProgramText = "#ZELK-PLC\r\n2,1,0,10,15,0,0,0\r\n"
                               "Heating\n\n3,1,1,0,0\n1,4-6\n"
                               "1,0,40,200,FFE6DC,0,110,220,0,0,0\n\nAI3\n\n"
                               "0,20,200,100,FF0201,2,300,420,0,0,0\n\n\n\n"
                               "4,0,-5,0,FFE6DC,0,30,12,0,0,0\n\xD6l\n\n\n"
                               "0,10,1,0,0,1,0,0,0,0,0,0,0\n\n\n"
                               "\n\n0,0,0,0,0\n";

} // namespace

TEST(PlcProgram, IsWrittenAsProgramFilesAreAndReadBack)
{
    const QString file = TestPath("a.qorn");
    PLCProgram program = MakeProgram();
    ASSERT_TRUE(program.Save(file));
    EXPECT_EQ(program.path, file);
    EXPECT_TRUE(VerifyFileCrc(file, CrcCheck::Strict));
    EXPECT_EQ(ReadFileToBuffer(file).chopped(CrcTrailerSize), ProgramText);

    PLCProgram copy;
    ASSERT_TRUE(copy.Load(file));
    EXPECT_EQ(copy.modules, program.modules);
    EXPECT_EQ(copy.editorFlag, 1);
    EXPECT_EQ(copy.gridX, 10);
    EXPECT_EQ(copy.gridY, 15);

    ASSERT_TRUE(WriteFileWithCrc(file, "#ZELK-PLC\r\n1,0,0,0,0\r\n\n\n0,0,0\n", true));
    ASSERT_TRUE(copy.Load(file));
    EXPECT_EQ(copy.gridY, 10);
    EXPECT_THAT(copy.modules, ElementsAre(PLCModule()));
}

TEST(PlcProgram, RefusesAFileThatIsNotAWholeProgramAndKeepsItsOwn)
{
    const QString file = TestPath("a.qorn");
    PLCProgram program = MakeProgram();
    const auto refuses = [&] {
        CollectedMessages().clear();
        return !program.Load(file) && !CollectedMessages().isEmpty() && program.modules == MakeProgram().modules &&
               program.path.isEmpty();
    };
    EXPECT_TRUE(refuses()) << "missing";
    ASSERT_TRUE(WriteWholeFile(file, ProgramText));
    EXPECT_TRUE(refuses()) << "without a checksum";
    QByteArray wiredToNothing = ProgramText;
    wiredToNothing.replace("0,10,1,0,0,1,", "0,10,1,0,0,3,");
    for (const QByteArray& text :
         {QByteArray("#ZELK-QORN\n\n\n"), QByteArray("#ZELK-PLC\r\n0,0,0,10,10\r\n"), ProgramText.first(120),
          QByteArray(ProgramText).replace("2,1,0,10", "2000000000,1,0,10"), wiredToNothing}) {
        ASSERT_TRUE(WriteFileWithCrc(file, text, true));
        EXPECT_TRUE(refuses()) << text.constData();
    }
    EXPECT_FALSE(program.Save({}));
    EXPECT_FALSE(program.Save(TestPath("no folder/a.qorn")));
    EXPECT_TRUE(program.path.isEmpty());
}

TEST(PlcProgram, NewBlocksRunAfterTheOthersOfTheirModule)
{
    PLCProgram program;
    EXPECT_EQ(program.NextStepNumber(PLC_ITEM_FUNCTION, 0), 0);
    program.modules[0].items = {{.step = 0}, {.step = 4}, {.step = 2}, {.kind = PLC_ITEM_SOURCE, .step = 9}};
    EXPECT_EQ(program.NextStepNumber(PLC_ITEM_FUNCTION, 0), 5);
    EXPECT_EQ(program.NextStepNumber(PLC_ITEM_SOURCE, 0), 0);
}

TEST(PlcProgram, IsCompiledBlockByBlock)
{
    PLCProgram program;
    const auto configurationOf = [&program] { return ExportQornConfiguration(program).value_or("refused"); };
    // An unconnected AND; in the next module a NOT that feeds an OR, which runs first.
    program.modules = {{.items = {{.functionType = 3}}},
                       {.steps = "1,4-6",
                        .items = {{.functionType = 5, .step = 1},
                                  {.functionType = 4, .step = 0},
                                  {.kind = PLC_ITEM_SOURCE, .operand = "ERR1"},
                                  {.kind = PLC_ITEM_DESTINATION, .operand = "DO1"},
                                  {.kind = PLC_ITEM_DESTINATION, .operand = "M4"},
                                  {.functionType = 3, .step = 2}},
                        .connections = {{.sourceItem = 2, .targetItem = 0},
                                        {.sourceItem = 0, .targetItem = 1, .inputPin = 1},
                                        {.sourceItem = 1, .targetItem = 3},
                                        {.sourceItem = 1, .targetItem = 4}}}};
    EXPECT_EQ(configurationOf(), "#ZELK-QORN\n\n\n#MODULES:\n2\n"
                                 "\n#MODULE-ITEMS:\n1,0,0\n\n"
                                 "3,0,2,1,0,0,0\n3,1,0\n3,1,0\n255,0,0\n0\n"
                                 "\n#MODULE-ITEMS:\n3,1,0\n\n1,4-6\n"
                                 "4,0,2,1,0,0,0\n3,0,0\n1,1,0\n5,1,0;2,4,0\n0\n"
                                 "5,0,1,1,0,0,0\n98,1,0\n1,1,0\n0\n"
                                 "3,1,2,1,0,0,0\n3,1,0\n3,1,0\n255,0,0\n0\n");

    const auto blockWith = [&](const char* source, const char* destination) {
        program.modules = {{.items = {{.functionType = 5},
                                      {.kind = PLC_ITEM_SOURCE, .operand = source},
                                      {.kind = PLC_ITEM_DESTINATION, .operand = destination}},
                            .connections = {{.sourceItem = 1, .targetItem = 0}, {.sourceItem = 0, .targetItem = 2}}}};
        return configurationOf().split('\n').mid(10, 2).join(' ');
    };
    EXPECT_EQ(blockWith("AI3", "STEP"), "0,3,0 14,0,0");
    EXPECT_EQ(blockWith("RP2", "MBO7"), "10,2,0 6,7,0");
    EXPECT_EQ(blockWith("1234.5678", "V7"), "3,1234.57,0 255,0,0");
    EXPECT_EQ(blockWith("2,5", "X7"), "3,2.5,0 255,0,0");
    program.modules[0].items[0].functionType = 32;
    EXPECT_EQ(configurationOf(), "refused");
}
