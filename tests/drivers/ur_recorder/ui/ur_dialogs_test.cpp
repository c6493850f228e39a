#include "drivers/ur_recorder/ui/ur_dialogs.h"

#include "common/system/manual.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/audit/audit_trail.h"
#include "support/audit_lines.h"
#include "support/ui/dialog_driver.h"

#include "../ur_rig.h"

using testing::ElementsAre;

namespace {

class URDialogs : public URRig {
protected:
    URDialogs()
    {
        RegisterAllDriverDialogs();
        TheAuditTrail().SetActive(true);
        for (const char* channel : {"SN01?", "SN02?", "SN03?", "SN04?", "SN05?", "SN06?", "SN07?", "SN0A?"})
            recorder.answers[channel] = "EA\r\nSN..,V\r\nEN\r\n";
        Connect();
    }

    DialogDriver windows;
};

TEST_F(URDialogs, TakeOverWhatTheRecorderHas)
{
    windows
        .OnDialog([](QWidget& dialog) {
            EXPECT_EQ(LoadResourceText(CurrentHelpTopic()), "DX_MV_CX_DXA");
            Type(dialog, DialogUR10000Device::IdLogin, "");
            Type(dialog, DialogUR10000Device::IdPassword, "");
            Click(dialog, DialogUR10000Device::IdDetect);
            EXPECT_EQ(TextOf(dialog, DialogUR10000Device::IdChannels), "7");
            Click(dialog, DialogUR10000Device::IdDetect);
            Click(dialog, IdOk);
        })
        .OnMessage("different configuration")
        .OnMessage("are equal");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(device().channels, 14);
    EXPECT_EQ(Settings().userName + Settings().password, "admin0");

    windows
        .OnDialog([](QWidget& dialog) {
            Type(dialog, DialogUR10000Device::IdChannels, "3");
            Type(dialog, DialogUR10000Device::IdLogin, "joe");
            Click(dialog, DialogUR10000Device::IdTest);
            Click(dialog, IdCancel);
        })
        .OnMessage("Test connection failed");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(Settings().ChannelCount(), 14);
    EXPECT_EQ(Settings().userName, "admin");
}

TEST_F(URDialogs, SendCommands)
{
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogUR10KCommands::IdComputationRestart);
            Click(dialog, DialogUR10KCommands::IdRecordingStart);
            Click(dialog, IdOk);
        })
        .OnMessage("Command sent")
        .OnMessage("E1 200");
    Edit([](DXRecorder& each) { each.answers["PS0"] = "E1 200 No memory\r\n"; });
    ShowDeviceCommands(index);
    EXPECT_THAT(recorder.TakeCommands({"TL", "PS"}), ElementsAre("TL2", "PS0"));
    EXPECT_THAT(AuditLines(AuditAction::CommandSent), ElementsAre("UR20000 - 1: Computation restart"));
}

} // namespace
