// The setup that a QORN controller keeps in a file, and its tables. Offsets are those of the file.

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/numbers/crc16.h"
#include "drivers/w750/setup/setup_check.h"
#include "drivers/w750/setup/setup_editing.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using Page = W750SetupPage;
using Column = W750SetupColumn;

namespace {

constexpr int ChannelsAt = 108;
constexpr int ChannelSize = 240;
constexpr int MathAt = 61548;
constexpr int RtuAt = 105148;
constexpr int TcpAt = 109948;
constexpr int DeEnergizedAt = 112948;

TEST(W750Setup, KeepsEveryByteThatNobodyEdits)
{
    QByteArray bytes(W750SetupImage::Size, '\0');
    for (int i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<char>(i * 7 + i / 251);
    const QByteArray written = W750SetupImage(bytes).Bytes();
    EXPECT_TRUE(written.mid(8) == bytes.mid(8));
    EXPECT_EQ(written.mid(2, 6), QByteArray::fromHex("03FC0000803F"));
    EXPECT_EQ(LoadLe<std::uint16_t>(written.data()), ComputeCrc16(QByteArrayView(written).sliced(2)));
}

TEST(W750Setup, HasItsFieldsAtTheirPlaces)
{
    W750SetupImage setup;
    setup.channels[1].spanMax = 2.5F;
    setup.channels[1].unit = "bar";
    setup.channels[1].alarms[5].relay = 3;
    setup.mathChannels[99].unit = "kW";
    setup.rtuDevices[1].registers[0] = {.typeAndArea = 0x23, .count = 4, .first = 258};
    setup.tcpDevices[0].firstMarker = 77;
    setup.deEnergized[9] = true;
    const QByteArray bytes = setup.Bytes();
    const int channel = ChannelsAt + ChannelSize;
    EXPECT_EQ(LoadLe<float>(bytes.data() + channel + 16), 2.5F);
    EXPECT_EQ(bytes.mid(channel + 28, 4), QByteArray("bar\0", 4));
    EXPECT_EQ(bytes[channel + 40 + 5 * 28 + 2], 3);
    EXPECT_EQ(bytes.mid(MathAt + 99 * 436 + 244, 2), "kW");
    EXPECT_EQ(bytes.mid(RtuAt + 48 + 8, 4), QByteArray::fromHex("23040201"));
    EXPECT_EQ(bytes[TcpAt + 128], 77);
    EXPECT_EQ(bytes[DeEnergizedAt + 1], 2);
}

TEST(W750Setup, ADamagedFileIsRefused)
{
    const QString path = TestPath("SETUP.BIN");
    ASSERT_TRUE(WriteW750SetupFile(path, {}));
    EXPECT_TRUE(ReadW750SetupFile(path));
    QByteArray bytes = ReadFileToBuffer(path);
    for (const QByteArray& damaged :
         {bytes.left(60000).append('x'), QByteArray(bytes).replace(5000, 1, "x"), QByteArray("abc"), QByteArray()}) {
        ASSERT_TRUE(WriteWholeFile(path, damaged));
        EXPECT_FALSE(ReadW750SetupFile(path)) << damaged.size();
    }
    EXPECT_FALSE(ReadW750SetupFile(TestPath("missing")));
}

TEST(W750Setup, ModbusReferencesNameAreaAndRegister)
{
    using enum W750ModbusArea;
    EXPECT_EQ(FormatModbusAddress(HoldingRegisters, 0), "40001");
    EXPECT_EQ(FormatModbusAddress(InputRegisters, 9), "30010");
    EXPECT_EQ(FormatModbusAddress(Coils, 0), "10001");
    EXPECT_EQ(FormatModbusAddress(HoldingRegisters, 12000), "412001");
    W750ModbusRegisterList registers{};
    EXPECT_EQ(FormatModbusRegisterList(registers), "");
    registers[0].count = 3; // floats
    registers[0].SetTypeAndArea(0, HoldingRegisters);
    registers[4].count = 2;
    registers[4].first = 9;
    registers[4].SetTypeAndArea(3, InputRegisters);
    EXPECT_EQ(FormatModbusRegisterList(registers), "(5) 40001 - 40006;30010 - 30011");
}

class W750SetupTables : public testing::Test {
protected:
    W750SetupTables()
    {
        setup.digitalOutputCount = 4;
        const std::uint16_t types[] = {467, 0x8401, 638, 493, 493, 493, 493, 493, 467};
        for (std::size_t i = 0; i < std::size(types); ++i)
            setup.channels[i].type = types[i];
        setup.channels[0].scaled = true;
        setup.channels[0].spanMax = 0.123456789F;
        editing.emplace(setup);
    }

    QString TextAt(Page page, int row, int column) const { return editing->Cell(page, row, column).text; }

    W750SetupImage setup;
    ScriptedPrompts prompts;
    std::optional<W750SetupEditing> editing;
};

TEST_F(W750SetupTables, NameTheChannelsAsTheControllerDoes)
{
    QStringList labels;
    for (int row = 0; row < editing->RowCount(Page::Input); ++row)
        labels += editing->Label(row).text;
    EXPECT_EQ(labels.join(' '), "AI1 DI1 CI1 U1 I1 P1 E1 U2 AI2");
    EXPECT_EQ(editing->Label(9).text, "A001");
    EXPECT_EQ(editing->RowCount(Page::Alarms), 109);
}

TEST_F(W750SetupTables, AnEditChangesOnlyItsOwnValue)
{
    const float exact = setup.channels[0].spanMax;
    editing->SetCell(Page::Input, 0, Column::SpanMax, TextAt(Page::Input, 0, Column::SpanMax));
    EXPECT_EQ(setup.channels[0].spanMax, exact);
    editing->SetCell(Page::Input, 0, Column::SpanMin, "-0,5");
    EXPECT_EQ(setup.channels[0].spanMin, -0.5F);

    // Without scaling the cells are empty, and the values wait.
    editing->SetCell(Page::Input, 0, Column::Scaling, "0");
    EXPECT_FALSE(editing->Cell(Page::Input, 0, Column::SpanMin).editable);
    EXPECT_EQ(TextAt(Page::Input, 0, Column::SpanMin), "");
    editing->SetCell(Page::Input, 0, Column::Scaling, "1");
    EXPECT_EQ(TextAt(Page::Input, 0, Column::SpanMin), "-0.5");

    editing->SetCell(Page::ModbusTcp, 0, Column::Host, "10.0.0.5:5020");
    EXPECT_EQ(setup.tcpDevices[0].host, "10.0.0.5");
    EXPECT_EQ(setup.tcpDevices[0].port, 5020);
    editing->SetCell(Page::ModbusTcp, 0, Column::Host, "plc:502");
    EXPECT_EQ(TextAt(Page::ModbusTcp, 0, Column::Host), "plc");
    editing->SetCell(Page::ModbusRtu, 0, Column::Id, "700");
    EXPECT_EQ(setup.rtuDevices[0].slaveId, 255);
}

TEST_F(W750SetupTables, AColumnIsSetInTheMarkedRows)
{
    const int limitOfThird = Column::FirstAlarm + 2 * Column::ColumnsPerAlarm + Column::Limit;
    editing->SetColumn(Page::Alarms, limitOfThird, {0, 3, 9}, "12.5");
    EXPECT_EQ(setup.channels[0].alarms[2].limit, 12.5F);
    EXPECT_EQ(setup.channels[3].alarms[2].limit, 12.5F);
    EXPECT_EQ(setup.mathChannels[0].alarms[2].limit, 12.5F);
    EXPECT_EQ(setup.channels[1].alarms[2].limit, 0);
    editing->SetColumn(Page::Alarms, limitOfThird + 1, {0}, "-5");
    EXPECT_EQ(setup.channels[0].alarms[2].delay, 0);
    for (const auto& [typed, stored] : {std::pair{"0.5", 1}, {"250", 100}, {"7.9", 7}}) {
        editing->SetColumn(Page::Input, Column::Average, {2}, typed);
        EXPECT_EQ(setup.channels[2].averaging, stored) << typed;
    }

    setup.rtuDevices[1].registers[0].count = 9;
    editing->SetColumn(Page::ModbusRtu, Column::Registers, {1, 4}, "2");
    EXPECT_EQ(setup.rtuDevices[4].registers, setup.rtuDevices[1].registers);
    EXPECT_EQ(setup.rtuDevices[1].registers[0].count, 9);
    editing->SetColumn(Page::ModbusRtu, Column::SampleRate, {0}, "x");
    EXPECT_EQ(setup.rtuDevices[0].sampleRate, 0);
}

TEST_F(W750SetupTables, SavingTidiesWhatTheControllerCannotUse)
{
    setup.channels[0].alarms[0] = {.type = W750AlarmType::High, .relay = 9};
    W750SetupChannel& digital = setup.channels[1];
    digital.scaled = true;
    digital.spanMin = 0.5F;
    digital.spanMax = 3;
    editing->StoreEdits();
    EXPECT_EQ(setup.channels[0].alarms[0].relay, 0);
    EXPECT_EQ(setup.channels[0].averaging, 1);
    EXPECT_TRUE(digital.scaled && digital.spanMin == 0.5F && digital.spanMax == 1);
    EXPECT_EQ(setup.rtuDevices[3].sampleRate, 10);
    EXPECT_EQ(setup.tcpDevices[3].port, 502);
    digital.spanMin = 4;
    editing->StoreEdits();
    EXPECT_FALSE(digital.scaled);
}

TEST_F(W750SetupTables, OnlyASoundSetupIsSaved)
{
    setup.channels[4].scaled = true;
    EXPECT_FALSE(CheckW750Setup(setup));
    setup.channels[4].scaled = false;
    EXPECT_TRUE(CheckW750Setup(setup));
    EXPECT_THAT(prompts.shown, ElementsAre("Input error in line 5"));

    W750SetupMath& math = setup.mathChannels[2];
    const QString longest = "X1" + QString("+X1").repeated(32);
    for (const auto& [formula, isSound] : {std::pair<QString, bool>{"a1+x2", true},
                                           {"A100+M500+X256", true},
                                           {"A101", false},
                                           {"X0", false},
                                           {"Y1", false},
                                           {"2*1.5.2", false},
                                           {"X1:2", false},
                                           {"BCD(M1)", true},
                                           {"BCD(M1,M2)", false},
                                           {"SD(1,2,3,4,5)", false},
                                           {"SD(1,2,3,4,5,6)", true},
                                           {"X1+", false},
                                           {longest, true},
                                           {QString("X100+").repeated(50) + "1", false}}) {
        math.SetFormula(formula);
        math.on = 1;
        EXPECT_EQ(CheckW750Setup(setup), isSound) << formula.toStdString();
        math.on = 0;
        EXPECT_TRUE(CheckW750Setup(setup));
    }
    math.SetFormula("a1+x2");
    math.on = 1;
    ASSERT_TRUE(CheckW750Setup(setup));
    EXPECT_EQ(math.on, 6);
    EXPECT_TRUE(math.formulas.startsWith("A1+X2\n"));
    EXPECT_EQ(math.Formula(), "A1+X2");
}

} // namespace
