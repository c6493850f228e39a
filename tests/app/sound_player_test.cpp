#include "app/core/sound_player.h"
#include "common/log/log.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QFile>
#include <QTest>

#include <gtest/gtest.h>

TEST(SoundPlayer, TriesTheNextPlayerAndBeepsWhenNoneWorks)
{
    constexpr int Patience = 30000;
    ScriptedPrompts user;
    SetLogFiles(TestFolder(), "zelk");
    const QString sound = TestPath("horn.wav");
    WriteTestFile(sound, "RIFF");

    SoundPlayer broken({"no-such-player", "false"});
    for (const int beeps : {1, 2}) {
        broken.Play(sound, false);
        ASSERT_TRUE(QTest::qWaitFor([&] { return user.beeps == beeps; }, Patience));
    }
    EXPECT_EQ(ReadTestFile(LogFilePath()).count("horn.wav"), 1);

    SoundPlayer working({"no-such-player", "false", "rm"});
    working.Play(sound, false);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(sound); }, Patience));
    EXPECT_EQ(user.beeps, 2);
}
