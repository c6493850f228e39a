#include "drivers/smart_dac/setup/setup_editing.h"

#include "drivers/smart_dac/setup/setup_file.h"
#include "engine/devices/table/device_types.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using Column = SmartDacColumn;
using enum SmartDacPage;

namespace {

constexpr char Modules[] = "#MT,7,0:0:1,0:1:3,0:2:C,0:3:9,0:4:6,0:5:8,0:6:2\r\n";
const QByteArrayList Lines{
    "SRangeAI,0001,Volt,2V,Off,-20000,20000,0",
    "SRangeAI,0002,GS,1-5V,Scale,1000,5000,0,1,-123456789,10000,'kg, net',On,50",
    "SRangeAI,0003,Volt,6V,LogT1,-6000,6000,0,2,1.00E-05,1.00E+03,'Pa'",
    "SRangeAI,0004,TC,Brandnew,Off,0,1000,0",
    "SRangeAI,0005,Skip",
    "SRangeAI,0006,TC,K,Off,0,10000,0",
    "SRangeDO,0101,Fail,0,1,'',Energize",
    "SRangeDO,0102,Alarm,0,1,'',De_Energize,Or,Hold,Reset",
    "SRangeAO,0201,Trans,AO_4-20mA,4500,20000,0,Input,0001",
    "SRangeAI,0301,RTD,Pt1000,Off,0,1000,0",
    "SRangeAICurrent,0401,GS,4-20mA,Sqrt,4000,20000,0,1,0,1000,'m3/h',On,50,Zero",
    "SRangePulse,0501,PulseInput,LevelRange,On,Scale,0,1000,2,0,500,'l'",
    "SRangeDI,0601,DI,-,Delta,0,1,0001",
    "SAlarmIO,0001,1,On,H,15000,On,DO,0101",
    "SAlmHysIO,0001,1,100",
    "SAlarmIO,0001,2,Off",
    "SAlmDlyIO,0001,00,01,30",
    "STagIO,0001,'Boiler, left','T 1'",
    "SMoveAve,0001,Off,10",
    "SRangeMath,001,On,Normal,'0001+0002',1,-70,70,'V'",
    "SAlarmMath,001,1,Off",
    "SKConst,1,1.23456789",
    "SNet,unknown,\"kept\"",
};

class SmartDacSetup : public testing::Test {
protected:
    static SmartDacSetupInfo Parse()
    {
        SmartDacSetupInfo parsed = ParseSmartDacSetup(Modules, Lines.join("\r\n") + "\r\n");
        parsed.deviceType = DeviceType::GX10;
        return parsed;
    }

    QString Shown(SmartDacPage page, int row, int column) const { return editing.Cell(page, row, column).text; }

    /// The lines that a save would change, with the new ones in their place.
    QByteArrayList Changes()
    {
        editing.StoreEdits();
        QByteArrayList lines = UpdatedSmartDacSetup(setup).split('\n');
        for (QByteArray& line : lines)
            line = line.trimmed();
        lines.removeIf([](const QByteArray& line) { return line.isEmpty() || Lines.contains(line); });
        return lines;
    }

