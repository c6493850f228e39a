#include "drivers/kit/ui/device_dialog.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "drivers/kit/management/switching_off.h"
#include "drivers/kit/ui/texts.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/io_lists/io_lists.h"
#include "workbench/dialogs/devices/side_banner.h"
#include "workbench/texts.h"

namespace {

constexpr int CommentLength = 50;
constexpr int ChannelCountDigits = 3;
constexpr int NumberWidth = 8;
constexpr int TimeoutLength = 4;
constexpr int TimeoutWidth = 6;

/// A text that is no number leaves the value as it was.
Bound<QString> LenientNumber(float& value)
{
    return {[&value] { return FloatToString(value); },
            [&value](const QString& typed) {
                bool isNumber = true;
                if (const double number = ParseFloatValue(typed, &isNumber); isNumber)
                    value = static_cast<float>(number);
            }};
}

/// Keeps the value by which a driver asks for it.
Bound<bool> OpenOnDemandSwitch(DeviceCommonSettings& settings)
{
    return {[&settings] { return settings.openOnDemand != 0; },
            [&settings](bool on) { settings.openOnDemand = on ? std::max(settings.openOnDemand.load(), 1) : 0; }};
}

} // namespace

DeviceDialog::DeviceDialog(const UiText& title, int deviceIndex, bool viewOnly)
    : XDialog(title), index(deviceIndex), device(GetDevice(index)), readOnly(viewOnly || IsDeviceInUse(index)),
      channels(device.channels), m_oldInterface(GetDeviceInterfaceSettings(index)),
      m_oldSuspension(device.EffectiveSuspendMode()), m_active(device.active),
      m_suspended(m_oldSuspension != SuspendMode::Running), m_specifierPosition(device.specifier - 1),
      m_comment(device.comment), m_sampling(device.autoRun)
{
    SetHelpContext(text::TopicDeviceConfiguration.id); // unless the device has a topic of its own
    SideBanner::Init(*this, index);
}

Field<QCheckBox> DeviceDialog::AddActiveCheck(Form form, int id)
{
    return form.Check(id, "Active", m_active).SetEnabled(!readOnly);
}

void DeviceDialog::AddSuspendCheck(Form form)
{
    form.Check(IdSuspend, "Suspend (No device access)", m_suspended);
}

void DeviceDialog::AddSpecifierCombo(Form form, int id)
{
    form.Choice(id, "Specifier:", m_specifierPosition, DeviceSpecifierTexts()).SetEnabled(!readOnly);
}

void DeviceDialog::AddCommentEdit(Form form, int id)
{
    form.Edit(id, "Comment:", m_comment).MaxLength(CommentLength);
}

