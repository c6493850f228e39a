#include "drivers/dx/ui/dx_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_identification.h"
#include "drivers/dx/texts.h"
#include "drivers/dx/ui/dx_commands_dialog.h"
#include "drivers/dx/ui/dx_download.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/texts.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/settings/startup/startup_settings.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/style/icons.h"
#include "workbench/texts.h"

namespace {

constexpr int MostChannels = 100000;
constexpr int LongestUser = 20;
constexpr int LongestPassword = 30;
constexpr int MostInternalLoops = 20;
constexpr int LoopsPerStep = 2;
constexpr QSize ListSize(260, 300);

enum CommInputColumn {
    NumberColumn,
    ModeColumn
};

QStringList LoopCountTexts(int stored)
{
    QStringList texts;
    for (int count = 0; count <= std::max(MostInternalLoops, stored); count += LoopsPerStep)
        texts += QString::number(count);
    return texts;
}

int ExternalLoopsOf(DeviceType type)
{
    return type == DeviceType::CX1000 ? 4 : 16;
}

} // namespace

DXDeviceDialog::DXDeviceDialog(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex), m_oldIdentity(device.Id()),
      m_oldSettings(DXDriver::SettingsOf(device)), m_settings(m_oldSettings), m_math(m_settings.mathCount != 0),
      m_externalChannels(m_settings.extChannelCount != 0), m_externalLoops(m_settings.extLoopCount != 0)
{
    SetHelpContext(text::TopicDXRecorders.id);
    Form columns = Body().Row();
    Form left = columns.Column();
    Form common = left.Group("Device");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddInterfaceButton(common, {});
    AddCommentEdit(common, IdComment);
    AddLogin(left.Group("Login"));
    AddEquipment(left.Group("Configuration"));
    AddCommInputs(columns.Group("Communication input channels:"));
    Body().Check(IdAcknowledge, "Send alarm acknowledge to device",
                 FlagBit(m_settings.options, DXOption::AcknowledgeOnRecorder));
    Body()
        .Check(IdStopForClock, "Suspend device measurement to set time",
               FlagBit(m_settings.options, DXOption::SetClockWhileRecording))
        .VisibleIf([this] { return IsDXP(device.type) || IsLargeDX(device.type); });
    AddTestButton();
    AddButton(IdInfo, "Info", [this] { ShowInfo(); });
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DXDeviceDialog::AddLogin(Form form)
{
    form.Edit(IdLogin, "Login:", m_settings.userName).MaxLength(LongestUser).SetEnabled(!readOnly);
    form.Edit(IdUserId, "User id:", m_settings.userId).MaxLength(LongestUser).SetEnabled(!readOnly).VisibleIf([this] {
        return IsDXP(device.type) || IsLargeDX(device.type);
    });
    form.Password(IdPassword, "Password:", m_settings.password).MaxLength(LongestPassword).SetEnabled(!readOnly);
}

void DXDeviceDialog::AddEquipment(Form form)
{
    const auto isCX = [this] { return IsCX(device.type); };
    AddChannelCountEdit(form, IdChannels, MostChannels);
    form.Check(IdMath, "Math", m_math).SetEnabled(!readOnly);
    form.Check(IdExternalChannels, "External channels", m_externalChannels).SetEnabled(!readOnly).VisibleIf([this] {
        return device.type == DeviceType::DX2000;
    });
    const Bound<int> loops{[this] { return m_settings.loopCount / LoopsPerStep; },
                           [this](int position) { m_settings.loopCount = position * LoopsPerStep; }};
    form.Choice(IdInternalLoops, "Internal loops", loops, LoopCountTexts(m_settings.loopCount))
        .SetEnabled(!readOnly)
        .VisibleIf(isCX);
    form.Check(IdExternalLoops, "External loops", m_externalLoops).SetEnabled(!readOnly).VisibleIf(isCX);
    form.Button(IdDetect, "Detect configuration", [this] { Detect(); }).SetEnabled(!readOnly);
}

void DXDeviceDialog::AddCommInputs(Form form)
{
    constexpr int NumberWidth = 50;
    constexpr int ModeWidth = 175;
    m_commInputs = new XListCtrl;
    m_commInputs->setMinimumSize(ListSize);
    m_commInputs->AddColumn(LoadResourceText(text::Number), NumberWidth, Qt::AlignHCenter);
    m_commInputs->AddColumn(LoadResourceText(text::ScriptModeColumn), ModeWidth, Qt::AlignHCenter);
    form.Add(IdCommInputs, m_commInputs).EnabledIf([this] {
        return !readOnly && FindControl<QCheckBox>(*this, IdMath)->isChecked();
    });
    FillCommInputs();
}

void DXDeviceDialog::FillCommInputs()
{
    const QStringList modes = {"-----", LoadResourceText(text::DXDigitalOutput),
                               LoadResourceText(text::DXAnalogOutput)};
    m_commInputs->DeleteAllRowsAndData();
    for (int input = 0; input < m_settings.commInputCount; ++input) {
        const int row = m_commInputs->AddRow({QString::number(input + 1), {}});
        m_commInputs->SetCellCombo(row, ModeColumn, true, modes, static_cast<int>(modes.size()),
                                   static_cast<int>(m_settings.commInputUse[input]));
    }
}

void DXDeviceDialog::TakeCommInputs()
{
    m_commInputs->CommitEdit();
    for (int input = 0; input < std::min(m_settings.commInputCount, m_commInputs->GetItemCount()); ++input)
        m_settings.commInputUse[input] =
            static_cast<CommInputUse>(std::max(m_commInputs->FindComboEntry(input, ModeColumn), 0));
}

void DXDeviceDialog::StoreLogin(DXSettingsInfo& settings) const
{
    settings.userName = m_settings.userName.isEmpty() ? "admin" : m_settings.userName;
    settings.userId = m_settings.userId;
    settings.password = m_settings.password.isEmpty() ? Startup()->recorderPassword : m_settings.password;
}

void DXDeviceDialog::PrepareTest()
{
    m_tested = true;
    StoreLogin(DXDriver::SettingsOf(device));
}

void DXDeviceDialog::StoreSettings()
{
    DXSettingsInfo& stored = DXDriver::SettingsOf(device);
    if (readOnly) {
        stored.options = m_settings.options;
        return;
    }
    device.channels = std::max(channels, 1);
    TakeCommInputs();
    StoreLogin(m_settings);
    ApplyEquipment();
    NoteChanges();
    // Learned from the recorder, perhaps by a test in this dialog.
    m_settings.administrator = stored.administrator;
    m_settings.secureLogin = stored.secureLogin;
    stored = m_settings;
}

void DXDeviceDialog::ApplyEquipment()
{
    constexpr int ExternalChannels = 240;
    constexpr int ExternalChannelsOfCX = 48;
    const DeviceType type = device.type;
    const bool cx = IsCX(type);
    m_settings.model = type;
    m_settings.analogCount = device.channels;
    m_settings.mathCount = m_math ? DXMathCount(type, device.channels) : 0;
    m_settings.extChannelCount = !m_externalChannels ? 0 : cx ? ExternalChannelsOfCX : ExternalChannels;
    m_settings.extLoopCount = cx && m_externalLoops ? ExternalLoopsOf(type) : 0;
    m_settings.loopCount = cx ? m_settings.loopCount : 0;
}

void DXDeviceDialog::NoteChanges()
{
    const DXSettingsInfo& now = m_settings;
    const DXSettingsInfo& old = m_oldSettings;
    m_changes.clear();
    if (now.userName != old.userName || now.userId != old.userId || now.password != old.password)
        m_changes += LoadResourceText(text::LoginAccessChanged);
    if (now.mathCount != old.mathCount)
        m_changes += Format(text::DXMathChannelsChanged, now.mathCount, old.mathCount);
    if (now.loopCount != old.loopCount || now.extLoopCount != old.extLoopCount)
        m_changes += Format(text::DXLoopsChanged, now.loopCount, old.loopCount, now.extLoopCount, old.extLoopCount);
}

void DXDeviceDialog::OnCancel()
{
    if (m_tested) {
        DXDriver::SettingsOf(device) = m_oldSettings;
        SetDeviceIdentity(device, m_oldIdentity);
    }
    DeviceDialog::OnCancel();
}

void DXDeviceDialog::Detect()
{
    if (!SaveFields())
        return;
    PrepareTest();
    const std::optional<DXConfiguration> found = [this] {
        const WaitCursor waitCursor;
        return GetDXConfig(index);
    }();
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    if (IsCX(found->model) != IsCX(device.type))
        return ServiceMessage(IsCX(device.type) ? text::NoCXRecorder : text::NoDXRecorder);
    if (found->model != device.type) {
        SetDeviceIdentity(device, {found->model, device.specifier});
        setWindowTitle(device.name);
        TakeCommInputs();
        m_settings.model = found->model;
        m_settings.commInputCount = DXCommInputCount(found->model);
        FillCommInputs();
        UpdateRules();
    }
    const bool isCX = IsCX(device.type);
    const bool differs =
        (found->mathCount != 0) != m_math || (found->extChannelCount != 0) != m_externalChannels ||
        found->analogCount != channels ||
        (isCX && ((found->extLoopCount != 0) != m_externalLoops || found->loopCount != m_settings.loopCount));
    if (AskReceiveConfiguration(GetDeviceTypeName(device.type), differs))
        TakeConfiguration(*found);
}

void DXDeviceDialog::TakeConfiguration(const DXConfiguration& found)
{
    channels = found.analogCount;
    m_math = found.mathCount != 0;
    m_externalChannels = found.extChannelCount != 0;
    m_externalLoops = found.extLoopCount != 0;
    m_settings.loopCount = found.loopCount;
    LoadFields();
}

void DXDeviceDialog::ShowInfo()
{
    if (!IsLargeDX(device.type) && device.interfaceType != InterfaceType::ETHERNET)
        return ShowMessage("Function only supported with ethernet communication!");
    std::optional<WaitCursor> waitCursor(std::in_place);
    const std::optional<QString> description = DescribeDX(index);
    waitCursor.reset();
    if (description)
        ShowMessage(device.name, *description, PromptIcon::Information);
    else
        ServiceMessage(text::DeviceNotReady);
}

void RegisterDXDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, DXTypes(), [](const DriverCall& call) {
        DXDeviceDialog dialog(call.index);
        const bool accepted = dialog.DoModal() == IdOk;
        call.block.texts += dialog.Changes();
        return accepted;
    });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, DXTypes(), [](const DriverCall& call) {
        DialogDXCommands(call.index).DoModal();
        return true;
    });
    RegisterDriverDialog(DEV_CMD_DOWNLOAD, DXTypes(), DXDownloadMemory);
}