    SmartDacSetupInfo setup = Parse();
    SmartDacSetupEditing editing{setup};
};

TEST_F(SmartDacSetup, ASaveWithoutEditsChangesNothing)
{
    EXPECT_THAT(Changes(), testing::IsEmpty());
    EXPECT_EQ(UpdatedSmartDacSetup(setup), setup.text);
}

TEST_F(SmartDacSetup, ShowsTheUnitsOfTheUser)
{
    const std::tuple<SmartDacPage, int, int, const char*> cells[] = {
        {Input, 0, Column::SpanMin, "-2"},
        {Input, 1, Column::ScaleMin, "-12345678.9"},
        {Input, 1, Column::Unit, "kg, net"},
        {Input, 2, Column::ScaleMin, "1.00E-05"},
        {Input, 3, Column::Mode, "?"},
        {Input, 3, Column::SpanMax, ""},
        {Input, 6, Column::Mode, "Fail"},
        {Input, 7, Column::Range, "De-Energ/Hold"},
        {Input, 8, Column::SpanMin, "4.5"},
        {Input, 8, Column::Reference, "0001"},
        {Input, 10, Column::SpanMin, "4"},
        {Input, 10, Column::ScaleMax, "100.0"},
        {Input, 11, Column::Range, "Level"},
        {Input, 11, Column::ScaleMax, "5.00"},
        {Input, 12, Column::Reference, "0001"},
        {Alarms, 0, Column::FirstLevel + Column::AlarmValue, "1.5"},
        {Alarms, 0, Column::FirstLevel + Column::Relay, "DO0101"},
        {Alarms, 0, Column::Delay, "90"},
        {Extras, 0, Column::Tag, "Boiler, left"},
        {Extras, 0, Column::Average, "1"},
        {Extras, 11, Column::Filter, "1"},
        {Math, 0, Column::Low, "-7"},
    };
    for (const auto& [page, row, column, text] : cells)
        EXPECT_EQ(Shown(page, row, column), text) << static_cast<int>(page) << ' ' << row << ' ' << column;
    EXPECT_EQ(editing.Cell(Input, 6, Column::Mode).choices, QStringList({"Alarm", "Manual", "Fail"}));
    EXPECT_EQ(editing.Cell(Input, 7, Column::Mode).choices, QStringList({"Alarm", "Manual"}));
}

TEST_F(SmartDacSetup, AnEditReplacesItsLineOnly)
{
    editing.SetCell(Input, 1, Column::SpanMax, "4,5");
    editing.SetCell(Input, 2, Column::Unit, "µbar");
    editing.SetCell(Input, 6, Column::SpanMax, "0.2");
    editing.SetCell(Input, 8, Column::Bias, "25");
    editing.SetCell(Input, 10, Column::ScaleMax, "50");
    editing.SetCell(Extras, 11, Column::Filter, "0");
    editing.SetCell(Input, 12, Column::Calculation, "Scale");
    editing.SetCell(Alarms, 0, Column::FirstLevel + Column::ColumnsPerLevel, "L");
    editing.SetCell(Alarms, 0, Column::FirstLevel + Column::ColumnsPerLevel + Column::AlarmValue, "0.12345");
    editing.SetCell(Math, 0, Column::Expression, "A+B");
    editing.SetCell(Constants, 0, Column::Constant, "2.5");
    EXPECT_THAT(Changes(), ElementsAre("SRangeAI,0002,GS,1-5V,Scale,1000,4500,0,1,-123456789,10000,'kg, net',On,50",
                                       "SRangeAI,0003,Volt,6V,LogT1,-6000,6000,0,2,1e-05,1000,'\xC2\xB5"
                                       "bar'",
                                       "SRangeDO,0101,Fail,0,0.2,'',Energize",
                                       "SRangeAO,0201,Trans,AO_4-20mA,4500,20000,22000,Input,0001",
                                       "SRangeAICurrent,0401,GS,4-20mA,Sqrt,4000,20000,0,1,0,500,'m3/h',On,50,Zero",
                                       "SRangePulse,0501,PulseInput,LevelRange,Off,Scale,0,1000,2,0,500,'l'",
                                       "SRangeDI,0601,DI,-,Scale,0,1,0,0,1,''", "SAlarmIO,0001,2,On,L,1235,Off,Off",
                                       "SRangeMath,001,On,Normal,'A+B',1,-70,70,'V'", "SKConst,1,2.5"));
}

TEST_F(SmartDacSetup, AChoiceBringsItsLimits)
{
    const auto after = [this](int row, std::initializer_list<std::pair<int, const char*>> edits) {
        for (const auto& [column, value] : edits)
            editing.SetCell(Input, row, column, value);
        return QStringList{Shown(Input, row, Column::Calculation), Shown(Input, row, Column::SpanMin),
                           Shown(Input, row, Column::SpanMax), Shown(Input, row, Column::ScaleMax)};
    };
    EXPECT_EQ(after(0, {{Column::Range, "60mV"}}), QStringList({"Off", "-60", "60", ""}));
    EXPECT_EQ(after(0, {{Column::Range, "2V"}, {Column::Calculation, "Delta"}, {Column::SpanMax, "5"}}),
              QStringList({"Delta", "-2", "4", ""}));
    EXPECT_EQ(after(0, {{Column::Calculation, "Scale"}}), QStringList({"Scale", "-2", "2", "2.0000"}));
    EXPECT_EQ(after(0, {{Column::Mode, "GS"}}), QStringList({"Scale", "0.4", "2", "2.000"}));
    EXPECT_EQ(after(9, {{Column::Mode, "OHM"}}), QStringList({"Off", "0", "20", ""}));
    EXPECT_EQ(after(0, {{Column::Mode, "Skip"}}), QStringList({"", "", "", ""}));
    EXPECT_EQ(after(3, {{Column::Mode, "DI"}}), QStringList({"Off", "0", "1", ""}));
}

TEST_F(SmartDacSetup, AColumnGoesToTheMarkedRowsThatCanHaveIt)
{
    const auto set = [this](SmartDacPage page, int column, const std::vector<int>& marked, const char* value) {
        const std::optional<SetupCell> offer = editing.OfferForColumn(page, column, marked);
        if (!offer || (offer->kind == SetupCell::Kind::Choice && !offer->choices.contains(value)))
            return false;
        editing.SetColumn(page, column, marked, value);
        return true;
    };
    EXPECT_FALSE(set(Input, Column::Mode, {}, "Skip"));
    EXPECT_FALSE(set(Input, Column::Decimals, {4, 0}, "3")) << "the first is skipped";
    EXPECT_FALSE(set(Input, Column::Calculation, {9, 0}, "Scale"));
    EXPECT_FALSE(set(Input, Column::Bias, {8, 0}, "3")) << "the first is an output";

    EXPECT_TRUE(set(Input, Column::Calculation, {0, 5}, "Scale"));
    EXPECT_EQ(Shown(Input, 0, Column::Calculation), "Scale");
    EXPECT_EQ(Shown(Input, 5, Column::Calculation), "Off");
    EXPECT_TRUE(set(Input, Column::Calculation, {0, 1, 5}, "Off"));
    EXPECT_EQ(Shown(Input, 0, Column::Calculation), "Off");
    EXPECT_EQ(Shown(Input, 1, Column::Calculation), "Scale") << "it cannot do without";

    EXPECT_TRUE(set(Alarms, Column::FirstLevel + Column::AlarmKind, {0, 5, 13}, "H"));
    EXPECT_TRUE(set(Alarms, Column::FirstLevel + Column::AlarmValue, {0, 5, 13}, "500"));
    EXPECT_EQ(Shown(Alarms, 0, Column::FirstLevel + Column::AlarmValue), "2");
    EXPECT_EQ(Shown(Alarms, 5, Column::FirstLevel + Column::AlarmValue), "500");
    EXPECT_EQ(Shown(Alarms, 13, Column::FirstLevel + Column::AlarmValue), "500");

    EXPECT_TRUE(set(Extras, Column::Average, {0, 1}, "250"));
    EXPECT_EQ(Shown(Extras, 0, Column::Average), "100");
    EXPECT_EQ(Shown(Extras, 1, Column::Average), "");
    EXPECT_TRUE(set(Math, Column::On, {0}, "0"));
    EXPECT_EQ(Shown(Alarms, 13, Column::FirstLevel), "");

    EXPECT_TRUE(set(Input, Column::Mode, {0, 6, 8, 9}, "Skip"));
    EXPECT_EQ(Shown(Input, 6, Column::Mode), "Fail");
    EXPECT_EQ(Shown(Input, 8, Column::Mode), "Skip");
    EXPECT_EQ(Shown(Input, 9, Column::Mode), "Skip");
}

TEST(SmartDacSetupParser, SurvivesAnyDamage)
{
    const QByteArray whole = Lines.join("\r\n");
    for (qsizetype at = 0; at < whole.size(); at += 3) {
        for (const char* damage : {"", ",", "'", "\n", "-99999999999", "\xFF"}) {
            SmartDacSetupInfo setup = ParseSmartDacSetup(QByteArray(Modules).replace("#MT,7", "#MT,99"),
                                                         QByteArray(whole).replace(at, 2, damage));
            SmartDacSetupEditing editing(setup);
            for (const SmartDacPage page : {Input, Alarms, Extras, Math, Constants}) {
                for (int row = 0; row < editing.RowCount(page); ++row) {
                    for (int column = 2; column <= Column::Delay; ++column)
                        editing.Cell(page, row, column);
                }
            }
            editing.StoreEdits();
            EXPECT_EQ(UpdatedSmartDacSetup(setup), setup.text);
        }
    }
}

} // namespace
