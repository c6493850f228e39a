#include "drivers/kit/texts.h"
#include "drivers/kit/ui/commands_dialog.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "engine/ftp/ftp_connection.h"
#include "support/audit_lines.h"
#include "support/ftp_server.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "workbench/dialogs/devices/ftp_file_dialog.h"

#include <QTest>

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class TransferDialogs : public testing::Test {
protected:
    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
};

TEST_F(TransferDialogs, TheCommandsDialogSendsReportsAndAudits)
{
    TcpPeer peer;
    peer.Serve([](const QByteArray& command) { return command == "TL1\r\n" ? "E1 161 Busy\r\n" : "E0\r\n"; });
    const int index = WireToTcp(engine.devices.Add(DeviceType::OPTILOG), peer);
    TheAuditTrail().SetActive(true);
    prompts.inputs = {"UD0"};
    user.OnDialog([](QWidget& dialog) {
        for (const int id : {3841, 3843, DeviceCommandsDialog::IdSendText, IdOk})
            Click(dialog, id);
    });
    DeviceCommandsDialog("Device commands", index,
                         {{"Computation:", 3841, "Start", "TL0", text::ComputationStart},
                          {"Computation:", 3843, "Stop", "TL1", text::ComputationStop},
                          {"Computation:", 3846, "Clear display", "TL3", text::ComputationClear},
                          {"Alarm:", 3849, "Acknowledge", "AK0", {}, false}})
        .DoModal();
    EXPECT_EQ(peer.Received(), "TL0\r\nTL1\r\nUD0\r\n");
    EXPECT_THAT(prompts.shown, ElementsAre("Command sent!!!", "E1 161 Busy", "Command sent!!!"));
    const QString name = GetDevice(index).name;
    EXPECT_THAT(AuditLines(AuditAction::CommandSent), ElementsAre(name + ": Computation start", name + ": UD0"));
}

TEST_F(TransferDialogs, ChosenFilesOfAServerAreCopiedOrImported)
{
    const FtpServer server;
    WriteTestFile(FtpServer::Root() + "/a/data.x", QByteArray(2500, 'a'));
    WriteTestFile(FtpServer::Root() + "/data.x", "top");
    QDir().mkpath(TestPath("local"));
    const auto registration = RegisterFTPFileDialog();
    FTPConnection ftp;
    ASSERT_TRUE(ftp.Open("127.0.0.1", server.Port(), "user", "secret"));
    const auto chooseAll = [&](int button) {
        user.OnDialog([button](QWidget& dialog) {
            auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
            tree.expandAll();
            for (QTreeWidgetItem* item : tree.findItems("KB)", Qt::MatchEndsWith | Qt::MatchRecursive))
                QTest::mouseClick(tree.viewport(), Qt::LeftButton, Qt::ControlModifier,
                                  tree.visualItemRect(item).center());
            Click(dialog, button);
        });
        return ftp.DownloadAndImport({}, "data*", TestPath("local"));
    };
    chooseAll(IdCancel);
    EXPECT_TRUE(QDir(TestPath("local")).isEmpty());
    chooseAll(XTreeSelect::IdSecondButton);
    EXPECT_EQ(ReadTestFile(TestPath("local/data.x")).size(), 2500);
    EXPECT_EQ(ReadTestFile(TestPath("local/data_2.x")), "top");

    // Another recorder may have a file of that name. One that has only grown takes the place of its former copy.
    WriteTestFile(FtpServer::Root() + "/a/data.x", QByteArray(2600, 'a'));
    WriteTestFile(FtpServer::Root() + "/data.x", "other");
    chooseAll(XTreeSelect::IdSecondButton);
    EXPECT_THAT(QDir(TestPath("local")).entryList(QDir::Files), ElementsAre("data.x", "data_2.x", "data_3.x"));
    EXPECT_EQ(ReadTestFile(TestPath("local/data.x")).size(), 2600);
    EXPECT_EQ(ReadTestFile(TestPath("local/data_2.x")), "top");
    EXPECT_EQ(ReadTestFile(TestPath("local/data_3.x")), "other");

    prompts.answers = {REQ_YES};
    prompts.files = {{TestPath("New.pro")}};
    EXPECT_EQ(chooseAll(IdOk), "");
    EXPECT_EQ(prompts.shown.value(prompts.shown.size() - 1), "Import error!") << "they are no recorder's files";
    EXPECT_FALSE(QFile::exists(QDir::temp().filePath("data.x")));
}

} // namespace
