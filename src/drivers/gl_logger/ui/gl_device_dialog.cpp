#include "drivers/gl_logger/ui/gl_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "drivers/gl_logger/gl_channels.h"
#include "drivers/gl_logger/gl_driver.h"
#include "drivers/kit/driver_dialogs.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "workbench/dialogs/devices/device_scalings_dialog.h"

namespace {

constexpr int DefaultPort = 8023;
constexpr int LastUsbId = 9;

} // namespace

DialogGLDevice::DialogGLDevice(int deviceIndex)
    : DeviceDialog(GetDevice(deviceIndex).name, deviceIndex), m_settings(GLDriver::SettingsOf(device)),
      m_usbId(std::clamp(LeadingInt(device.usbId), 0, LastUsbId))
{
    const bool isGL100 = device.type == DeviceType::GL100;
    if (TheAuditTrail().IsActive())
        m_settings.lockKeyboard = true;
    Form form = Body().Group("Common settings:");
    Form switches = form.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(form, IdSpecifier);
    AddCommentEdit(form, IdComment);
    InterfaceOptions options;
    options.kinds = isGL100 ? Flags<InterfaceKind>{InterfaceKind::Rs232, InterfaceKind::Ethernet}
                            : Flags<InterfaceKind>{InterfaceKind::Ethernet, InterfaceKind::Usb};
    AddInterfaceButton(form, options);
    if (!isGL100)
        form.ChoiceOfValues(IdUsbId, "USB-ID:", m_usbId, NumberItems(0, LastUsbId)).SetEnabled(!readOnly);
    m_channelCount = form.Display(IdChannelCount, "Channels:", QString::number(channels));
    if (!isGL100)
        form.Check(IdLockKeyboard, "Lock keyboard", m_settings.lockKeyboard)
            .SetEnabled(!readOnly && !TheAuditTrail().IsActive());
    Form buttons = Body().Row();
    if (isGL100)
        buttons.Button(IdUserScalings, "User scalings...", [this] { EditScalings(); });
    AddSamplingButton(buttons);
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect...", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogGLDevice::OnInterfaceEdited(InterfaceType)
{
    if (device.interfaceType == InterfaceType::ETHERNET && device.address == 0)
        device.address = DefaultPort;
}

void DialogGLDevice::PrepareTest()
{
    // Cancel restores it with the interface.
    device.usbId = QString::number(m_usbId);
}

void DialogGLDevice::AutoDetect()
{
    if (!SaveFields())
        return;
    PrepareTest();
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const std::optional<GLDeviceInfo> found = [this] {
        const WaitCursor waitCursor;
        return ReadGLChannelCounts(index);
    }();
    if (!found)
        return ServiceMessage(text::MessageDeviceConfigurationReadError);
    const auto counts = [](const GLDeviceInfo& settings) {
        return std::tuple(settings.inputCount, settings.sensorCount, settings.wirelessCount);
    };
    if (!AskReceiveDeviceConfiguration(index, counts(*found) != counts(m_settings)))
        return;
    std::tie(m_settings.inputCount, m_settings.sensorCount, m_settings.wirelessCount) = counts(*found);
    channels = m_settings.ChannelCount();
    m_channelCount->setText(QString::number(channels));
}

void DialogGLDevice::EditScalings()
{
    m_settings.FitScalings();
    DialogDeviceScalings dialog;
    dialog.scalings = m_settings.scalings;
    dialog.readOnly = readOnly;
    dialog.moveNames = false;
    if (dialog.DoModal() == IdOk)
        m_settings.scalings = dialog.scalings;
}

void DialogGLDevice::StoreSettings()
{
    device.usbId = QString::number(m_usbId);
    // A measurement is reading the settings.
    if (readOnly)
        return;
    m_settings.FitScalings();
    GLDriver::SettingsOf(device) = m_settings;
    device.channels = m_settings.ChannelCount();
}

void RegisterGLDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, GLDriver::Types(),
                         [](const DriverCall& call) { return DialogGLDevice(call.index).DoModal() == IdOk; });
}
