#include "platform/mounted_drives.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/file_dialog.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QTest>

#include <gtest/gtest.h>

TEST(FileDialog, ClosesAtOnceBesideASilentDrive)
{
    QDir().mkpath(TestPath("far"));
    // The thread that asks the drive may outlive the test.
    const auto hangs = std::make_shared<std::atomic<bool>>(true);
    platform::StandInForDrive(TestPath("far"), [hangs] { hangs->wait(true); });
    QElapsedTimer sinceClosing;
    DialogDriver user;
    user.OnDialog([&](QWidget& dialog) {
        QTest::qWait(500);
        sinceClosing.start();
        dialog.close();
    });
    EXPECT_TRUE(RunFileDialog({.startFolder = TestFolder(), .pattern = "*.pro"}).isEmpty());
    EXPECT_LT(sinceClosing.elapsed(), 3000);
    *hangs = false;
    hangs->notify_all();
}
