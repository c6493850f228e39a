#include "common/files/crc_trailer.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/project.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/remote_records.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

TEST(RemoteReservations, AClientWhoseTimeHasExpiredLeavesThoseOfOthersAlone)
{
    TestEngine engine;
    const auto project = engine.MakeProject(engine.devices.AddSimulated());
    WriteTestFile(GetChannelEventFileName(*project), "old");
    ZServModule server;
    const auto early = std::make_shared<ZServConnectionInfo>(1, true);
    const auto late = std::make_shared<ZServConnectionInfo>(2, true);
    const auto send = [&](const auto& client, auto code, int value, const QByteArray& payload = {}) {
        ZServRequest request{
            server, client, {.guid = project->settings.guid, .p5 = value, .replyCapacity = 100}, payload};
        request.header.p6 = static_cast<int>(SharedFile::ChannelEvents);
        try {
            TheRequestTable().Find(static_cast<std::uint32_t>(code))->handle(request);
        } catch (const BadPayload&) {
            return QByteArray("refused");
        }
        return request.reply;
    };
    const QByteArray events = [&] {
        AddChannelEvent(project->channels[0], {.time = 1e9, .text = "late", .userName = "Ann"});
        SaveChannelEvents(*project, {.path = TestPath("events.pce"), .padding = 2});
        return ReadTestFile(TestPath("events.pce"));
    }();
    const auto lock = [&](const auto& client, ServerLock mode) {
        return send(client, ZSERV_CMD_LOCK_PROJECT_EDIT, static_cast<int>(mode)).front();
    };

    EXPECT_EQ(lock(early, ServerLock::Take), '1');
    EXPECT_EQ(lock(late, ServerLock::Take), '0');
    send(early, ZSERV_CMD_LOCK_FILE, 1);
    engine.clock.Advance(1801);
    EXPECT_EQ(lock(late, ServerLock::Take), '1');
    send(late, ZSERV_CMD_LOCK_FILE, 1);

    EXPECT_EQ(lock(early, ServerLock::Release), '0');
    EXPECT_EQ(send(early, ZSERV_MSG_PUT_FILE, 0, events), "refused");
    send(early, ZSERV_MSG_RELEASE_FILE, 0);
    EXPECT_EQ(ReadTestFile(GetChannelEventFileName(*project)), "old");
    EXPECT_NE(project->edit.configOpenTime, 0);
    EXPECT_NE(project->events.eventEditStart, 0);

    EXPECT_EQ(lock(late, ServerLock::Release), '1');
    const QByteArray script = "CHANNEL_EVENTS:\nCreateObject(\"WScript.Shell\")\n#EVENTEND:\n\n";
    for (const QByteArray& other : {QByteArray("late"), events.chopped(1), script + MakeCrcTrailer(script)})
        EXPECT_EQ(send(late, ZSERV_MSG_PUT_FILE, 0, other), "refused");
    EXPECT_EQ(ReadTestFile(GetChannelEventFileName(*project)), "old");
    EXPECT_EQ(send(late, ZSERV_MSG_PUT_FILE, 0, events), "");
    EXPECT_EQ(ReadTestFile(GetChannelEventFileName(*project)), events);
    EXPECT_EQ(project->events.eventEditStart, 0);
}
