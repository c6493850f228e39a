#include "platform/mounted_drives.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/file_dialog.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QTest>

#include <gtest/gtest.h>

TEST(FileDialog, ClosesAndOpensAgainAtOnceBesideASilentDrive)
{
    QDir().mkpath(TestPath("far"));
    // The thread that asks the drive may outlive the test.
    const auto hangs = std::make_shared<std::atomic<bool>>(true);
    platform::StandInForDrive(TestPath("far"), [hangs] { hangs->wait(true); });
    DialogDriver user;
    const auto look = [](QWidget& dialog) {
        QTest::qWait(500);
        dialog.close();
    };
    user.OnDialog(look).OnDialog(look);
    QElapsedTimer sinceStart;
    sinceStart.start();
    for (int times = 0; times < 2; ++times)
        EXPECT_TRUE(RunFileDialog({.startFolder = TestFolder(), .pattern = "*.pro"}).isEmpty());
    EXPECT_LT(sinceStart.elapsed(), 5000);
    *hangs = false;
    hangs->notify_all();
}

TEST(FileDialog, AsksNoDriveThatItDoesNotShow)
{
    for (const char* folder : {"here", "elsewhere/far"})
        QDir().mkpath(TestPath(folder));
    const auto questions = std::make_shared<std::atomic<int>>(0);
    platform::StandInForDrive(TestPath("elsewhere/far"), [questions] { ++*questions; });
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) { dialog.close(); });
    RunFileDialog({.startFolder = TestPath("here"), .pattern = "*.pro"});
    EXPECT_EQ(*questions, 0);
}
