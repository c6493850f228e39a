#include "drivers/darwin/ui/darwin_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/audit/audit_trail.h"
#include "support/audit_lines.h"
#include "support/ui/dialog_driver.h"

#include "../darwin_rig.h"

#include <QLayout>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DarwinDialogs : public DarwinRig {
protected:
    using Dialog = DarwinDialog;

    DarwinDialogs()
    {
        RegisterAllDriverDialogs();
        TheAuditTrail().SetActive(true);
        Connect();
    }

    DialogDriver windows;
};

TEST_F(DarwinDialogs, StoreTheModulesThatTheyShow)
{
    const auto chooseEntry = [](const QString& text) {
        return [text](QWidget& dialog) {
            Choose(dialog, 100, text);
            Click(dialog, IdOk);
        };
    };
    windows
        .OnDialog([](QWidget& dialog) {
            EXPECT_EQ(dialog.windowTitle(), "DA100 - 10 Channels");
            Click(dialog, Dialog::IdMath);
            EXPECT_EQ(dialog.windowTitle(), "DA100 - 40 Channels");
            Click(dialog, Dialog::IdExpandable);
            EXPECT_EQ(dialog.windowTitle(), "DA100 - 70 Channels");
            Click(dialog, 2694);
            QCoreApplication::sendPostedEvents();
            EXPECT_GE(dialog.height(), dialog.layout()->totalMinimumSize().height()) << "it grows with its units";
            Click(dialog, 2681);
            Click(dialog, Dialog::SubunitButtonId(1));
            Click(dialog, Dialog::IdMainUnit);
            Click(dialog, Dialog::IdOutputs);
            Click(dialog, Dialog::IdTransmitAlarms);
            Click(dialog, IdOk);
            Click(dialog, Dialog::SubunitButtonId(1));
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DAModuleDialog::SlotButtonId(2));
            Click(dialog, DAModuleDialog::IdAddress);
            Click(dialog, IdOk);
        })
        .OnDialog(chooseEntry("DU400/1p Power input module Single phase"))
        .OnDialog(chooseEntry("0"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DAModuleDialog::SlotButtonId(2));
            Click(dialog, IdOk);
        })
        .OnDialog(chooseEntry("DT500-21 Retransmission module (mA) 2 channels"))
        .OnDialog([](QWidget& dialog) { Click(dialog, IdCancel); })
        .OnMessage("same address")
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DAModuleDialog::IdAddress);
            Click(dialog, IdOk);
        })
        .OnDialog(chooseEntry("3"));
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(device().channels, 76);
    EXPECT_EQ(device().channelNames.mid(10, 2), QStringList({"321", "322"}));
    EXPECT_THAT(System().AnalogOutputs(), ElementsAre(921, 922));
    EXPECT_TRUE(System().transmitAlarms);
    const QString changes = AuditLines(AuditAction::DeviceSettingChanged).join('\n');
    EXPECT_TRUE(changes.contains("Alarm transmission: On (Off)")) << changes.toStdString();
}

TEST_F(DarwinDialogs, TakeOverWhatTheSystemTells)
{
    Edit([](DarwinUnit& each) {
        each.description.replace("OPTION:", "OPTION:\r\nRRJC");
        each.modules = "2 0=INPUT  3B 1=PULSE  68 2=------ 00 3=------ 00 4=------ 00 5=------ 00\r\n";
    });
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, Dialog::IdAutoDetect);
            EXPECT_EQ(dialog.windowTitle(), "DA100 - 20 Channels");
            Click(dialog, Dialog::IdAutoDetect);
            Click(dialog, IdCancel);
        })
        .OnMessage("different configuration")
        .OnMessage("are equal");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(System().TotalChannels(), 10);
    EXPECT_EQ(device().channels, 10);
}

TEST_F(DarwinDialogs, CommandsReachTheSystem)
{
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, 3849);
            Click(dialog, 3854);
            EXPECT_FALSE(Control(dialog, 3856).isEnabled()) << "it has no memory";
            Click(dialog, IdOk);
        })
        .OnMessage("Command sent")
        .OnMessage("Command sent");
    ShowDeviceCommands(index);
    EXPECT_THAT(unit.TakeCommands({"EX", "AK"}), ElementsAre("EX0", "AK0"));
    EXPECT_THAT(AuditLines(AuditAction::CommandSent),
                ElementsAre("DA100 - 1: Computation start", "DA100 - 1: Alarm acknowledge"));
}

} // namespace
