#include "drivers/ur_recorder/ui/ur_dialogs.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/ur_recorder/ur_driver.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/style/icons.h"

namespace {

constexpr int LongestLogin = 20;
constexpr int ChannelDigits = 2;
constexpr int ChannelsWidth = 6;

struct URConfiguration {
    int channels = 0;
    int mathChannels = 0;
};

/// Asks for the settings of one channel after another. Nothing when the recorder does not answer.
std::optional<URConfiguration> ReadConfiguration(int index)
{
    constexpr int MostChannels = 24;
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    URConfiguration found;
    for (int channel = 1; channel <= MostChannels; ++channel) {
        const RecorderReply reply = AskRecorder(index, FormatBytes("SN%02d?", channel));
        if (reply.IsRefused())
            break;
        if (!reply.IsList())
            return std::nullopt;
        found.channels = channel;
    }
    const RecorderReply math = AskRecorder(index, "SN0A?");
    if (math.IsList())
        found.mathChannels = UR10000Settings::MathChannelsFor(found.channels);
    return math.IsList() || math.IsRefused() ? std::optional(found) : std::nullopt;
}

std::vector<CommandButton> URCommands()
{
    using Dialog = DialogUR10KCommands;
    return {
        {"Computation:", Dialog::IdComputationStart, "Start", "TL0", text::ComputationStart},
        {"Computation:", Dialog::IdComputationStop, "Stop", "TL1", text::ComputationStop},
        {"Computation:", Dialog::IdComputationRestart, "Restart", "TL2", text::ComputationRestart},
        {"Alarm:", Dialog::IdAcknowledge, "Confirm", "AK0", text::RecorderAlarmAcknowledge},
        {"Recording:", Dialog::IdRecordingStart, "Start", "PS0", text::MemoryStart},
        {"Recording:", Dialog::IdRecordingStop, "Stop", "PS1", text::MemoryStop},
    };
}

} // namespace

DialogUR10000Device::DialogUR10000Device(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_oldSettings(URDriver::SettingsOf(device)), m_settings(m_oldSettings), m_math(m_settings.mathChannelCount != 0)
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
    configuration.Password(IdLogin, "Login:", m_settings.userName).MaxLength(LongestLogin).SetEnabled(!readOnly);
    configuration.Password(IdPassword, "Password:", m_settings.password).MaxLength(LongestLogin).SetEnabled(!readOnly);
    const Bound<QString> count{
        [this] { return QString::number(m_settings.channelCount); },
        [this](const QString& typed) { m_settings.channelCount = ParseIntValue(typed, nullptr, 0, 99); }};
    configuration.Edit(IdChannels, "Channels:", count)
        .MaxLength(ChannelDigits)
        .Width(ChannelsWidth)
        .SetEnabled(!readOnly);
    configuration.Check(IdMath, "Math", m_math).SetEnabled(!readOnly);
    configuration.Button(IdDetect, "Detect configuration", [this] { Detect(); }).SetEnabled(!readOnly);
    AddTestButton();
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DialogUR10000Device::ReadControls()
{
    if (m_settings.userName.isEmpty())
        m_settings.userName = "admin";
    if (m_settings.password.isEmpty())
        m_settings.password = Startup()->recorderPassword;
    m_settings.mathChannelCount = m_math ? UR10000Settings::MathChannelsFor(m_settings.channelCount) : 0;
    UR10000Settings& stored = URDriver::SettingsOf(device);
    // Learned from the recorder, perhaps by a test in this dialog.
    m_settings.administrator = stored.administrator;
    stored = m_settings;
}

void DialogUR10000Device::PrepareTest()
{
    ReadControls();
}

void DialogUR10000Device::StoreSettings()
{
    if (readOnly)
        return;
    ReadControls();
    device.channels = m_settings.ChannelCount();
}

void DialogUR10000Device::OnCancel()
{
    if (!readOnly)
        URDriver::SettingsOf(device) = m_oldSettings;
    DeviceDialog::OnCancel();
}

void DialogUR10000Device::Detect()
{
    if (!SaveFields())
        return;
    ReadControls();
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const std::optional<URConfiguration> found = ReadConfiguration(index);
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    const bool differs =
        found->channels != m_settings.channelCount || found->mathChannels != m_settings.mathChannelCount;
    if (!AskReceiveConfiguration(GetDeviceTypeName(device.type), differs))
        return;
    m_settings.channelCount = found->channels;
    m_math = found->mathChannels != 0;
    LoadFields();
}

DialogUR10KCommands::DialogUR10KCommands(int deviceIndex)
    : DeviceCommandsDialog("uR10K/uR20K commands", deviceIndex, URCommands())
{
}

void RegisterURDialogs()
{
    const std::vector<DeviceType> types = {DeviceType::UR10000, DeviceType::UR20000};
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, types,
                         [](const DriverCall& call) { return DialogUR10000Device(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, types, [](const DriverCall& call) {
        DialogUR10KCommands(call.index).DoModal();
        return true;
    });
}
