#include "drivers/sms_receiver/ui/sms_device_dialog.h"

#include "common/numbers/number_scanner.h"
#include "common/prompts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/local_lines.h"
#include "drivers/kit/setup_data.h"
#include "drivers/sms_receiver/sms_driver.h"
#include "drivers/sms_receiver/ui/sms_list_ctrl.h"
#include "drivers/sms_receiver/ui/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr QSize ListSize(840, 180);
constexpr int PositionAndCountLength = 6;

} // namespace

DialogSMSDevice::DialogSMSDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::SMSDRV), deviceIndex), m_settings(SMSDriver::SettingsOf(device)),
      m_list(new SMSListCtrl(m_settings.channels, readOnly))
{
    Form common = Body().Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddCommentEdit(common, IdComment);
    AddInterfaceButton(common, {});
    Form options = Body().Group("Options:");
    options.Check(IdHoldValues, "Hold values, if no SMS data is available", m_settings.holdValues)
        .SetEnabled(!readOnly);
    options.Number(IdTimeoutHours, "Timeout message for not received SMS after", m_settings.timeoutHours)
        .Unit("hour(s)")
        .SetEnabled(!readOnly);

    Form channelSettings = Body().Group("Channel settings:");
    channelSettings.Add(IdList, m_list);
    m_list->setMinimumSize(ListSize);
    AddExchange({}, [this] { m_list->ReadBack(); });
    Form buttons = channelSettings.Row();
    buttons.Button(IdInsert, "Insert channels...", [this] { InsertChannels(); }).SetEnabled(!readOnly);
    buttons
        .Button(IdDelete, "Delete channels",
                [this] {
                    m_list->DeleteMarkedChannels();
                    UpdateRules();
                })
        .EnabledIf([this] { return !readOnly && !m_settings.channels.empty(); });
    buttons.Stretch();
    buttons.Button(IdLoad, "Load setup from file...", [this] { LoadSetup(); }).SetEnabled(!readOnly);
    buttons.Button(IdSave, "Save setup to file...", [this] { SaveSetup(); }).SetEnabled(!readOnly);
    AddTestButton();
}

void DialogSMSDevice::InsertChannels()
{
    const QByteArray answer =
        ShowInputWindow({text::InsertLinesAt, PositionAndCountLength}).value_or(QString()).toLatin1();
    if (answer.isEmpty())
        return;
    int position = 0;
    int count = 1;
    ScanNumbers(answer, position, count);
    m_list->InsertChannels(position - 1, count);
    UpdateRules();
}

void DialogSMSDevice::LoadSetup()
{
    const QString path = ChooseSetupToLoad(device.type);
    const std::optional<QByteArray> data = path.isEmpty() ? std::nullopt : ReadSetupData(path, device.type);
    if (!data)
        return;
    LocalLinesReader reader(*data);
    m_settings = {};
    m_settings.Read(reader);
    m_list->Fill();
    LoadFields();
}

void DialogSMSDevice::SaveSetup()
{
    if (SaveFields())
        SaveSetupDataAs(index, FormatLocalLines(m_settings));
}

void DialogSMSDevice::StoreSettings()
{
    // A measurement is reading the settings.
    if (readOnly)
        return;
    SMSDeviceSettings& stored = SMSDriver::SettingsOf(device);
    const bool isChanged = FormatLocalLines(stored) != FormatLocalLines(m_settings);
    stored = m_settings;
    device.channels = static_cast<int>(stored.channels.size());
    if (isChanged && TheAuditTrail().IsActive())
        ArchiveSetupData(index, FormatLocalLines(stored));
}

void RegisterSMSDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::SMSDRV},
                         [](const DriverCall& call) { return DialogSMSDevice(call.index).DoModal() == IdOk; });
}
