#include "common/connector.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/dataops/combining/home_project.h"
#include "engine/project/file/relocation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "features/batch/session/batch_manager.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "support/test_engine.h"
#include "support/test_project.h"
#include "support/test_users.h"

#include <QDir>

#include <gtest/gtest.h>

TEST(RemoteProjects, OnlyWhoMayStopAProjectHereStopsOrPausesIt)
{
    TestEngine engine;
    const auto project = engine.MakeProject(engine.devices.AddSimulated());
    project->settings.owners.creatorName = "Bob";
    WriteTestUsers({MakeTestUser("Ann", "", "x", {Right::RemoteStartStop}),
                    MakeTestUser("Bob", "", "x", {Right::RemoteStartStop}), MakeTestUser("Eve", "", "x")});
    ZServModule server;
    const auto client = std::make_shared<ZServConnectionInfo>(1, true);
    const auto may = [&](const QByteArray& user) {
        int allowed = 0;
        for (const auto code : {ZSERV_MSG_STOP_PROJECT, ZSERV_MSG_PAUSE_PROJECT}) {
            ZServRequest request{server, client, {.guid = project->settings.guid, .p5 = 1}, user + "\n\n"};
            try {
                TheRequestTable().Find(static_cast<std::uint32_t>(code))->handle(request);
                ++allowed;
            } catch (const BadPayload&) {
            }
        }
        EXPECT_NE(allowed, 1) << user.constData();
        return allowed > 0;
    };
    EXPECT_TRUE(may("Bob") && may("Administrator"));
    EXPECT_FALSE(may("Ann") || may("Eve"));
    EXPECT_TRUE(may("") && may("Guest")) << "the client checks its own users";

    ChangeUsers([](UserAdministration& users) {
        users.settings.loginOptions.Set(LoginOption::LOGIN_CHECK_SAME_ADMINISTRATION);
    });
    EXPECT_FALSE(may("") || may("Guest"));
    client->serviceCompanion = true;
    EXPECT_TRUE(may(""));
}

TEST(RemoteProjects, TheServiceKeepsTheAuditTrailAsSoonAsItsWindowSwitchesTheUserAdministrationOn)
{
    WriteTestUsers({MakeTestUser("Ann", "", "x")});
    TheAuditTrail().SetActive(false);
    ZServModule server;
    ZServRequest request{server, std::make_shared<ZServConnectionInfo>(1, true), {}, {}};
    TheRequestTable().Find(static_cast<std::uint32_t>(ZSERV_MSG_RELOAD_USERS))->handle(request);
    EXPECT_TRUE(TheAuditTrail().IsActive());
}

TEST(RemoteProjects, AProjectIsBroughtHomeThroughAViewWithWhatItRecordedElsewhere)
{
    struct Server : RemoteClient {
        bool ZClientSendMessage(int, ZServMessage message, const RemotePayload& payload) override
        {
            ZServRequest request{module, client, {.guid = payload.projectGuid}, payload.text};
            try {
                TheRequestTable().Find(static_cast<std::uint32_t>(message))->handle(request);
            } catch (const BadPayload&) {
                return false;
            }
            return true;
        }
        ZServModule module;
        std::shared_ptr<ZServConnectionInfo> client = std::make_shared<ZServConnectionInfo>(1, true);
        Connection<RemoteClient> connection{*this};
    } server;
    TestEngine engine;
    for (const char* folder : {"home", "alt"})
        QDir().mkpath(TestPath(folder));
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.folders.useAlternativeSaving = true;
        settings.folders.alternativeSaving = TestPath("alt");
    });
    const auto project = engine.MakeProject(engine.devices.AddSimulated(), "home/Plant");
    const QString home = project->files.path;
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    engine.Run(5);
    ASSERT_TRUE(RelocateToAlternativeFolder(*project));
    ASSERT_TRUE(QDir().rename(TestPath("home"), TestPath("away")));
    engine.Run(5);
    const auto view = MakeTestProject(1, "View");
    view->settings.origin = ProjectOrigin::RemoteView;
    view->settings.serverGuid = project->settings.guid;
    view->settings.home = project->settings.home;
    engine.Stop(*project);
    ASSERT_TRUE(QDir().rename(TestPath("away"), TestPath("home")));
    const qint64 before = QFileInfo(TestPath("home/Plant.dat")).size();

    EXPECT_TRUE(CombineWithHomeProject(*view, home, false));
    EXPECT_EQ(project->files.path.Get(), home);
    EXPECT_GT(QFileInfo(TestPath("home/Plant.dat")).size(), before);
    EXPECT_TRUE(QDir(TestPath("alt")).isEmpty());
}

TEST(RemoteBatchSession, NoOtherIsStartedWhileOneWithBatchesMayStillBeRestored)
{
    ZServModule server;
    ZServRequest request{server, std::make_shared<ZServConnectionInfo>(1, true), {}, "/plant/plant.bms"};
    const RequestHandler* start = TheRequestTable().Find(static_cast<std::uint32_t>(ZSERV_MSG_START_BATCH_SESSION));
    TheBatchManager().SetStartPending(true);
    EXPECT_THROW(start->handle(request), BadPayload);
    TheBatchManager().SetStartPending(false);
    EXPECT_NO_THROW(start->handle(request));
}
