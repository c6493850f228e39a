#include "drivers/rms/ui/rms_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/rms/rms_driver.h"
#include "drivers/rms/rms_logger_simulator.h"
#include "drivers/rms/rms_reports.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/audit_lines.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/dialog_picture.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QAbstractButton>
#include <QTest>

#include <gmock/gmock.h>

using testing::ElementsAre;
using Dialog = DialogRMSDevice;

namespace {

class RMSDialog : public testing::Test {
protected:
    explicit RMSDialog()
    {
        RegisterAllDriverDialogs();
        logger.Serve(peer);
    }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    RMSLogger logger;
    TcpPeer peer;
};

TEST_F(RMSDialog, LimitsTheIntervalTakesTheChannelsOverAndRecordsTheChange)
{
    TheAuditTrail().SetActive(true);
    const int port = TheDeviceManagerSettings().rmsGatewayPort;
    const int index = WireToTcp(engine.devices.Add(DeviceType::RMSLOGL, 3), peer);
    logger.codes = {16, 33};
    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, Dialog::IdAutoDetect);
        EXPECT_EQ(TextOf(dialog, Dialog::IdChannels).trimmed(), "1: Bat   2: DP   3: P");
        Type(dialog, Dialog::IdSampleInterval, "5");
        Click(dialog, Dialog::IdOnlineActive);
        Grab(dialog, "rms_logger");
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(GetDevice(index).channelNames.join(' '), "Bat DP P");
    EXPECT_EQ(RMSDriver::SettingsOf(GetDevice(index)).sampleInterval, 10);
    EXPECT_THAT(AuditLines(AuditAction::DeviceSettingChanged),
                testing::Contains(Format("%s-->Sample rate: 10 (60), Port: %d (%d), Active: Off (On)",
                                         GetDevice(index).name, port, port)));
    TheAuditTrail().SetActive(false);
}

TEST_F(RMSDialog, AGatewaysProbesAreMeasuredWhileTheyAreMarked)
{
    const int index = WireToTcp(engine.devices.Add(DeviceType::RMSLOGR, 3), peer);
    RMSDriver::SettingsOf(GetDevice(index)).gatewayDevices = {
        {.serialNumber = 7, .address = "A", .quantities = {RMSBattery, 1, 2}},
        {.address = "B", .quantities = {RMSBattery, 33}}};
    user.OnDialog([](QWidget& dialog) {
        auto& probes = Control<XListCtrl>(dialog, Dialog::IdProbes);
        Grab(dialog, "rms_gateway");
        probes.SetCellCheck(0, 0, 0);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(GetDevice(index).channelNames.join(' '), "B-Bat B-P");
}

/// Presses the dialog's own buttons while a search runs.
class ImpatientUser : public ScriptedPrompts {
public:
    QWidget* dialog = nullptr;

    PumpResult PumpEvents() override
    {
        if (dialog) {
            QTest::keyClick(dialog, Qt::Key_Escape);
            dialog->close();
            Control<QAbstractButton>(*dialog, IdOk).click();
        }
        return {};
    }
};

TEST_F(RMSDialog, StaysOpenWhileItSearchesForProbes)
{
    const int index = WireToTcp(engine.devices.Add(DeviceType::RMSLOGR, 3), peer);
    logger.serialNumber = 258;
    GetDevice(index).serial = "258";
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    TheRMSReports().NoteProbe("258", {.address = "B", .quantities = {RMSBattery, 33}}, 50);
    ImpatientUser impatient;
    impatient.cancelAtPercent = 0;
    impatient.answers = {REQ_CONFIRMED};
    user.OnDialog([&](QWidget& dialog) {
        impatient.dialog = &dialog;
        Click(dialog, Dialog::IdAutoDetect);
        impatient.dialog = nullptr;
        EXPECT_TRUE(dialog.isVisible());
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(GetDevice(index).channelNames.join(' '), "B-Bat B-P");
}

} // namespace
