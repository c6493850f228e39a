#include "drivers/smart_dac/ui/smart_dac_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/ui/commands_dialog.h"
#include "drivers/smart_dac/smart_dac_configuration.h"
#include "drivers/smart_dac/smart_dac_driver.h"
#include "drivers/smart_dac/ui/smart_dac_setup_dialog.h"
#include "drivers/smart_dac/ui/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/device_messages.h"
#include "toolkit/lists/texts.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QHeaderView>

namespace {

constexpr int CredentialLength = 30;
constexpr int NumberColumnWidth = 40;
constexpr int ModuleColumnWidth = 300;
constexpr int SlotsPerUnit = 10;
constexpr double ReconstructionTimeout = 30;
constexpr QSize ListSize(420, 170);

const QStringList BackupModes{"No changes", " Start backup", " Start and stop backup"};
const QStringList AlarmAckModes{"No", "All alarms", "Channel/level"};

const std::vector<CommandButton>& CommandButtons()
{
    static const std::vector<CommandButton> buttons{
        {"Computation:", 3841, "Start", "OMath,0", text::ComputationStart},
        {"Computation:", 3843, "Stop", "OMath,1", text::ComputationStop},
        {"Computation:", 3845, "Restart", "OMath,2", text::ComputationRestart},
        {"Computation:", 3846, "Clear display", "OMath,3", text::ComputationClear},
        {"Alarm:", 3849, "Confirm", "OAlarmAck,0", text::RecorderAlarmAcknowledge},
        {"Recording:", 3853, "Start", "ORec,0", text::MemoryStart},
        {"Recording:", 3855, "Stop", "ORec,1", text::MemoryStop},
    };
    return buttons;
}

} // namespace

DialogSmartDacDevice::DialogSmartDacDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_oldCredentials(SmartDacDriver::SettingsOf(device).credentials), m_settings(SmartDacDriver::SettingsOf(device))
{
    SetHelpContext(text::TopicSmartDac.id);
    m_settings.serialNumber = device.serial;
    Form top = Body().Row();
    Form common = top.Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddInterfaceButton(common, {});
    AddCommentEdit(common, IdComment);
    AddCredentials(top.Column());
    Form modes = Body().Row();
    modes.Group("Memory card:").Choice(IdBackupMode, "Backup mode:", m_settings.backupMode, BackupModes);
    modes.Group("Options:")
        .Choice(IdAlarmAckMode, "Acknowledge device alarms:", m_settings.alarmAckMode, AlarmAckModes);

    m_configuration = Body().Group("Configuration:").Add(IdConfiguration, new XListCtrl);
    m_configuration->gridLines = true;
    m_configuration->setMinimumSize(ListSize);
    m_configuration->AddColumn("#", NumberColumnWidth, Qt::AlignHCenter);
    m_configuration->AddColumn(LoadResourceText(text::ModuleColumn), ModuleColumnWidth);
    m_configuration->horizontalHeader()->setStretchLastSection(true);
    m_configuration->setEnabled(!readOnly);
    FillModuleList();

    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
    AddTestButton();
    AddButton(IdReconstruct, "Reconstruct", [this] { Reconstruct(); }).SetEnabled(!readOnly);
}

void DialogSmartDacDevice::AddCredentials(Form form)
{
    SmartDacCredentials& credentials = m_settings.credentials;
    Form security = form.Group("Security:");
    security.Edit(IdLogin, "Login:", credentials.user).MaxLength(CredentialLength).SetEnabled(!readOnly);
    security.Edit(IdLoginId, "ID:", credentials.id).MaxLength(CredentialLength).SetEnabled(!readOnly);
    security.Password(IdPassword, "Password:", credentials.password).MaxLength(CredentialLength).SetEnabled(!readOnly);
    Form download = form.Group("FTP Download:");
    download.Edit(IdFtpLogin, "Login:", credentials.ftpUser).MaxLength(CredentialLength).SetEnabled(!readOnly);
    download.Password(IdFtpPassword, "Password:", credentials.ftpPassword)
        .MaxLength(CredentialLength)
        .SetEnabled(!readOnly);
}

