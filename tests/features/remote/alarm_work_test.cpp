#include "features/remote/server/alarm_work.h"

#include "engine/project/change/project_copy.h"
#include "engine/project/change/take_over.h"
#include "engine/project/file/project_file.h"
#include "features/project_editor/config_session.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "support/alarm_rig.h"

#include <gtest/gtest.h>

namespace {

/// A client that has loaded the rig's project.
struct LoadedClient {
    explicit LoadedClient(const AlarmRig& rig) : guid(rig.project->settings.guid)
    {
        SaveProjectFile(*rig.project);
        Ask(ZSERV_CMD_GET_PROJECT_FILE, {});
    }

    template <class Code>
    void Ask(Code code, const QByteArray& payload)
    {
        ZServRequest request{server, client, {.guid = guid, .replyCapacity = 1 << 20}, payload};
        TheRequestTable().Find(static_cast<std::uint32_t>(code))->handle(request);
    }

    void SetLimit(int channel, const QByteArray& limit)
    {
        constexpr int NoPause = 0x20000;
        Ask(ZSERV_MSG_SET_ALARM_SETTING,
            QByteArray::number(channel) + ',' + QByteArray::number(NoPause) + ",-1,-1\n" + limit + "\nAnn\n7\n");
        server.alarmWork.RunNext();
    }

    const QUuid guid;
    ZServModule server;
    const std::shared_ptr<ZServConnectionInfo> client = std::make_shared<ZServConnectionInfo>(1, true);
};

} // namespace

TEST(RemoteAlarmWork, AClientAndAnOpenConfigurationKeepEachOthersChangesAtTheirChannels)
{
    AlarmRig rig;
    rig.Arm(2, 0, ALARM_TYPE_H, "10");
    LoadedClient client(rig);
    const std::shared_ptr<ConfigSession> window = OpenConfigSession(*rig.project);
    const std::shared_ptr<CProject> edited = window->editProject;
    CreateCopy(*rig.project); // as when a part of its data is copied meanwhile
    edited->channels.Insert(0, {}).settings.uniqueId = 4;
    AlarmLevelSettings& shown = edited->channels.Find(3)->settings.levels[0];
    shown.hysteresis = 3; // not saved yet
    edited->channels.Find(2)->settings.levels[0].valueText = "5";

    client.SetLimit(2, "M3");
    const auto limit = [&rig](int number) { return rig.project->channels.Find(number)->settings.levels[0].valueText; };
    EXPECT_EQ(limit(2), "M3");
    EXPECT_EQ(shown.valueText, "M4");
    EXPECT_EQ(shown.hysteresis, 3);

    ApplyConfiguration(*rig.project, *edited, TakeMath::No, ChangeLogMode::None);
    client.SetLimit(2, "12.5"); // before it has loaded the project again
    EXPECT_EQ(limit(2), "5");
    EXPECT_EQ(limit(3), "12.5");
}
