#include "common/compression/ppm_file.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/system/program_folders.h"
#include "engine/devices/last_device_error.h"
#include "engine/hooks/remote_messages.h"
#include "engine/project/scripts/project_scripts.h"
#include "support/logged_messages.h"
#include "support/test_clock.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

namespace {

using enum ScriptEvent;

class ProjectScriptEvents : public testing::Test {
protected:
    struct Host : ProjectScripts {
        bool HasScriptEngine() override { return true; }
    };

    ProjectScriptEvents() { WriteWholeFile(file, "a\nb\r\nc"); }

    void Attach(ScriptEvent event, const QString& path)
    {
        scripts[event].enabled = true;
        scripts[event].file = path;
    }

    bool CallAndRun(ScriptEvent event)
    {
        const bool queued = host.CallScriptEvent(*project, event);
        EXPECT_EQ(TheScriptQueue().RunNext([](ScriptInfo& script) { EXPECT_EQ(script.code, "a\r\nb\r\nc\r\n"); }),
                  queued);
        return queued;
    }

    const QString file = TestPath("event.vbs");
    Host host;
    Connection<ScriptHost> connection{host};
    std::shared_ptr<CProject> project = MakeTestProject();
    ScriptSettings& scripts = project->settings.automation.scripts;
};

TEST_F(ProjectScriptEvents, ProtectedFiles)
{
    ASSERT_TRUE(CompressFileToPpm(file));
    EXPECT_EQ(LoadScriptFile(file + ".ppm", true, true), "a\r\nb\r\nc\r\n");
    EXPECT_FALSE(LoadScriptFile(file, true, true));
    WriteWholeFile(file, "PPMD_A");
    EXPECT_FALSE(LoadScriptFile(file, true));
}

TEST_F(ProjectScriptEvents, LoadingIsAllOrNothingAndHeedsTheSide)
{
    Attach(ProjectOpened, file);
    Attach(ProjectClosed, "");
    Attach(EachScan, TestPath("missing.vbs"));
    EXPECT_FALSE(host.LoadScripts(*project, true));
    EXPECT_EQ(LastDeviceError(), "Cannot load script:\n" + TestPath("missing.vbs"));
    EXPECT_FALSE(scripts[ProjectClosed].enabled);
    EXPECT_FALSE(CallAndRun(ProjectOpened));

    project->settings.origin = ProjectOrigin::RemoteView;
    ProgramFolders folders;
    folders.scripts = TestFolder();
    SetProgramFolders(folders);
    EXPECT_TRUE(host.LoadScripts(*project, true));
    EXPECT_TRUE(CallAndRun(ProjectOpened));
    EXPECT_TRUE(scripts[EachScan].script.isNull());
}

TEST_F(ProjectScriptEvents, OneThatAStartHasLeftOutRunsOnceItsDriveIsThere)
{
    TestClock clock;
    const QString late = TestPath("drive/event.vbs");
    Attach(EachScan, late);
    Attach(AutoFileCompleted, late);
    ASSERT_TRUE(host.PrepareScripts(*project, true, MissingScripts::LeaveOut));
    EXPECT_FALSE(CallAndRun(EachScan));
    ASSERT_TRUE(QDir().mkpath(TestPath("drive")) && QFile::copy(file, late));
    clock.Advance(11);
    EXPECT_TRUE(CallAndRun(EachScan));
    EXPECT_TRUE(CallAndRun(AutoFileCompleted));
}

TEST_F(ProjectScriptEvents, AViewRunsNoFileThatItsServerMayHaveSent)
{
    ProgramFolders folders;
    folders.scripts = TestPath("scripts");
    SetProgramFolders(folders);
    Attach(ProjectOpened, file);
    Attach(ProjectClosed, TestPath("scripts/../event.vbs"));
    project->settings.origin = ProjectOrigin::RemoteView;
    project->remote.serverConnection = 0;
    EXPECT_TRUE(host.LoadScripts(*project, true));
    EXPECT_FALSE(CallAndRun(ProjectOpened) || CallAndRun(ProjectClosed));
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(MessageKind::ScriptError));

    project->remote.serverConnection = LocalServiceConnection;
    EXPECT_TRUE(host.LoadScripts(*project, true));
    EXPECT_TRUE(CallAndRun(ProjectOpened)) << "the service of this computer is its user's own";
}

TEST_F(ProjectScriptEvents, ScanEventsComeWhenDue)
{
    TestClock clock(1.7e9);
    Attach(EachScan, file);
    Attach(BeforeScan, file);
    scripts.scanCallInterval = 3;
    project->settings.interval.seconds = 4;
    ASSERT_TRUE(host.PrepareScripts(*project, true));

    QString before;
    QString each;
    for (int scan = 0; scan < 4; ++scan) {
        project->run.schedule.baseTime = 1.7e9 + 4 * scan;
        for (int second = 0; second < 4; ++second, clock.Advance(1))
            before += CallAndRun(BeforeScan) ? 'x' : '.';
        project->run.scripts.beforeScanFired = false;
        each += CallAndRun(EachScan) ? 'x' : '.';
    }
    EXPECT_EQ(before, "..x...x...x...x.");
    EXPECT_EQ(each, "x..x");

    scripts.scanCallInterval = 1;
    EXPECT_TRUE(host.CallScriptEvent(*project, EachScan));
    EXPECT_FALSE(project->run.scripts.overflowReported);
    EXPECT_FALSE(host.CallScriptEvent(*project, EachScan));
    EXPECT_TRUE(project->run.scripts.overflowReported);

    project->run.schedule.baseTime = 0;
    EXPECT_TRUE(host.CallScriptEvent(*project, BeforeScan));
    project->run.scripts.beforeScanFired = false;
    EXPECT_FALSE(host.CallScriptEvent(*project, BeforeScan)) << "else they pile up while another script waits";
}

} // namespace