void DialogSmartDacDevice::FillModuleList()
{
    m_configuration->DeleteAllRowsAndData();
    m_configuration->AddRow({"S/N", m_settings.serialNumber});
    m_configuration->AddRow({"F/W", m_settings.firmwareVersion});
    for (const SmartDacModuleInfo& module : m_settings.modules)
        m_configuration->AddRow(
            {Format("M%d", module.unit * SlotsPerUnit + module.slot), SmartDacModelOf(module.kind).name});
    for (int option = 0; option < m_settings.options.size(); ++option)
        m_configuration->AddRow({Format("O%d", option + 1), m_settings.options[option]});
}

void DialogSmartDacDevice::PrepareTest()
{
    SmartDacDriver::SettingsOf(device).credentials = m_settings.credentials;
}

void DialogSmartDacDevice::AutoDetect()
{
    if (!SaveFields())
        return;
    PrepareTest();
    const std::optional<SmartDacDeviceInfo> fresh = GetDeviceConfig(index);
    if (!fresh)
        return ServiceMessage(text::UnableToReadConfiguration);
    const bool differs = !SmartDacVerify(*fresh, m_settings) || fresh->serialNumber != m_settings.serialNumber ||
                         fresh->firmwareVersion != m_settings.firmwareVersion;
    if (!AskReceiveDeviceConfiguration(index, differs))
        return;
    m_settings.TakeEquipment(*fresh);
    FillModuleList();
}

void DialogSmartDacDevice::Reconstruct()
{
    if (!IsStillFree(index) || !SaveFields())
        return;
    PrepareTest();
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const bool done = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index, ReconstructionTimeout);
        return opened && AskRecorder(index, "FSysConf,1").IsAccepted();
    }();
    ServiceMessage(done ? text::ReconstructionSuccessful : text::OperationFailed);
}

void DialogSmartDacDevice::LogModeChanges(const SmartDacDeviceInfo& before) const
{
    const auto log = [this](AuditAction action, const QStringList& names, auto now, auto then) {
        if (now != then)
            TheAuditTrail().LogProjectAction(action, nullptr,
                                             {Format("%s: %s (%s)", device.name, names.value(static_cast<int>(now)),
                                                     names.value(static_cast<int>(then)))});
    };
    log(AuditAction::DeviceBackupModeChanged, BackupModes, m_settings.backupMode, before.backupMode);
    log(AuditAction::DeviceAlarmAcknowledgementChanged, AlarmAckModes, m_settings.alarmAckMode, before.alarmAckMode);
}

bool DialogSmartDacDevice::CheckInterface()
{
    const bool isOther = m_settings.deviceType != NoDeviceType && m_settings.deviceType != device.type;
    return (!isOther || CheckSpecifierAs(m_settings.deviceType)) && DeviceDialog::CheckInterface();
}

void DialogSmartDacDevice::StoreSettings()
{
    SmartDacDeviceInfo& stored = SmartDacDriver::SettingsOf(device);
    LogModeChanges(stored);
    stored.TakeWhileMeasured(m_settings);
    // A measurement is reading the rest.
    if (readOnly)
        return;
    const auto login = [](const SmartDacCredentials& credentials) {
        return std::tie(credentials.user, credentials.id, credentials.password);
    };
    if (login(m_settings.credentials) != login(m_oldCredentials))
        changeNotes += LoadResourceText(text::LoginAccessChanged);
    stored.TakeEquipment(m_settings);
    stored.credentials = m_settings.credentials;
    if (stored.deviceType != NoDeviceType)
        SetDeviceIdentity(device, {stored.deviceType, device.specifier});
    device.serial = stored.serialNumber;
    device.channels = stored.ChannelCount();
}

void DialogSmartDacDevice::OnCancel()
{
    if (!readOnly)
        SmartDacDriver::SettingsOf(device).credentials = m_oldCredentials;
    DeviceDialog::OnCancel();
}

void RegisterSmartDacDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, SmartDacDriver::Types(), [](const DriverCall& call) {
        DialogSmartDacDevice dialog(call.index);
        const bool accepted = dialog.DoModal() == IdOk;
        call.block.texts = dialog.changeNotes;
        return accepted;
    });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, SmartDacDriver::Types(), [](const DriverCall& call) {
        return DeviceCommandsDialog("SmartDac device commands", call.index, CommandButtons()).DoModal() == IdOk;
    });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, SmartDacDriver::Types(), SmartDacEditSetup);
}
