#include "drivers/xl100/ui/xl_dialogs.h"

#include "common/system/manual.h"
#include "common/time/clock.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/device_io.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/x_tree_select.h"

#include "../xl_rig.h"

#include <QTreeWidget>

using testing::ElementsAre;

namespace {

class XLDialogs : public XLRig {
protected:
    XLDialogs()
    {
        RegisterAllDriverDialogs();
        Connect();
    }

    DialogDriver windows;
};

TEST_F(XLDialogs, TakeOverTheChannelsOfAnXL100)
{
    windows
        .OnDialog([this](QWidget& dialog) {
            EXPECT_EQ(LoadResourceText(CurrentHelpTopic()), "DX_MV_CX_DXA");
            Click(dialog, DialogXLDevice::IdDetect);
            EXPECT_EQ(TextOf(dialog, DialogXLDevice::IdChannels), "8");
            Edit([](DXRecorder& each) { each.answers["ID?"] = "EA\r\n|OTHER\r\nEN\r\n"; });
            Click(dialog, DialogXLDevice::IdDetect);
            Type(dialog, DialogXLDevice::IdPassword, "");
            Click(dialog, IdOk);
        })
        .OnMessage("different configuration")
        .OnMessage("is not a XL100");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(device().channels, 8);
    EXPECT_EQ(Settings().userName + Settings().password, "admin0");
}

TEST_F(XLDialogs, CancelTakesBackTheLoginButNotWhatAMeasurementHasLearned)
{
    windows
        .OnDialog([this](QWidget& dialog) {
            Type(dialog, DialogXLDevice::IdLogin, "joe");
            Click(dialog, DialogXLDevice::IdTest);
            EXPECT_EQ(Settings().userName, "joe");
            Settings().channelTags = {"001"};
            Click(dialog, IdCancel);
        })
        .OnMessage("Test connection failed");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(Settings().userName + Settings().channelTags.join(' '), "admin001");
}

TEST_F(XLDialogs, SendCommands)
{
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogXLCommands::IdClearDisplay);
            Click(dialog, IdOk);
        })
        .OnMessage("Command sent");
    ShowDeviceCommands(index);
    EXPECT_THAT(recorder.TakeCommands({"TL"}), ElementsAre("TL3"));
}

TEST_F(XLDialogs, CopyFilesAndNameThoseThatFail)
{
    recorder.answers["ME DIR,/INTERNALMEMORY"] = "EA\r\na.DLO 9\r\nbad.DLO 9\r\nsilent.DLO 9\r\nc.DLO 9\r\nEN\r\n";
    recorder.answers["ME GET,/INTERNALMEMORY/silent.DLO"] = "";
    recorder.answers["ME DIR,/CFCARD"] = recorder.answers["ME DIR,/SDCARD"] = "E1 214\r\n";
    recorder.files = {{"ME GET,/INTERNALMEMORY/a.DLO", "first"},
                      {"ME GET,/INTERNALMEMORY/c.DLO", QByteArray(250, 'c')}};
    ScriptedPrompts prompts;
    prompts.files = {{TestFolder()}};
    const auto copyAll = [](QWidget& dialog) {
        auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
        tree.expandAll();
        for (QTreeWidgetItem* item : tree.findItems(".DLO", Qt::MatchContains | Qt::MatchRecursive))
            QTest::mouseClick(tree.viewport(), Qt::LeftButton, Qt::ControlModifier, tree.visualItemRect(item).center());
        Click(dialog, XTreeSelect::IdSecondButton);
    };
    windows.OnDialog(copyAll);
    std::optional<PortTimeoutLimit> impatience(0.5);
    SendDeviceCommand(DEV_CMD_DOWNLOAD, index);
    EXPECT_EQ(ReadTestFile(TestPath("a.DLO")), "first");
    EXPECT_EQ(ReadTestFile(TestPath("c.DLO")), QByteArray(250, 'c'));
    EXPECT_FALSE(QFile::exists(TestPath("bad.DLO")));
    EXPECT_TRUE(prompts.shown.join('\n').endsWith("bad.DLO\nsilent.DLO")) << prompts.shown.join('\n').toStdString();

    // The user need not wait for a silent one, and sees that half of the files were tried.
    impatience.reset();
    const SkippingClock clock;
    prompts.shown.clear();
    prompts.files = {{TestFolder()}};
    prompts.cancelAtPercent = 50;
    windows.OnDialog(copyAll);
    const double start = GetPerformanceSeconds();
    SendDeviceCommand(DEV_CMD_DOWNLOAD, index);
    EXPECT_LT(GetPerformanceSeconds() - start, 15);
    EXPECT_EQ(prompts.shown, QStringList("E1 002 Unknown command"));
}

} // namespace
