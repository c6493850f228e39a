#include "common/strings/language.h"

#include "common/time/texts.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace {

const QByteArray Head = "#~ZELK Language Replacement File (German)\r\nVersion:\r\n1\r\n";
constexpr int MenuTextIds[] = {text::MonthNames.id, text::DurationDays.id};

TEST(Language, WithoutAFileTheBuiltInTextsHold)
{
    EXPECT_TRUE(LoadLanguageReplacementFile(TestFolder(), MenuTextIds));
    EXPECT_FALSE(LanguageReplacementActive());
    EXPECT_EQ(LoadResourceText(1697), "days");
    EXPECT_FALSE(LoadLanguageText(-5));
    ASSERT_EQ(MainMenuItems().size(), 2u);
    EXPECT_EQ(MainMenuItems()[1].text, "days");
    EXPECT_EQ(MainMenuItems()[1].position, 1);
}

TEST(Language, ReplacesTextsAndMainMenuItems)
{
    WriteTestFile(TestPath("language.mlr"), Head + "#~Strings:\r\n0,0,1697@@off\r\n1,0,1697@@\r\n"
                                                   "1,4,1697@@T\xE4ge\tignored\r\n1,0,1697@@second\r\n\r\n"
                                                   "1,0,3342@@after the end\r\n"
                                                   "#~Mainmenu:\r\n7@@none\r\n1@@&Pro@@jekt\r\n1@@second");
    ASSERT_TRUE(LoadLanguageReplacementFile(TestFolder(), MenuTextIds));
    EXPECT_TRUE(LanguageReplacementActive());
    EXPECT_EQ(LoadResourceText(text::DurationDays), "Täge");
    EXPECT_EQ(LoadResourceText(1697), "Täge");
    EXPECT_EQ(LoadResourceTextBuffer(1697), "days");
    EXPECT_EQ(LoadResourceText(text::MonthNames), text::MonthNames.wording);
    EXPECT_EQ(StringItems().size(), 2u);
    EXPECT_EQ(MainMenuItems()[0].replacement, "");
    EXPECT_EQ(MainMenuItems()[1].replacement, "&Pro@@jekt");
}

TEST(Language, ReadsUtf8)
{
    for (const QByteArray& mark : {QByteArray(), QByteArray("\xEF\xBB\xBF")}) {
        ASSERT_TRUE(
            LoadLanguageReplacements(mark + Head + "#~Mainmenu:\n1@@Έργο\n#~Strings:\n1,0,1697@@Täge\n", MenuTextIds));
        EXPECT_EQ(MainMenuItems()[1].replacement, "Έργο");
        EXPECT_EQ(LoadResourceText(1697), "Täge");
    }
}

TEST(Language, OrdersSubMenuEntriesDeepestFirst)
{
    ASSERT_TRUE(LoadLanguageReplacements(Head + "#~Mainmenu:\n#~Submenus:\n1@@33326@@command\n* comment\n"
                                                "1@@Extras~A/B/C@@shallow\n1@@Extras/Save@@deep\n1@@Extras/List@@\n"
                                                "2\tExtras/Lists/\tequal\nend\n1@@5@@late\n",
                                         MenuTextIds));
    QStringList entries;
    for (const SubMenuItemInfo& item : SubMenuItems())
        entries << QString("%1 %2 %3 %4").arg(item.mainIndex).arg(item.commandId).arg(item.depth).arg(item.replacement);
    EXPECT_EQ(entries, (QStringList{"1 0 2 deep", "2 0 2 equal", "1 0 1 shallow", "1 33326 0 command"}));
}

TEST(Language, AMalformedFileReplacesNoText)
{
    const QByteArray strings = "#~Strings:\n1,0,1697@@Tage\n";
    for (const QByteArray& content :
         {QByteArray("#~ZELK"), QByteArray("x" + Head + "#~Mainmenu:\n" + strings), QByteArray(Head + strings),
          QByteArray(Head + strings + "#~Mainmenu:\n"), QByteArray(Head + "#~Mainmenu:\n1@@x\n#~Strings:")}) {
        EXPECT_FALSE(LoadLanguageReplacements(content, MenuTextIds)) << content.toStdString();
        EXPECT_EQ(LoadResourceText(text::DurationDays), "days");
        EXPECT_EQ(MainMenuItems()[1].replacement, "");
    }
}

} // namespace
