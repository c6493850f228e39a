#include "drivers/mx_mw/ui/mw_dialogs.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/ui/commands_dialog.h"
#include "drivers/mx_mw/mw/mw_card.h"
#include "drivers/mx_mw/mw/mw_driver.h"
#include "drivers/mx_mw/mw/mw_link.h"
#include "drivers/mx_mw/mw/mw_setup_file.h"
#include "drivers/mx_mw/mw/mw_unit.h"
#include "drivers/mx_mw/ui/mx_setup_dialog.h"
#include "drivers/mx_mw/ui/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"

namespace {

constexpr int CredentialLength = 30;
constexpr double FormatTimeout = 10;
constexpr double CommandTimeout = 30;
constexpr double KilobytesPerMegabyte = 1024;

MXModulePanel::Rules PanelRules()
{
    using enum MXModuleKind;
    return {MWDeviceConfig::LeastSecondRate, {Universal4, Universal10, DigitalInputs5V, FourWire, DigitalInputs24V}};
}

void StartRecording(const DriverCall& call)
{
    MWDeviceConfig& settings = MWDriver::SettingsOf(call.own);
    if (const OpenedDevice opened(call.index); opened)
        CleanupMWCard(call, settings);
    if (!SendUserCommand(call.index, "PS 0", {}, {.leastTimeout = CommandTimeout}))
        return;
    const WaitCursor waitCursor;
    if (const OpenedDevice opened(call.index); opened)
        WaitForMWRecording(call, settings);
}

bool ShowCommands(const DriverCall& call)
{
    const std::vector<CommandButton> buttons{
        {"Data acquisition:", 3854, "Start", "DS0", text::AcquisitionStart},
        {"Data acquisition:", 3856, "Stop", "DS1", text::AcquisitionStop},
        {"Computation:", 3841, "Start", "EX0", text::ComputationStart},
        {"Computation:", 3843, "Stop", "EX1", text::ComputationStop},
        {"Computation:", 3845, "Restart", "EX2", text::ComputationRestart},
        {"Computation:", 3846, "Clear", "EX3", text::ComputationClear},
        {.group = "Recording:", .id = 3853, .caption = "Start", .action = [&call] { StartRecording(call); }},
        {"Recording:", 3855, "Stop", "PS 1", text::MemoryStop},
        {"Alarm:", 3849, "Confirm", "AK0", text::RecorderAlarmAcknowledge},
    };
    return DeviceCommandsDialog("MW device commands", call.index, buttons, {.leastTimeout = CommandTimeout})
               .DoModal() == IdOk;
}

} // namespace

DialogMWDevice::DialogMWDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_oldUser(MWDriver::SettingsOf(device).user), m_oldPassword(MWDriver::SettingsOf(device).password),
      m_settings(MWDriver::SettingsOf(device)),
      m_mathChannels(m_settings.mathChannels > 0 ? m_settings.mathChannels : MWDeviceConfig::MostMathChannels)
{
    SetHelpContext(text::TopicMXMW.id);
    AddCommonFields(Body().Row());
    m_modules.emplace(Body().Group("Modules:"), m_settings, PanelRules(), readOnly);
    Form options = Body().Group("Options:");
    const Bound<bool> math{[this] { return m_settings.mathChannels > 0; },
                           [this](bool on) { m_settings.mathChannels = on ? m_mathChannels : 0; }};
    options.Check(IdMath, "Math", math).SetEnabled(!readOnly);
    options.Check(IdKeepRunning, "Do not send stop command at end of measurement", m_settings.keepsRunning);
    options.Check(IdNoKeyLock, "No key lock", m_settings.noKeyLock);

    AddButton(IdMemoryCard, "Memory card...", [this] { EditCardSettings(); });
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
    AddButton(IdReconstruct, "Reconstruct", [this] { Reconstruct(); }).SetEnabled(!readOnly);
    AddButton(IdInfo, "Info", [this] { ShowInfo(); });
    AddTestButton();
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DialogMWDevice::AddCommonFields(Form form)
{
    Form common = form.Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddInterfaceButton(common, {.kinds = InterfaceKind::Ethernet});
    AddCommentEdit(common, IdComment);
    Form security = form.Group("Security:");
    security.Edit(IdLogin, "Login:", m_settings.user).MaxLength(CredentialLength).SetEnabled(!readOnly);
    security.Password(IdPassword, "Password:", m_settings.password).MaxLength(CredentialLength).SetEnabled(!readOnly);
}

void DialogMWDevice::PrepareTest()
{
    if (readOnly)
        return;
    MWDeviceConfig& stored = MWDriver::SettingsOf(device);
    stored.user = m_settings.user;
    stored.password = m_settings.password;
}

std::optional<MWDeviceConfig> DialogMWDevice::ReadUnit()
{
    if (!SaveFields())
        return std::nullopt;
    PrepareTest();
    const WaitCursor waitCursor;
    return GetMWConfig(index, m_settings);
}

void DialogMWDevice::AutoDetect()
{
    const std::optional<MWDeviceConfig> unit = ReadUnit();
    if (!unit)
        return;
    const bool differs = !unit->HasSameModules(m_settings) || !unit->HasSameOutputs(m_settings) ||
                         unit->mathChannels != m_settings.mathChannels;
    if (!AskReceiveDeviceConfiguration(index, differs))
        return;
    m_settings = *unit;
    if (m_settings.mathChannels > 0)
        m_mathChannels = m_settings.mathChannels;
    FindControl<QCheckBox>(*this, IdMath)->setChecked(m_settings.mathChannels > 0);
    m_modules->Refresh();
}

void DialogMWDevice::Reconstruct()
{
    if (!IsStillFree(index) || !SaveFields())
        return;
    PrepareTest();
    const RecorderReply reply = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index, CommandTimeout);
        if (!opened)
            return RecorderReply();
        AskRecorder(index, "KI STOP1");
        return AskRecorder(index, "RS0");
    }();
    if (reply.IsAccepted())
        ServiceMessage(text::ReconstructionSuccessful);
    else if (reply.kind == RecorderReply::Kind::None)
        ServiceMessage(text::DeviceNotReady);
    else
        ServiceMessageText(FromCodePage(reply.FirstLine()));
}

