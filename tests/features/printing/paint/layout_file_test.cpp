#include "features/printing/paint/layout_file.h"

#include "support/scripted_prompts.h"
#include "support/ui/printouts.h"
#include "toolkit/paint/di_bitmap.h"

#include <QFile>

#include <gmock/gmock.h>

namespace {

std::optional<Layout> LoadText(const QByteArray& text)
{
    WriteTestFile(TestPath("a.ply"), text);
    return LoadLayout(TestPath("a.ply"));
}

const QByteArray Head = "#ZELK LAYOUT\r\n#VERSION:\r\n4\r\n#PAGESTART\r\n";

TEST(LayoutFile, WritesTheStoredFormAndReadsItBack)
{
    Layout layout{.items = {FrameItem(1, 30, 60.5, FrameType::Text)}, .pages = {{"One"}}};
    layout.items[0].channels = {2, 5};
    layout.items[0].windowLayoutName = "Ovens\t1";
    layout.items[0].flags = {LayoutItemFlag::Rounded, LayoutItemFlag::Fill};
    ASSERT_TRUE(SaveLayout(TestPath("a.ply"), layout));
    EXPECT_EQ(ReadTestFile(TestPath("a.ply")).chopped(14),
              Head +
                  "#PAGESIZE:\r\n210,297\r\n#GRID:\r\n3,3\r\n#MARGINS:\r\n0,0,0,0\r\n#ORIENTATION:\r\n0\r\n"
                  "#PAGES:\r\n1,1\r\n0,0\nOne\n\n\n\n\001FRAMEMODE:\r\n0\r\n\001PAGENUMBERS:\r\n1\r\n#PAGEEND\r\n"
                  "#ITEMDATASTART\r\n#STARTBLOCK\r\n#TYPE:\r\n0\r\n#FRAME:\r\n20.00000,30.00000,190.00000,90.50000\r\n"
                  "#COLOR:\r\n0,16777215\r\n#PAGE:\r\n1\r\n#FLAGS:\r\nA\r\n"
                  "\001DATA:\r\n0,0,0,0,0.000000,0.000000,0.000000,0.000000\r\n"
                  "#FONT:\r\n-13,0,0,0,400,0,0,0,0,3,2,1,34,Tahoma\r\n#FONTSIZE:\r\n0\r\n"
                  "#FRAMEDATA:\r\n3,1,1,1,1,0,0,0,1,1000,1,0,3,0,0,0,0,0,0,0,\r\n2,5\r\nOvens\t1\r\n\r\n\r\n"
                  "#ENDBLOCK\r\n#ITEMDATAEND\r\n");
    const Layout loaded = LoadLayout(TestPath("a.ply")).value();
    EXPECT_NE(loaded.items.at(0).frameId, LoadLayout(TestPath("a.ply"))->items.at(0).frameId);
    layout.fileName = loaded.fileName;
    layout.items[0].frameId = loaded.items[0].frameId;
    EXPECT_EQ(loaded, layout);
    EXPECT_FALSE(SaveLayout(TestPath("no folder/a.ply"), layout));
}

TEST(LayoutFile, ReadsOlderFiles)
{
    const Layout layout = LoadText(Head + "#PAGES:\r\n3\r\n#PAGEEND\r\n#ITEMDATASTART\r\n#STARTBLOCK\r\n#TYPE:\r\n4\r\n"
                                          "#COLOR:\r\n7\r\n#FontPointSize:\r\n90\r\n#LEGEND:\r\n15,5000\r\n")
                              .value();
    EXPECT_EQ(layout.PageCount(), 3);
    const LayoutItem& legend = layout.items.at(0);
    EXPECT_EQ(std::tuple(legend.fillColor, legend.fontSize, legend.legendRows), std::tuple(0, 90, 1000));
}

TEST(LayoutFile, RefusesOrSurvivesDamage)
{
    ASSERT_TRUE(SaveLayout(TestPath("good.ply"), BookLayout()));
    const QByteArray good = ReadTestFile(TestPath("good.ply"));
    const QString corrupt = "Printer layout file is corrupt!";
    const std::pair<QByteArray, QString> refused[] = {{QByteArray(good).replace("Cover", "Hover"), corrupt},
                                                      {"#VERSION:\r\n4\r\n", "Unknown format!"},
                                                      {Head + "#PAGESIZE:\r\n0,0\r\n", corrupt},
                                                      {Head + "#PAGES:\r\n2000000000\r\n", corrupt}};
    for (const auto& [text, message] : refused) {
        ScriptedPrompts user;
        EXPECT_FALSE(LoadText(text));
        EXPECT_THAT(user.shown, testing::ElementsAre(message));
    }
    for (qsizetype length = Head.size(); length < good.size() - 14; length += 37)
        EXPECT_TRUE(LoadText(good.left(length))) << length;
    EXPECT_FALSE(LoadText(Head + "#ITEMDATASTART\n#STARTBLOCK\n#TYPE:\n3\n#EMBEDDED:\n89504E47XY0\n")->items[0].image);
}

TEST(LayoutFile, EmbedsPicturesAndNothingElse)
{
    QImage picture(4, 2, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(TestPath("logo.png")));
    WriteTestFile(TestPath("secret.txt"), "password");
    Layout layout;
    for (const QString& file : {TestPath("logo.png"), TestPath("secret.txt"), QString("/dev/zero")})
        layout.items.push_back({.type = LayoutItemType::Bitmap, .fileName = file});
    ASSERT_TRUE(SaveLayout(TestPath("a.ply"), layout));
    EXPECT_EQ(ReadTestFile(TestPath("a.ply")).count("#EMBEDDED:"), 1);

    QFile::remove(TestPath("logo.png"));
    ASSERT_TRUE(SaveLayout(TestPath("b.ply"), LoadLayout(TestPath("a.ply")).value()));
    EXPECT_EQ(LoadLayout(TestPath("b.ply"))->items.at(0).image->Image().pixelColor(0, 0), QColor(Qt::red));
}

} // namespace
