#include "engine/project/model/project.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "support/test_engine.h"
#include "support/test_users.h"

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
