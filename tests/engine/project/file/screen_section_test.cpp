#include "engine/project/file/sections/sections.h"
#include "engine/project/model/screen_items.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

const QByteArray Section = "\001#~SWITEMS:\n7,2,0,0,0\n"
                           "2,0,255,65280,9,10,20,30,40,12,0,0,1,1,3,2,0,255,1,0,0,0,0,0,0\n"
                           "5\n-20,90,3,5,1.000000,1,40.000000,7,0,0,0,0\nArial\n1.500000,128,0\nHot\n"
                           "1,1,0,0,0,0,0,40,40,2048,-2147483648,11,0,1,2,1,0,255,0,0,0,0,0,0,0\n"
                           "1,2,0\n-100.000000,65280\n\n2\n3\n"
                           "1,8,0,0,0,0,0,100,30,0,2,0,0,1,0,0,1,253,0,0,0,0,0,0,0\n"
                           "2,1,0,0\nGo\n6,0,2,1,0,0,0\nX*2\nAO1\nAO2\n13,0.5,2,0,0,0,0\n2\n3\n"
                           "-15,0,0,5,0,0\n\n1,0,0,0,0\ngo.png\n\n\n\n\n\n00FF\n"
                           "3,10,0,0,0,0,0,0,0,0,0,7,0,1,0,0,2,255,0,0,0,0,0,0,0\n"
                           "2,0\n-1.000000,0\na.png\n0.500000,0\nb.png\n\n42\n"
                           "1,11,0,0,0,0,0,0,0,3,1,0,0,1,0,0,0,255,0,0,0,0,0,0,0\nfan.avi\n2.500000,0\n"
                           "1,13,0,0,0,0,0,0,0,0,0,0,0,1,1,0,0,255,0,0,0,0,0,0,0\n"
                           "1,-5,10,5,1,2.5,0,0,0,0,0,0,0\n1,4,1,0,0,0\n4\n"
                           "1,14,0,0,0,0,0,0,0,0,0,0,0,1,0,0,0,255,0,0,0,0,0,0,0\n"
                           "0,1,75,1,2,5,1,3,1,1,4\n1024,2,0,0,0,0,0,0,0,0\n1-3\n\\Hall\n\n\n\n"
                           "0,0,0,0\nPlant\n\n1,0,0,0\nDetails\n\n";

} // namespace

TEST(ScreenSection, IsReadAndWrittenLineByLine)
{
    const ScreenDesign design = ReadScreenItems(Section, 9);
    ASSERT_EQ(design.items.size(), 7u);
    EXPECT_EQ(design.items[0], (SWItemInfo{.mode = 3,
                                           .option = 2,
                                           .text = "5",
                                           .color = 255,
                                           .frameColor = 7,
                                           .fillColor = 65280,
                                           .reserved = 9,
                                           .left = 10,
                                           .top = 20,
                                           .width = 30,
                                           .height = 40,
                                           .channel = 2,
                                           .flags = {SWFlag::TextUnit, SWFlag::TextFrame},
                                           .fontFace = "Arial",
                                           .fontHeight = -20,
                                           .fontAngle = 90,
                                           .fontStyle = {SWFontStyle::Bold, SWFontStyle::Italic},
                                           .values = {1, 40},
                                           .page = 1,
                                           .colors = {128},
                                           .thresholds = {1.5f},
                                           .strings = {"Hot"},
                                           .locked = true}));
    EXPECT_EQ(design.items[2].actions[0], (SWActionInfo{6, {"AO1", "AO2"}, 0, "X*2"}));
    EXPECT_THAT(design.items[3].embeddedData, ElementsAre("", "B"));
    EXPECT_THAT(design.pages, ElementsAre(SWPageInfo{"Plant"}, SWPageInfo{"Details", true}));
    EXPECT_THAT(UsedRegisters(design), ElementsAre(4, 5));

    SectionWriter out;
    WriteScreenItems(out, design);
    EXPECT_EQ(out.TakeBytes().toStdString(), Section.toStdString());
}

TEST(ScreenSection, OldFilesAreConverted)
{
    const ScreenDesign design = ReadScreenItems("key\n3,0\n2,0\n\n-15\n\n1,1,0,0,0,0,0,0,0,0,0,7\n0\n"
                                                "0,14\n0,0,75,0,1,1,1,0,1,0,99\n4\n",
                                                6.5f);
    ASSERT_EQ(design.items.size(), 3u);
    EXPECT_EQ(design.items[0].TextSource(), SWTextSource::Channel);
    EXPECT_EQ(design.items[1].alarmLevel, 11);
    EXPECT_EQ(design.items[2].trend.screenChannels[0], "4");
    EXPECT_EQ(design.items[2].trend.yAxes, 10);
}

TEST(ScreenSection, DamageLeavesOnlyItemsThatCanBeShown)
{
    for (qsizetype place = 0; place < Section.size(); ++place) {
        for (const QByteArray& damaged : {Section.left(place), QByteArray(Section).replace(place, 1, "2000000000")}) {
            const ScreenDesign design = ReadScreenItems(damaged, 9);
            for (const SWItemInfo& item : design.items) {
                ASSERT_LT(item.page, std::max<int>(design.pages.size(), 1)) << place;
                ASSERT_LE(std::abs(item.left), MaxScreenCoordinate) << place;
            }
        }
    }
}

TEST(ScreenItems, StayOnTheirChannels)
{
    ScreenDesign design = ReadScreenItems(Section, 9);
    design.items[0].text = "$M(3)$T(2) $uc1(3) $S3F2MAX $$M(3) $PI(3)";
    design.items[0].strings = {"$A(3,1)"};
    ShiftScreenItemChannels(design, [](int number) { return number < 3 ? number : number + 2; });
    EXPECT_EQ(design.items[0].text, "$M(5)$T(2) $uc1(5) $S5F2MAX $$M(3) $PI(3)");
    EXPECT_THAT(design.items[0].strings, ElementsAre("$A(5,1)"));
    EXPECT_THAT(design.items[1].channels, ElementsAre(2, 5));
    EXPECT_THAT(design.items[2].actions[1].names, ElementsAre("2", "5"));
    EXPECT_EQ(design.items[3].channel, 5);
    EXPECT_EQ(design.items[6].trend.screenChannels[0], "1,2,5");

    // Only the video shows channel 1.
    ShiftScreenItemChannels(design, [](int number) { return std::max(number - 1, 0); });
    ASSERT_EQ(design.items.size(), 6u);
    EXPECT_EQ(design.items[3].channel, 4);
    EXPECT_EQ(design.items[4].type, SWItemType::Slider);
    RemoveItemsWithoutChannel(design, 3);
    EXPECT_EQ(design.items.size(), 5u);
}
