#include "common/system/thread_rules.h"

#include "common/log/log.h"
#include "support/test_folder.h"

#include <QScopeGuard>

#include <gtest/gtest.h>

#include <thread>

TEST(ThreadRules, TheProgramLogsEachBreachOnceAndGoesOn)
{
    SetLogFiles(TestPath(""), "");
    qunsetenv(FatalThreadRulesVariable);
    const auto strictAgain = qScopeGuard([] { qputenv(FatalThreadRulesVariable, "1"); });
    const auto checkBoth = [] {
        AssertGuiThread();
        AssertMeasurementThread();
    };
    checkBoth();
    EXPECT_FALSE(QFile::exists(LogFilePath())) << "no measurement thread runs yet";

    const MeasurementThreadMark mark;
    checkBoth();
    for (int round = 0; round < 2; ++round)
        std::jthread{checkBoth};
    const QByteArray log = ReadTestFile(LogFilePath());
    EXPECT_EQ(log.count("Not on the GUI thread: "), 1);
    EXPECT_EQ(log.count("Not on the measurement thread: "), 1);
}
