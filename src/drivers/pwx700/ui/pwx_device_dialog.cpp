#include "drivers/pwx700/ui/pwx_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/pwx700/pwx_driver.h"
#include "drivers/pwx700/pwx_link.h"
#include "drivers/pwx700/ui/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/files/file_selection.h"
#include "engine/texts.h"

#include <QTabWidget>

namespace {

constexpr QSize ListSize(600, 300);
constexpr int MarkWidth = 48;
constexpr int TextWidth = 170;
constexpr int NameWidth = 130;
constexpr int TriggerWidth = 65;

} // namespace

DialogPWXDevice::DialogPWXDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::PWX700), deviceIndex), m_settings(PWXDriver::SettingsOf(device)),
      m_login(m_settings.login.Get()), m_oldLogin(m_login)
{
    SetHelpContext(text::TopicPwx.id);
    Form general = Body().Group("General settings:");
    Form switches = general.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(general, IdSpecifier);
    AddInterfaceButton(general, {});
    AddCommentEdit(general, IdComment);
    m_channelCount = general.Display(IdChannelCount, "Channels:", QString::number(m_settings.ChannelCount()));
    general.Beside(m_channelCount)
        .Button(
            IdChannelList, "Channel list", [this] { DialogPWXChannel(m_settings, readOnly).DoModal(); }, Icon::Channel);

    Form security = Body().Group("Security settings:");
    security.Edit(IdUserName, "User name:", m_login.userName);
    security.Password(IdPassword, "Password:", m_login.password);
    AddSamplingButton(Body().Group("Options:"));

    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DialogPWXDevice::PrepareTest()
{
    PWXDriver::SettingsOf(device).login.Set(m_login);
}

void DialogPWXDevice::AutoDetect()
{
    if (!SaveFields())
        return;
    PrepareTest();
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const std::optional<PWXConfig> fresh = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index);
        return opened ? PWXLink(index, PWXDriver::SettingsOf(device).login).ReadLoggerInfo() : std::nullopt;
    }();
    if (!fresh)
        return ServiceMessage(text::UnableToReadConfiguration);
    const bool differs = PWXCompareConfig(m_settings, *fresh, false) != PWXDifference::None;
    if (!AskReceiveDeviceConfiguration(index, differs))
        return;
    m_settings.TakeLayout(*fresh);
    m_channelCount->setText(QString::number(m_settings.ChannelCount()));
}

void DialogPWXDevice::StoreSettings()
{
    PWXConfig& stored = PWXDriver::SettingsOf(device);
    m_settings.login.Set(m_login);
    stored.login = m_settings.login;
    // A measurement is reading the rest.
    if (readOnly)
        return;
    stored = m_settings;
    device.channels = stored.ChannelCount();
}

void DialogPWXDevice::OnCancel()
{
    PWXDriver::SettingsOf(device).login.Set(m_oldLogin);
    DeviceDialog::OnCancel();
}

PWXReadListCtrl::PWXReadListCtrl(const PWXConfig& settings, bool readOnly) : m_readOnly(readOnly)
{
    const WaitCursor waitCursor;
    AddColumn("#", MarkWidth, Qt::AlignHCenter);
    AddColumn(LoadResourceText(text::Device), TextWidth);
    AddColumn(LoadResourceText(text::LoggerChannelName), TextWidth);
    AddColumn(LoadResourceText(text::ProgramChannelName), NameWidth);
    AddColumn(LoadResourceText(text::TriggerTypeColumn), TriggerWidth);
    for (const PWXDeviceInfo& device : settings.devices) {
        for (const PWXChannelInfo& channel : device.channels) {
            const int row = AddNumberedRow();
            SetCellText(row, Device, device.name);
            SetCellText(row, LoggerName, channel.ShownName());
            SetCellText(row, ProgramName, channel.programName);
            SetCellEditable(row, ProgramName, !readOnly);
            SetCellTextLimit(row, ProgramName, MaxChannelTextLength);
            SetCellCheck(row, Trigger, channel.isTrigger);
            EnableCellCheck(row, Trigger, !readOnly);
        }
    }
}

void PWXReadListCtrl::ReadInto(PWXConfig& settings)
{
    CommitEdit();
    int row = 0;
    for (PWXDeviceInfo& device : settings.devices) {
        for (PWXChannelInfo& channel : device.channels) {
            channel.programName = GetCellText(row, ProgramName).removeIf([](QChar c) { return c < u' '; });
            channel.isTrigger = IsCellChecked(row++, Trigger);
        }
    }
}

bool PWXReadListCtrl::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    if (column == MarkColumn)
        AskForMarks();
    if (column != ProgramName)
        return column == Trigger;
    if (const auto name = ShowInputWindow({text::ProgramChannelName, MaxChannelTextLength}); name && !name->isEmpty()) {
        for (int row = 0; row < GetItemCount(); ++row) {
            if (IsMarked(row))
                SetCellText(row, ProgramName, *name);
        }
    }
    return false;
}

DialogPWXChannel::DialogPWXChannel(PWXConfig& settings, bool readOnly)
    : XDialog("PWX700 channel list", nullptr, DialogButtons::OkCancelHelp), m_settings(settings),
      m_script(settings.triggerScript), m_list(new PWXReadListCtrl(settings, readOnly))
{
    SetHelpContext(text::TopicPwx.id);
    SetControlId(*m_list, IdReadList);
    m_list->setMinimumSize(ListSize);
    Body().Add(IdTabs, new QTabWidget)->addTab(m_list, LoadResourceText(text::ReadChannelsTab));
    Form trigger = Body().Group("Trigger actions:");
    const auto script = trigger.Edit(IdScript, "Run script:", m_script).SetEnabled(!readOnly);
    trigger.Beside(script)
        .BrowseButton(IdBrowseScript,
                      [script] {
                          if (const QString path = SelectScriptFile(); !path.isEmpty())
                              script->setText(path);
                      })
        .SetEnabled(!readOnly);
}

bool DialogPWXChannel::OnValidate()
{
    m_list->ReadInto(m_settings);
    m_settings.triggerScript = m_script;
    return true;
}

void RegisterPWXDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::PWX700},
                         [](const DriverCall& call) { return DialogPWXDevice(call.index).DoModal() == IdOk; });
}
