#include "app/service/keep_alive.h"
#include "common/connector.h"
#include "common/files/folders.h"
#include "common/painted_waits.h"
#include "common/time/waits.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/settings/program/settings.h"
#include "platform/shared_text_block.h"
#include "platform/stop_signal.h"
#include "support/peers.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "toolkit/dialogs/window_prompts.h"

#include <gtest/gtest.h>

#include <QProcess>

#include <csignal>

namespace {

/// A process that does nothing stands for the program; its next start leaves a file.
class RestartProgram : public testing::Test {
protected:
    RestartProgram()
    {
        program.start("sleep", {"100"});
        program.waitForStarted();
        watch.start(ProgramFolderOfBuild() + "/zelkkeepalive",
                    {"touch", "10", QString::number(program.processId()), name, TestPath("restarted")});
        EXPECT_TRUE(Eventually([this] { return block.Open(name) && block.Read() == "10"; }));
    }
    ~RestartProgram() override
    {
        for (QProcess* process : {&program, &watch}) {
            process->kill();
            process->waitForFinished();
        }
    }

    /// Waits for the program as its parent, so that it does not remain as a dead process.
    bool IsRestartedWithin(int milliseconds)
    {
        return program.waitForFinished(milliseconds) && Eventually([] { return QFile::exists(TestPath("restarted")); });
    }

    const QString name = QString("ZelkKeepAliveTest%1").arg(QCoreApplication::applicationPid());
    QProcess program;
    QProcess watch;
    platform::SharedTextBlock block;
};

TEST_F(RestartProgram, AtOnceAfterACrash)
{
    program.kill();
    EXPECT_TRUE(IsRestartedWithin(5000));
}

TEST_F(RestartProgram, NotAfterAnOrderlyEnd)
{
    block.Write(KeepAlive::StopMessage);
    EXPECT_TRUE(watch.waitForFinished());
    EXPECT_FALSE(QFile::exists(TestPath("restarted")));
}

TEST_F(RestartProgram, WhenItShowsNoSignOfLifeWhileItMeasures)
{
    block.Write("10 1");
    EXPECT_FALSE(IsRestartedWithin(5000));
    block.Write("10 2");
    EXPECT_FALSE(IsRestartedWithin(8000));
    EXPECT_TRUE(IsRestartedWithin(20'000));
}

TEST(SignsOfLife, ComeWhileTheProgramWaitsAndOnlyKeepsItsWindowsPainted)
{
    UseTestFolderForProgram();
    ChangeSettings([](BaseConfigInfo& settings) { settings.watchdog.softwareTimeoutSeconds = 10; });
    WindowPrompts prompts;
    const Connection<Prompts> connection(prompts);
    platform::SharedTextBlock watch;
    ASSERT_TRUE(watch.Create(NameForWorkFolder("ZELKKA9")));
    const std::shared_ptr<CProject> project = MakeProject();
    TheEngine().AppendRunningProject(*project);
    KeepAlive keepAlive;
    keepAlive.StartKeepAlive({});

    const PaintedWaits waits;
    TimeValue clock = 1e9;
    const auto measure = [&] {
        TheEngine().PublishClock(++clock);
        return watch.Read() == "10 2";
    };
    EXPECT_TRUE(WaitUntil(measure, 10));
    TheEngine().EraseRunningProject(*project);
}

} // namespace