void DialogMWDevice::ShowInfo()
{
    if (const std::optional<MWDeviceConfig> unit = ReadUnit())
        ServiceMessageText(Format(text::FirmwareAndSerial, unit->firmware, unit->serialNumber));
}

void DialogMWDevice::EditCardSettings()
{
    if (!SaveFields())
        return;
    PrepareTest();
    DialogMWCard(index, !readOnly, m_settings).DoModal();
}

void DialogMWDevice::StoreSettings()
{
    MWDeviceConfig& stored = MWDriver::SettingsOf(device);
    // A measurement is reading the rest.
    if (readOnly) {
        stored.TakeWhileMeasured(m_settings);
        return;
    }
    const auto state = [](bool on) { return LoadResourceText(on ? text::On : text::Off); };
    if (stored.cardBackup != m_settings.cardBackup)
        TheAuditTrail().LogProjectAction(
            AuditAction::DeviceBackupModeChanged, nullptr,
            {Format("%s: %s (%s)", device.name, state(m_settings.cardBackup), state(stored.cardBackup))});
    stored = m_settings;
    device.channels = stored.ChannelCount();
}

void DialogMWDevice::OnCancel()
{
    if (!readOnly) {
        MWDeviceConfig& stored = MWDriver::SettingsOf(device);
        stored.user = m_oldUser;
        stored.password = m_oldPassword;
    }
    DeviceDialog::OnCancel();
}

DialogMWCard::DialogMWCard(int deviceIndex, bool editable, MWDeviceConfig& settings)
    : XDialog("Memory card settings..."), m_index(deviceIndex), m_editable(editable)
{
    QStringList lengths;
    for (const char* length : MWDeviceConfig::FileLengths)
        lengths += length;
    Body().Check(IdBackup, "Write data to CF card", settings.cardBackup).SetEnabled(editable);
    Body().Choice(IdFileLength, "File size:", settings.fileLength, lengths).SetEnabled(editable);
    Form card = Body().Group("Memory card:");
    card.Display(IdStatus, "Status:");
    card.Display(IdTotal, "Total size:");
    card.Display(IdFree, "Free:");
    AddButton(IdFormat, "Format card...", [this] { FormatCard(); });
    ShowStatus();
}

void DialogMWCard::ShowStatus()
{
    const WaitCursor waitCursor;
    std::optional<MWCardSpace> space;
    bool records = false;
    if (const OpenedDevice opened(m_index); opened) {
        space = ReadMWCardSpace(m_index);
        records = space && GetMWStatus(m_index).Has(MWState::Recording);
    }
    const auto show = [this](int id, const QString& text) { FindControl<XStatic>(*this, id)->setText(text); };
    const auto size = [&space](int MWCardSpace::*kilobytes) {
        return space ? Format("%1.1f MB", *space.*kilobytes / KilobytesPerMegabyte) : QString();
    };
    show(IdStatus, space ? Format("%s  /  %s", text::Ok, records ? text::CardBackupActive : text::CardBackupInactive)
                         : LoadResourceText(text::NoCardAvailable));
    show(IdTotal, size(&MWCardSpace::totalKilobytes));
    show(IdFree, size(&MWCardSpace::freeKilobytes));
    FindControl<XButton>(*this, IdFormat)->setEnabled(m_editable && space);
}

void DialogMWCard::FormatCard()
{
    if (AskQuestion(text::ZelkMessage, text::CardWillBeErased) != REQ_CONFIRMED || !IsStillFree(m_index))
        return;
    const bool done = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(m_index, FormatTimeout);
        return opened && AskRecorder(m_index, "MF0").IsAccepted();
    }();
    ServiceMessage(done ? text::CardFormatted : text::OperationFailed);
    ShowStatus();
}

void RegisterMWDialogs()
{
    const std::vector<DeviceType> types{DeviceType::MW100};
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, types, [](const DriverCall& call) {
        call.block.texts.clear();
        return DialogMWDevice(call.index).DoModal() == IdOk;
    });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, types, ShowCommands);
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, types,
                         [](const DriverCall& call) { return EditMXSetup(call, ReadMWSetupFile, WriteMWSetupFile); });
}
