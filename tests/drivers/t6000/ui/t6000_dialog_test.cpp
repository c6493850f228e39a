#include "drivers/t6000/ui/t6000_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/t6000/t6000_driver.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/lists/x_list_ctrl.h"

using Dialog = DialogTesto6000Device;

namespace {

TEST(T6000Dialog, StoresTheDetectedChannelsOnlyWithOk)
{
    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    TcpPeer transmitter;
    RegisterAllDriverDialogs();
    const platform::MovedPort moved(80, transmitter.Port());
    const int index = WireToTcp(engine.devices.Add(DeviceType::T6651, 0), transmitter);
    transmitter.Serve(
        [](const QByteArray& request) {
            const QByteArray body = request.contains("getserialnumber")
                                        ? "<serialnumber><number>77</number></serialnumber>"
                                        : "<channel_type>Humidity</channel_type><measurement_value><value>4</value>"
                                          "</measurement_value><unit>%</unit>";
            return "HTTP/1.1 200 OK\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n\r\n" + body;
        },
        "\r\n\r\n");
    for (const int button : {IdCancel, IdOk}) {
        prompts.answers = {REQ_CONFIRMED};
        user.OnDialog([&](QWidget& dialog) {
            Click(dialog, Dialog::IdAutoDetect);
            EXPECT_EQ(Control<XListCtrl>(dialog, Dialog::IdChannels).GetCellText(0, 1), "Humidity");
            Click(dialog, button);
        });
        EXPECT_EQ(EditDeviceSettings(index), button == IdOk);
        EXPECT_EQ(GetDevice(index).channels, button == IdOk ? 1 : 0);
        EXPECT_EQ(T6000Driver::SettingsOf(GetDevice(index)).serial, button == IdOk ? "77" : "");
    }
}

} // namespace
