#include "drivers/opc_da/ui/opc_da_device_dialog.h"

#include "common/connector.h"
#include "common/numbers/number_text.h"
#include "common/system/program_state.h"
#include "drivers/opc/texts.h"
#include "drivers/opc_da/opc_da_driver.h"
#include "drivers/opc_da/ui/opc_da_channel_dialog.h"
#include "drivers/opc_da/ui/texts.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_client.h"

namespace {

constexpr int DialogWidth = 520;
constexpr int ComputerNameLength = 200;
constexpr int DelayLength = 4;
constexpr int DelayWidth = 6;

Bound<int> Location(Flags<OPCServerFlag>& flags)
{
    return {[&flags] { return int{flags.Has(OPCServerFlag::Remote)}; },
            [&flags](int position) { flags.Assign(OPCServerFlag::Remote, position != 0); }};
}

} // namespace

OPCDeviceDialog::OPCDeviceDialog(int deviceIndex, DeviceCommandBlock& command)
    : DeviceDialog(GetDeviceTypeName(DeviceType::OPC), deviceIndex), m_command(command),
      m_settings(OPCDriver::SettingsOf(device)), m_oldAccess(m_settings.access),
      m_restartDelay(FloatToString(static_cast<float>(m_settings.access.restartDelay)))
{
    NumberRows(m_settings.readItems);
    NumberRows(m_settings.writeItems);
    SetHelpContext(text::TopicOpc.id);
    SetInitialSize(DialogWidth);
    Form general = Body().Group("General settings:");
    Form switches = general.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(general, IdSpecifier);
    AddCommentEdit(general, IdComment);
    AddServerSettings(Body().Group("OPC server:"));
    AddOptions(Body().Group("Options:"));
    AddTestButton();
}

void OPCDeviceDialog::AddServerSettings(Form form)
{
    form.Display(IdServerName, "Server:", m_settings.access.serverName);
    const auto location = form.Radios("Location:", Location(m_settings.access.flags),
                                      {{IdLocal, "Local"}, {IdRemote, "Remote:"}}, Qt::Horizontal);
    location.SetEnabled(!readOnly);
    form.Edit(IdRemoteComputer, "Computer:", m_settings.access.remoteComputer)
        .MaxLength(ComputerNameLength)
        .EnabledIf([this, location] { return !readOnly && location->Index() == 1; });
    m_channelCount = form.Display(IdChannelCount, "Channels:", QString::number(channels));
    form.Beside(m_channelCount)
        .Button(
            IdChannelConfiguration, "Channel configuration", [this] { OnChannelConfiguration(); }, Icon::Channel);
}

void OPCDeviceDialog::AddOptions(Form form)
{
    AddSamplingButton(form.Beside(AddTimeoutEdit(form)));
    const auto delay = form.Edit(IdRestartDelay, "Server restart delay time:", m_restartDelay)
                           .MaxLength(DelayLength)
                           .Width(DelayWidth)
                           .Unit("s");
    const bool isServerLost = device.serverLost || device.lastStatus == DEV_STATUS_ERROR;
    form.Beside(delay)
        .Button(
            IdReconnect, "Reconnect server", [this] { OnReconnect(); }, Icon::Refresh)
        .SetEnabled(IsDeviceInUse(index) && isServerLost);
}

void OPCDeviceDialog::OnChannelConfiguration()
{
    if (!SaveFields())
        return;
    OPCChannelDialog dialog(index, m_settings, readOnly);
    if (dialog.DoModal() != IdOk)
        return;
    m_settings = dialog.Settings();
    m_channelCount->setText(QString::number(m_settings.readItems.size()));
}

void OPCDeviceDialog::OnReconnect()
{
    if (IsServiceClient())
        Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_START_OPC_BROWSE,
                                                     {.value = index});
    else if (device.inUse)
        Connected<OpcReconnection>().OPCStartReconnect(index);
    else
        return;
    EndDialog(IdOk);
}

void OPCDeviceDialog::PrepareTest()
{
    OPCDriver::SettingsOf(device).access = m_settings.access;
}

MovedRows OPCDeviceDialog::FindMovedRows() const
{
    const OPCDeviceSettings& stored = OPCDriver::SettingsOf(device);
    return {
        FollowRows(ItemIdsOf(stored.readItems), ItemIdsOf(m_settings.readItems), FormerRowsOf(m_settings.readItems)),
        FollowRows(ItemIdsOf(stored.writeItems), ItemIdsOf(m_settings.writeItems), FormerRowsOf(m_settings.writeItems)),
        {}};
}

DeviceDialog::OutputTargets OPCDeviceDialog::FindOutputTargets() const
{
    const bool isSameServer = m_settings.access.classId == m_oldAccess.classId &&
                              m_settings.access.remoteComputer == m_oldAccess.remoteComputer;
    return {ItemIdsOf(OPCDriver::SettingsOf(device).writeItems),
            isSameServer ? ItemIdsOf(m_settings.writeItems) : QStringList()};
}

void OPCDeviceDialog::StoreSettings()
{
    StoreTimeout();
    OPCDeviceSettings& stored = OPCDriver::SettingsOf(device);
    m_settings.access.restartDelay = std::clamp(ParseFloatValue(m_restartDelay), 0.0, OPCServerAccess::MaxRestartDelay);
    if (readOnly) {
        stored.TakeWhileMeasured(m_settings);
        return;
    }
    const bool isModified = ItemIdsOf(stored.readItems) != ItemIdsOf(m_settings.readItems) ||
                            ItemIdsOf(stored.writeItems) != ItemIdsOf(m_settings.writeItems) ||
                            stored.invalidData != m_settings.invalidData;
    if (m_command.logChanges && isModified)
        m_command.texts += LoadResourceText(text::ChannelConfigurationModified);
    stored = m_settings;
    device.channels = static_cast<int>(m_settings.readItems.size());
}

void OPCDeviceDialog::OnCancel()
{
    if (!readOnly)
        OPCDriver::SettingsOf(device).access = m_oldAccess;
    DeviceDialog::OnCancel();
}
