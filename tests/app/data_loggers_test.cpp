#include "common/time/clock.h"
#include "drivers/gl_logger/ui/gl_device_dialog.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/pwx700/pwx_driver.h"
#include "drivers/pwx700/pwx_logger.h"
#include "drivers/pwx700/ui/pwx_device_dialog.h"
#include "drivers/sms_receiver/gsm_modem.h"
#include "drivers/sms_receiver/ui/sms_device_dialog.h"
#include "drivers/sms_receiver/ui/sms_list_ctrl.h"
#include "drivers/umb/ui/umb_device_dialog.h"
#include "drivers/umb/weather_station.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/saving/save_manager.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "platform/io/fixed_ports.h"
#include "support/gl_simulator.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

namespace {

/// In the whole program: adds the model as the user does, who then sees the dialogs that `edit` plays, and records it
/// until the condition holds for the newest scan.
void AddAndRecord(const QString& model, const std::function<void(DialogDriver&)>& edit, int channels,
                  const std::function<bool(const DecodedBlock&)>& isRight)
{
    const RunningProgram program;
    const int index = DeviceCount();
    ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    DialogDriver user;
    user.OnDialog(PickModel(model));
    edit(user);
    ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    ASSERT_EQ(GetDevice(index).channels, channels);

    const std::shared_ptr<CProject> project = MakeDeviceProject(index);
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    EXPECT_TRUE(Eventually([&] {
        QApplication::processEvents();
        TheSaveManager().Drain();
        const DecodedFile file = DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
        return !file.blocks.empty() && isRight(file.blocks.back());
    }));
}

void EnterAddress(QWidget& dialog)
{
    Type(dialog, InterfaceDialog::IdNetAddress, TcpPeer::Address);
    Click(dialog, IdOk);
}

bool BeginsWith(const DecodedBlock& block, float value)
{
    return block.values[0] == DecodedValue{0, value};
}

} // namespace

TEST(DataLoggersInTheProgram, AGLIsDetectedAndRecorded)
{
    GLSimulator logger;
    logger.channels = {{.name = "CH1", .raw = 10000}, {"CH2"}, {"CH3"}};
    TcpPeer peer;
    peer.Serve(
        [&](const QByteArray& line) { return QByteArray::fromStdString(logger.Answer(line.trimmed().toStdString())); });
    const platform::MovedPort moved(8023, peer.Port());
    const auto edit = [](DialogDriver& user) {
        user.OnDialog([](QWidget& dialog) {
                Click(dialog, DeviceDialog::IdInterface);
                Click(dialog, DialogGLDevice::IdAutoDetect);
                EXPECT_EQ(TextOf(dialog, DialogGLDevice::IdChannelCount), "3");
                Click(dialog, IdOk);
            })
            .OnDialog(EnterAddress)
            .OnMessage("different configuration");
    };
    AddAndRecord("GL840", edit, 3, [](const DecodedBlock& block) { return BeginsWith(block, 0.5F); });
}

TEST(DataLoggersInTheProgram, APWX700IsDetectedAndRecorded)
{
    PWXLogger logger;
    logger.devices = {{"A", {{"a1", "Inlet", 21.5}, {"a2", "Outlet", 5}}, {}}};
    TcpPeer peer;
    logger.Serve(peer);
    const platform::MovedPort moved(502, peer.Port());
    const auto edit = [](DialogDriver& user) {
        user.OnDialog([](QWidget& dialog) {
                Click(dialog, DeviceDialog::IdInterface);
                Type(dialog, DialogPWXDevice::IdPassword, "s3cr3t");
                Click(dialog, DialogPWXDevice::IdAutoDetect);
                Click(dialog, DialogPWXDevice::IdChannelList);
                Click(dialog, IdOk);
            })
            .OnDialog(EnterAddress)
            .OnMessage("different configuration")
            .OnDialog([](QWidget& dialog) {
                auto& list = Control<XListCtrl>(dialog, DialogPWXChannel::IdReadList);
                TypeIntoCell(list, 0, PWXReadListCtrl::ProgramName, "Inlet");
                Click(dialog, IdOk);
            });
    };
    AddAndRecord("PWX700", edit, 2, [](const DecodedBlock& block) { return BeginsWith(block, 21.5F); });
}