void DeviceDialog::AddCommonFields(Form form, int idActive, int idSpecifier, int idComment,
                                   const InterfaceOptions& options)
{
    Form switches = form.Row();
    AddActiveCheck(switches, idActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(form, idSpecifier);
    AddInterfaceButton(form, options);
    AddCommentEdit(form, idComment);
}

Field<XEdit> DeviceDialog::AddChannelCountEdit(Form form, int id, int maximum)
{
    const Bound<QString> count{
        [this] { return QString::number(channels); },
        [this, maximum](const QString& typed) { channels = ParseIntValue(typed, nullptr, 0, maximum); }};
    return form.Edit(id, "Channels:", count).MaxLength(ChannelCountDigits).Width(NumberWidth).SetEnabled(!readOnly);
}

Field<XEdit> DeviceDialog::AddTimeoutEdit(Form form)
{
    m_timeout = FloatToString(static_cast<float>(device.timeout));
    const auto timeout = form.Edit(IdTimeout, "Timeout:", m_timeout);
    const auto isNumber = [timeout] {
        bool valid = true;
        ParseFloatValue(timeout->text(), &valid);
        return valid;
    };
    return timeout.MaxLength(TimeoutLength).Width(TimeoutWidth).Unit("s").Check(isNumber, text::InvalidInput);
}

void DeviceDialog::StoreTimeout()
{
    device.timeout = ParseFloatValue(m_timeout);
}

void DeviceDialog::AddInterfaceButton(Form form, const InterfaceOptions& options)
{
    const auto edit = [this, options] {
        const InterfaceType before = device.interfaceType;
        EditDeviceInterface(index, options);
        InitNetworkDevice(index);
        OnInterfaceEdited(before);
        FindControl<XButton>(*this, IdInterface)->setText(FormatDeviceInterface(device));
        UpdateRules();
    };
    form.Button(IdInterface, FormatDeviceInterface(device), edit, Icon::Interface);
}

Field<XButton> DeviceDialog::AddSamplingButton(Form form)
{
    return form.Button(IdSampling, "Sampling settings...",
                       [this] { DialogDeviceSamplingSettings(m_sampling, index).DoModal(); });
}

void DeviceDialog::AddTestButton(const UiText& caption)
{
    AddButton(IdTest, caption, [this] {
        if (!SaveFields())
            return;
        PrepareTest();
        CheckDeviceCommunication(index, TestReport::Always);
    }).SetEnabled(!readOnly || (IsDeviceInUse(index) && CanEditDeviceSettings(index)));
}

bool DeviceDialog::CheckSpecifierAs(DeviceType type) const
{
    const DeviceType before = std::exchange(device.type, type);
    const bool isUnique = CheckSpecifierUnique(index, m_specifierPosition + 1);
    device.type = before;
    return isUnique;
}

/// Their names stay, and would switch something else from now on.
QStringList DeviceDialog::RedirectedOutputs() const
{
    const auto [stored, edited] = FindOutputTargets();
    QStringList names;
    for (const DigitalOutputInfo& output : DigitalOutputList()) {
        if (output.deviceIndex == index && stored.value(output.outputNumber) != edited.value(output.outputNumber))
            names += output.name;
    }
    return names;
}

/// Where they are now: the interface's own dialog has changed the record already.
bool DeviceDialog::SwitchOutputsOff(const RowMove& move)
{
    if (readOnly || !IsConfiguredDevice(index))
        return true;
    const DeviceInterfaceSettings edited = GetDeviceInterfaceSettings(index);
    if (edited == m_oldInterface && m_active && m_specifierPosition + 1 == device.specifier)
        return move.SwitchOutputsOff(RedirectedOutputs());
    SetDeviceInterfaceSettings(index, m_oldInterface);
    const bool mayGoOn = move.SwitchOutputsOff(DigitalOutputsOf(index));
    SetDeviceInterfaceSettings(index, edited);
    return mayGoOn;
}

bool DeviceDialog::OnValidate()
{
    if (!readOnly && IsDeviceInUse(index))
        return Refuse(OkButton(), "A measurement has started with this device. Its settings cannot be changed now.");
    if (m_active && !(CheckSpecifierUnique(index, m_specifierPosition + 1) && CheckInterface()))
        return false;
    // A new device has no projects yet.
    const RowMove move(index, readOnly || !IsConfiguredDevice(index) ? MovedRows() : FindMovedRows());
    if (!move.Confirm() || !SwitchOutputsOff(move))
        return false;
    // A measurement may be reading the record.
    if (device.comment != m_comment)
        device.comment = m_comment;
    device.autoRun = m_sampling;
    device.active = m_active;
    device.specifier = m_specifierPosition + 1;
    device.channels = channels;
    FormatDeviceName(device);
    StoreSettings();
    move.Apply();
    StoreSuspension();
    return true;
}

void DeviceDialog::StoreSuspension()
{
    const SuspendMode wanted = m_suspended ? SuspendMode::Skipped : SuspendMode::Running;
    if (wanted == m_oldSuspension)
        return;
    // Only with this command does the driver of a new device say that it can be suspended.
    if (!IsConfiguredDevice(index))
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    SuspendDevice(index, wanted, {.save = true});
}

void DeviceDialog::OnCancel()
{
    SetDeviceInterfaceSettings(index, m_oldInterface);
    XDialog::OnCancel();
}

bool IsStillFree(int deviceIndex)
{
    const bool isFree = !IsDeviceInUse(deviceIndex);
    if (!isFree)
        ServiceMessageText("A measurement has started with this device.");
    return isFree;
}

DialogDeviceSamplingSettings::DialogDeviceSamplingSettings(DeviceCommonSettings& settings, int deviceIndex)
    : XDialog("Settings for device sampling")
{
    const bool inUse = deviceIndex >= 0 && IsDeviceInUse(deviceIndex);
    Form sampling = Body().Group("Sampling");
    const auto mode = sampling.Radios({}, settings.autoRunMode,
                                      {{IdTriggered, "Triggered by project (with project sample rate)"},
                                       {IdAutorun, "Autorun (Samples data as fast as possible)"},
                                       {IdFixedRate, "Fix sample rate [s]:"}});
    mode.SetEnabled(!inUse);
    sampling.Edit(IdRate, {}, LenientNumber(settings.autoRunInterval)).Width(NumberWidth);

    const auto runsByItself = [mode] { return mode->Index() != static_cast<int>(AutoRunMode::Off); };
    const Bound<int> fromProgramStart{
        [&settings] { return int{settings.runsWithoutProject && settings.autoRunMode != AutoRunMode::Off}; },
        [&settings](int position) { settings.runsWithoutProject = position != 0; }};
    const auto activation = Body()
                                .Group("Activation")
                                .Radios({}, fromProgramStart,
                                        {{IdWithProject, "Run device with project start / stop"},
                                         {IdFromProgramStart, "Run device from start of ZELK"}});
    activation.EnabledIf(runsByItself);
    activation->Button(1)->setEnabled(!inUse);
    mode.OnChange([=] {
        if (!runsByItself())
            activation->SetIndex(0);
    });

    Body().Check(IdSingleProject, "Use device in only one project", settings.singleProject);
    Body()
        .Check(IdOpenEachScan, "Open/Close connection with every scan", OpenOnDemandSwitch(settings))
        .SetEnabled(!inUse);
}
