#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/dx_recorder.h"
#include "support/recorder_files.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QTreeWidget>

namespace {

class RecorderMemoryJourney : public testing::Test {
protected:
    /// Takes the only file of the recorder, by "Memory file (download)", into a project of its own.
    std::shared_ptr<CProject> Import(DeviceType type, int port)
    {
        const platform::MovedPort moved(port, peer.Port());
        recorder.Serve(peer);
        const int index = DeviceCount();
        SetDeviceIdentity(GetDevice(index), {type, 1});
        SetDeviceCount(index + 1);
        SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
        WireToTcp(index, peer);
        GetDevice(index).active = true;
        windows.OnDialog([](QWidget& dialog) {
            auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
            tree.expandAll();
            QTreeWidgetItem* file = tree.findItems("DATA1", Qt::MatchContains | Qt::MatchRecursive).value(0);
            QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(file).center());
            Click(dialog, IdOk);
        });
        ScriptedPrompts user;
        user.choices = {downloads++};
        user.answers = {REQ_YES};
        const QString target = TestPath(GetDeviceTypeName(type) + ".pro");
        user.files = {{target}};
        EXPECT_TRUE(RunCommand(Cmd::DownloadMemory));
        EXPECT_EQ(user.shown.join('|'), "Import mode?");
        peer.StopServing();
        return FindLoadedProject(target);
    }

    RunningProgram program;
    DialogDriver windows;
    DXRecorder recorder;
    TcpPeer peer;
    int downloads = 0;
};

TEST_F(RecorderMemoryJourney, FilesOfALoggerAndOfARecorderOpenAsProjects)
{
    recorder.answers = {{"ME DIR,/CFCARD", "E1 210\r\n"}, {"ME DIR,/SDCARD", "E1 214\r\n"}};
    recorder.directories = {{"ME DIR,/INTERNALMEMORY/*.DLO", {"DATA1.DLO 24/07/01 10:00:00 12000"}}};
    recorder.files = {{"ME GET,/INTERNALMEMORY/DATA1.DLO", Xl100File(true)}};
    const std::shared_ptr<CProject> logged = Import(DeviceType::XL100, 34339);
    ASSERT_TRUE(logged);
    EXPECT_EQ(logged->recorded.blockCount, 2);

    recorder.model = "DX200";
    recorder.prompts = {{"E1 400 User", ""}};
    recorder.answers = {};
    recorder.directories = {{"MI DIR,DISPLAY", {"No. Name", "01 DATA1"}},
                            {"MI DIR,EVENT", {"No. Name"}},
                            {"MO DIR,TLOG", {"No. Name"}},
                            {"ME DIR,/", {}}};
    recorder.files = {{"MI GET,DISPLAY,1,FILE", DxFile()}};
    const std::shared_ptr<CProject> recorded = Import(DeviceType::DX200, 34260);
    ASSERT_TRUE(recorded);
    EXPECT_EQ(recorded->recorded.blockCount, 3);
}

} // namespace
