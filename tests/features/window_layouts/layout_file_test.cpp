#include "features/window_layouts/layout_format.h"
#include "features/window_layouts/project_window_manager.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QFile>

#include <gtest/gtest.h>

namespace {

QByteArray Record(const QByteArray& type, const QByteArray& settings)
{
    return "#~WINDOWTYPE:\n" + type +
           ",1,0,0\n#~PROJECTNAME:\nC:\\Plant\\Oven.pro\n#~PROJECTID:\n1-2-3-4-5-6-7-8-9-a-b\n#~WINDOWDATA:\n"
           "0,0.25,0.5,1,2,0,0,0,0\n#~WINDOWSETTINGS:\nFF,FFD2A0,18,0,0,0,700,0,0,0,0,0,0,0,0,Tahoma\nTitle\n"
           "K\xFChler\n\n\n\n" +
           settings;
}

const QByteArray Font = "-12,0,0,0,100,1,0,0,0,0,0,0,32,Verdana\n";
const QByteArray EveryKind =
    "ZELK PWM-FILE\n1\n\x01#1,3,0,0\nDay\n11\n" +
    Record("5", "1,2,90,255,1,1,0,1,2,1,0,0\nA\tB\n" + Font + "\n\n\n0\n4\n") +
    Record("8", "1,3,0,1,128,0,3,1,3,0,0,0,0\n" + Font + "2,-1,5\n") +
    Record("14", "2,1,42,8000,1,0,0,0,0\n\n\n1\n7,2,5,12,14,0,0,0,0,0,0\n\n") +
    Record("7", "1,1,1,1,-1,15,60.000000,0,0,1,0,1,10,2,1,0,0,0,0,0\n\n\n\n2,1,0,0,3,0,0,0,0\n\n\n4\n2\nA\r\n1\n3\n") +
    Record("3", "0,1,0,1,-1,15,0.000000,0,0,1,1,1,1,8,1,0,2,0\n\nBand\n\n\n1,0,0,1,1,0,0,0,0\n\n\n1\n\r\n6\n") +
    Record("2", "0,0,0,90,0,1,2,0,0,0,0\n\n" + Font + "\n\n\n1\n2\n") +
    Record("4", "1,1735063509.250000,1735067109.000000,1,2,0,0,0,0,0\nA\tB\n\n\n0\n4\n") +
    Record("17", "1,2.00,0,20.000000,90.000000,1056,3,10,5,0,0,0,0,0,0\nIRDEMO - 1\n1-2-3-4-5-6-7-8-9-a-b\n") +
    Record("24", "0,0,20.000000,90.000000,8,4,8,10,10,0,0,0,0,0,0\n1-2-3-4-5-6-7-8-9-a-b\n\n\n"
                 "4,1,3,0,0,255,0,0,0\nIRDEMO - 1\nDoor\n0,1,2,1,0,128,0,0,0\n\n\n0,0,2,1,1,65535,0,0,0\n\n\n"
                 "0,1,5,1,2,8388608,0,0,0\n\n\n") +
    Record("9", "") + Record("28", "0,0\n");

} // namespace

TEST(LayoutFile, EveryKindIsReadAndWrittenBackUnchanged)
{
    std::vector<PWMLayoutInfo> layouts;
    ASSERT_TRUE(ParseWindowLayouts(EveryKind, layouts));
    EXPECT_EQ(FormatWindowLayouts(layouts), EveryKind);
    const std::vector<PWMBaseInfo>& windows = layouts.at(0).windows;
    EXPECT_EQ(layouts[0].closing, LayoutClosing::Nothing);
    EXPECT_EQ(windows[0].headlines.infoBar.text, "Kühler");
    EXPECT_EQ(std::get<TextViewSettings>(windows[0].settings).tags, TextColumnMode::Full);
    EXPECT_EQ(std::get<SoloViewSettings>(windows[1].settings).tiles, (std::vector{2, -1, 5}));
    EXPECT_EQ(std::get<BarViewSettings>(windows[2].settings).valueFontSize, 14);
    EXPECT_EQ(std::get<GraphSettings>(windows[3].settings).screens[0].channels, (std::vector{1, 3}));
    EXPECT_EQ(std::get<StatViewSettings>(windows[6].settings).range.first, 1735063509.25);
    EXPECT_TRUE(std::get<ThermalWindowSettings>(windows[7].settings).displayFlags.Has(ThermalDisplayFlag::PixelXAxis));
    EXPECT_EQ(std::get<ThermalProfileSettings>(windows[8].settings).profile.statistics[2].penWidth, 5);

    layouts[0].foreign = true;
    EXPECT_EQ(FormatWindowLayouts(layouts), "ZELK PWM-FILE\n0\n");
}

TEST(LayoutFile, OldFormsAreReadAndBrokenOnesRefused)
{
    std::vector<PWMLayoutInfo> layouts;
    EXPECT_TRUE(ParseWindowLayouts(
        "ZELK PWM-FILE\n1\nOld\n1\n#~WINDOWTYPE:\n9,0\n#~PROJECTNAME:\na\n#~PROJECTID:\n1\n#~WINDOWDATA:\n0,0,1,1,1\n",
        layouts));
    EXPECT_EQ(layouts.at(0).name, "Old");
    for (qsizetype length = 0; length < EveryKind.size() - 4; ++length)
        EXPECT_FALSE(ParseWindowLayouts(EveryKind.left(length), layouts)) << length;
    EXPECT_FALSE(ParseWindowLayouts("ZELK PWM-FILE\n1\nNew\n1\n" + Record("99", ""), layouts));
    EXPECT_EQ(layouts.size(), 1U);
}

TEST(LayoutFile, AChangedByteIsReportedAndTheFileKept)
{
    ScriptedPrompts user;
    ProjectWindowManager manager;
    ASSERT_TRUE(ParseWindowLayouts(EveryKind, manager.layouts));
    ASSERT_TRUE(manager.Save(TestPath("a.pwm")));
    EXPECT_TRUE(manager.Load(TestPath("a.pwm")));

    QFile file(TestPath("a.pwm"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(EveryKind.indexOf("Day")) && file.putChar('M'));
    file.close();
    EXPECT_FALSE(manager.Load(TestPath("a.pwm")));
    EXPECT_TRUE(manager.layouts.empty());
    EXPECT_EQ(user.shown, QStringList{"Window layout file is corrupt!"});

    for (int save = 0; save < 2; ++save)
        ASSERT_TRUE(manager.Save(TestPath("a.pwm")));
    EXPECT_TRUE(manager.Load(TestPath("a.pwm")));
    EXPECT_TRUE(ReadTestFile(TestPath("a.pwm.damaged")).contains("May"));
}
