#include "drivers/xl100/ui/xl_dialogs.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/memory_download.h"
#include "drivers/xl100/texts.h"
#include "drivers/xl100/xl_channels.h"
#include "drivers/xl100/xl_driver.h"
#include "drivers/xl100/xl_memory.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr int MostChannels = 100000;
constexpr int LongestLogin = 10;

std::vector<CommandButton> XLCommands()
{
    using Dialog = DialogXLCommands;
    return {
        {"Computation:", Dialog::IdComputationStart, "Start", "TL0", text::ComputationStart},
        {"Computation:", Dialog::IdComputationStop, "Stop", "TL1", text::ComputationStop},
        {"Computation:", Dialog::IdComputationRestart, "Restart", "TL2", text::ComputationRestart},
        {"Computation:", Dialog::IdClearDisplay, "Clear display", "TL3", text::ComputationClear},
        {"Alarm:", Dialog::IdAcknowledge, "Confirm", "AK0", text::RecorderAlarmAcknowledge},
        {"Recording:", Dialog::IdRecordingStart, "Start", "PS0", text::MemoryStart},
        {"Recording:", Dialog::IdRecordingStop, "Stop", "PS1", text::MemoryStop},
    };
}

bool XLDownload(const DriverCall& call)
{
    return CheckDeviceCommunication(call.index, TestReport::OnFailure) &&
           DownloadMemoryFiles(
               call, [&](BusyWindow& window) { return ListXLMemory(call.index, window); },
               [&](const MemoryFile& file, const QString& path) {
                   return ReceiveRecorderFile(call.index, file.request, file.next, path);
               });
}

} // namespace

DialogXLDevice::DialogXLDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::XL100), deviceIndex), m_oldSettings(XLDriver::SettingsOf(device)),
      m_userName(m_oldSettings.userName), m_password(m_oldSettings.password)
{
    SetHelpContext(text::TopicDXRecorders.id);
    Form common = Body().Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddInterfaceButton(common.Row("Interface:"), {});
    AddCommentEdit(common, IdComment);

    Form configuration = Body().Group("Configuration:");
    configuration.Edit(IdLogin, "Login:", m_userName).MaxLength(LongestLogin).SetEnabled(!readOnly);
    configuration.Password(IdPassword, "Password:", m_password).MaxLength(LongestLogin).SetEnabled(!readOnly);
    AddChannelCountEdit(configuration, IdChannels, MostChannels);
    configuration.Button(IdDetect, "Detect configuration", [this] { Detect(); }).SetEnabled(!readOnly);
    AddTestButton();
}

void DialogXLDevice::ReadLoginControls()
{
    XLDeviceInfo& settings = XLDriver::SettingsOf(device);
    settings.userName = m_userName.isEmpty() ? "admin" : m_userName;
    settings.password = m_password.isEmpty() ? Startup()->recorderPassword : m_password;
}

void DialogXLDevice::PrepareTest()
{
    ReadLoginControls();
}

void DialogXLDevice::StoreSettings()
{
    if (readOnly)
        return;
    ReadLoginControls();
    device.channels = std::max(channels, 1);
}

void DialogXLDevice::OnCancel()
{
    XLDeviceInfo& settings = XLDriver::SettingsOf(device);
    // What the logger has told meanwhile stays: a measurement may have started.
    if (settings.userName != m_oldSettings.userName || settings.password != m_oldSettings.password) {
        settings.userName = m_oldSettings.userName;
        settings.password = m_oldSettings.password;
    }
    DeviceDialog::OnCancel();
}

void DialogXLDevice::Detect()
{
    if (!SaveFields())
        return;
    ReadLoginControls();
    const std::optional<XLConfiguration> found = [this] {
        const WaitCursor waitCursor;
        return GetXLConfig(index);
    }();
    if (!found || (found->isXL100 && found->analogCount == 0))
        return ServiceMessage(text::UnableToReadConfiguration);
    if (!found->isXL100)
        return ServiceMessage(text::NoXL100);
    if (!AskReceiveConfiguration(GetDeviceTypeName(device.type), found->analogCount != channels))
        return;
    channels = found->analogCount;
    LoadFields();
}

DialogXLCommands::DialogXLCommands(int deviceIndex)
    : DeviceCommandsDialog("DX/MV device commands", deviceIndex, XLCommands())
{
}

void RegisterXLDialogs()
{
    const std::vector<DeviceType> types = {DeviceType::XL100};
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, types,
                         [](const DriverCall& call) { return DialogXLDevice(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, types, [](const DriverCall& call) {
        DialogXLCommands(call.index).DoModal();
        return true;
    });
    RegisterDriverDialog(DEV_CMD_DOWNLOAD, types, XLDownload);
}
