#include "app/crash/crash_capture.h"
#include "app/kiosk/kiosk_lock.h"
#include "common/log/step_trace.h"
#include "platform/process.h"
#include "support/test_folder.h"

#include <QDir>
#include <QLineEdit>
#include <QTest>
#include <QtEndian>

#include <gmock/gmock.h>

#include <csignal>
#include <semaphore>
#include <thread>

using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

[[gnu::noinline]] void FailBadly(int signal)
{
    std::raise(signal);
}

[[gnu::noinline]] int Descend(int depth)
{
    volatile char room[512] = {};
    return depth < 0 ? 0 : Descend(depth + 1) + room[0];
}

std::string ReportOf(const std::function<void()>& failure)
{
    const QString path = TestPath("crash.txt");
    const auto crash = [&] {
        InstallCrashCapture(path, CrashNotice::None);
        TraceStep("LastStep");
        std::binary_semaphore isCreated(0);
        std::thread worker([&] {
            platform::SetThreadName("Worker");
            isCreated.acquire();
            // The other thread shall be seen waiting for this one.
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            failure();
        });
        isCreated.release();
        worker.join();
    };
    EXPECT_EXIT(crash(), testing::ExitedWithCode(1), "");
    return ReadTestFile(path).toStdString();
}

} // namespace

TEST(CrashReport, NamesTheFailureEveryThreadAndTheLastSteps)
{
    const std::string report = ReportOf([] { FailBadly(SIGSEGV); });
    EXPECT_THAT(report, HasSubstr("(ACCESS_VIOLATION) caught at address"));
    EXPECT_THAT(report, HasSubstr("FailBadly(int) + "));
    EXPECT_THAT(report, ContainsRegex("FailBadly.*Call stack.*thread::join.*Computer configuration.*ZELK Version 9.*"
                                      "Worker:[0-9]+.*Buffered traces.*LastStep.*Crash captured"));
    EXPECT_THAT(report, Not(HasSubstr("OnFatalSignal")));
}

TEST(CrashReport, CoversUncaughtExceptionsAndStackOverflowAndKeepsOlderReports)
{
    ReportOf([] { throw std::runtime_error("unexpected"); });
    EXPECT_THAT(ReportOf([] { Descend(0); }), ContainsRegex("ABORT.*ACCESS_VIOLATION.*Descend"));
}

TEST(CrashReport, LeavesTheStacksToADebuggerInTheNewestTenDumps)
{
    for (int old = 0; old < 12; ++old)
        WriteTestFile(TestPath(QString("ZELKDUMP90_%1.dmp").arg(old)), "old");
    ReportOf([] {
        volatile char words[] = "last words";
        FailBadly(words[0] == 'l' ? SIGSEGV : SIGABRT);
    });
    const QFileInfoList dumps = QDir(TestPath("")).entryInfoList({"ZELKDUMP90_*_*.dmp"});
    ASSERT_EQ(dumps.size(), 1);
    EXPECT_EQ(QDir(TestPath("")).entryList({"ZELKDUMP*"}).size(), 11);

    const QByteArray dump = ReadTestFile(dumps.front().filePath());
    const auto at = [&](qsizetype offset) { return qFromLittleEndian<quint32>(dump.constData() + offset); };
    std::map<quint32, quint32> streams;
    for (quint32 entry = at(12); entry < at(12) + 12 * at(8); entry += 12)
        streams[at(entry)] = at(entry + 8);
    EXPECT_EQ(dump.left(4), "MDMP");
    EXPECT_GE(at(streams[3]), 2) << "threads";
    const quint32 failed = streams[3] + 4;
    EXPECT_TRUE(dump.mid(at(failed + 36), at(failed + 32)).contains("last words"));
}

TEST(KioskLock, CoversTheScreenAndSwallowsOnlyTheKeysThatLeave)
{
    struct Window : QLineEdit {
        int keys = 0;
        void keyPressEvent(QKeyEvent* event) override { keys += event->key() == Qt::Key_Escape; }
    } window;
    window.showMaximized();
    KioskLock lock(window);
    lock.SetKioskLock(true);
    EXPECT_TRUE(window.isFullScreen());
    QTest::keyClick(&window, Qt::Key_Escape, Qt::AltModifier);
    QTest::keyClick(&window, Qt::Key_Escape);
    EXPECT_EQ(window.keys, 1);

    lock.SetKioskLock(false);
    EXPECT_EQ(window.windowState(), Qt::WindowMaximized);
    QTest::keyClick(&window, Qt::Key_Escape, Qt::AltModifier);
    EXPECT_EQ(window.keys, 2);
}