TEST(DataLoggersInTheProgram, AProjectEndsDuringADownloadThatHangs)
{
    PWXLogger logger;
    logger.devices = {{"A", {{"a1", "Inlet", 21.5}}, {}}};
    logger.password = "";
    logger.silentDownloads = true;
    TcpPeer peer;
    logger.Serve(peer);
    const RunningProgram program;
    const ScriptedPrompts user;
    const int index = DeviceCount();
    SetDeviceIdentity(GetDevice(index), {DeviceType::PWX700, 1});
    SetDeviceCount(index + 1);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
    WireToTcp(index, peer);
    GetDevice(index).active = true;
    PWXConfig layout;
    layout.devices = {{.identifier = "A", .channels = {{.identifier = "a1"}}}};
    PWXDriver::SettingsOf(GetDevice(index)).TakeLayout(layout);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const std::shared_ptr<CProject> project = MakeDeviceProject(index);
    ASSERT_EQ(StartTestProject(*project), StartResult::Started) << user.shown.join('|').toStdString();

    const double now = GetLocalTimeSeconds();
    GapDownloader::Of(DeviceType::PWX700)->Queue(index, {now - 1000, now}, 0);
    const auto downloads = [&logger] {
        const std::scoped_lock lock(logger.mutex);
        return logger.downloads;
    };
    ASSERT_TRUE(Eventually([&] { return downloads() == 1; }));
    TheDAManager().RemoveProject(*project);
    EXPECT_EQ(downloads(), 1) << "the end waited for the repeats";
    EXPECT_FALSE(GapDownloader::Of(DeviceType::PWX700)->HasGaps(index));
}

TEST(DataLoggersInTheProgram, AnSMSReceiverIsSetUpAndRecorded)
{
    GsmModem modem;
    modem.comesAtStart = MessageEncoder().Encode("12345", "L=7.5", MakeTimeValue({1, 1, 2026}));
    TcpPeer peer;
    peer.Serve([&](const QByteArray& line) { return modem.Answer(line); });
    const platform::MovedPort moved(502, peer.Port());
    const auto edit = [](DialogDriver& user) {
        user.OnDialog([](QWidget& dialog) {
                Click(dialog, DeviceDialog::IdInterface);
                Click(dialog, DialogSMSDevice::IdInsert);
                auto& list = Control<XListCtrl>(dialog, DialogSMSDevice::IdList);
                ASSERT_EQ(list.GetItemCount(), 2);
                TypeIntoCell(list, 0, SMSListCtrl::Name, "Level");
                TypeIntoCell(list, 0, SMSListCtrl::Start, "2");
                TypeIntoCell(list, 0, SMSListCtrl::Y1, "10");
                TypeIntoCell(list, 0, SMSListCtrl::Y2, "100");
                TypeIntoCell(list, 1, SMSListCtrl::Name, "Other");
                ClickCellAt(list, 1, SMSListCtrl::MarkColumn);
                Click(dialog, DialogSMSDevice::IdDelete);
                Click(dialog, IdOk);
            })
            .OnDialog(EnterAddress)
            .OnDialog([](QWidget& dialog) {
                dialog.findChild<QLineEdit*>()->setText("1,2");
                Click(dialog, IdOk);
            });
    };
    AddAndRecord("SMSDRV", edit, 1, [](const DecodedBlock& block) { return BeginsWith(block, 75); });
}

TEST(DataLoggersInTheProgram, AnUMBSensorIsFoundAndRecorded)
{
    WeatherStation station;
    station.channels = {{100, "Air", QByteArray::fromHex("001007")}, {200, "Wind", QByteArray::fromHex("001009")}};
    TcpPeer peer;
    peer.Serve([&](const QByteArray& bytes) { return station.Answer(bytes); }, "");
    const auto edit = [&peer](DialogDriver& user) {
        user.OnDialog([](QWidget& dialog) {
                Click(dialog, DeviceDialog::IdInterface);
                Choose(dialog, DialogUMBDevice::IdClass, "Weather station");
                Click(dialog, DialogUMBDevice::IdAutoDetect);
                auto& list = Control<XListCtrl>(dialog, DialogUMBDevice::IdList);
                ASSERT_EQ(list.GetItemCount(), 2);
                EXPECT_EQ(list.GetCellText(1, 2), "Wind");
                ClickCellAt(list, 1, UMBChannelList::MarkColumn);
                Click(dialog, IdOk);
            })
            .OnDialog([&peer](QWidget& dialog) {
                Click(dialog, InterfaceDialog::IdEthernet);
                Type(dialog, InterfaceDialog::IdNetPort, QString::number(peer.Port()));
                EnterAddress(dialog);
            })
            .OnMessage("different configuration");
    };
    AddAndRecord("UMB", edit, 1, [](const DecodedBlock& block) { return BeginsWith(block, 9); });
}
