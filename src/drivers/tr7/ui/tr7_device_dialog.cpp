#include "drivers/tr7/ui/tr7_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/texts.h"
#include "drivers/tr7/tr7_driver.h"
#include "drivers/tr7/tr7_logger.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int SerialNumberLength = 12;
constexpr int Intervals[] = {1, 2, 5, 10, 15, 20, 30, 60, 120, 300, 600, 900, 1800, 3600};

/// The position of the chosen interval; -1 when cancelled.
int ChooseInterval(int present)
{
    QStringList entries;
    for (const int interval : Intervals)
        entries += QString::number(interval);
    return RunSelectionWindow(entries, text::InputNewValue,
                              std::max(static_cast<int>(entries.indexOf(QString::number(present))), 0));
}

} // namespace

DialogTR7Device::DialogTR7Device(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex), m_oldSerialNumber(device.serial),
      m_serialNumber(device.serial), m_settings(TR7Driver::SettingsOf(device))
{
    Form settings = Body().Group("Device settings:");
    Form switches = settings.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(settings, IdSpecifier);
    AddInterfaceButton(settings, {.kinds = InterfaceKind::Ethernet, .portEditable = true});
    AddCommentEdit(settings, IdComment);
    settings.Edit(IdSerialNumber, "Serial number:", m_serialNumber).MaxLength(SerialNumberLength).SetEnabled(!readOnly);
    settings.Check(IdSerialChannel, "Use last three bytes of serial number as channel value", m_settings.serialChannel)
        .SetEnabled(!readOnly);
    settings.Button(IdChangeInterval, "Change sample rate and (re)start recording...", [this] { ChangeInterval(); })
        .SetEnabled(!readOnly);
    m_channels = Body().Group("Channels:").Label(" ", IdChannels);
    ShowChannels();
    AddButton(IdTest, "Test device", [this] { TestLogger(); }).SetEnabled(!readOnly);
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogTR7Device::ShowChannels()
{
    QStringList channels;
    for (const TR7ChannelInfo& channel : m_settings.channels)
        channels += Format("%s: %s", channel.name, TR7KindName(channel.kind));
    m_channels->setText(channels.join("   "));
}

void DialogTR7Device::PrepareTest()
{
    device.serial = m_serialNumber;
}

void DialogTR7Device::TestLogger()
{
    if (!SaveFields())
        return;
    if (m_serialNumber.isEmpty())
        return ServiceMessageText(LoadResourceText(text::SerialNumber) + "!");
    PrepareTest();
    CheckDeviceCommunication(index, TestReport::Always);
}

void DialogTR7Device::AutoDetect()
{
    if (!SaveFields())
        return;
    PrepareTest();
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const std::optional<TR7Information> found = [this] {
        const WaitCursor waitCursor;
        return ReadTR7Information(index);
    }();
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    if (!AskReceiveDeviceConfiguration(index, !m_settings.HasSameChannels(found->channels)))
        return;
    m_settings.interval = std::max(found->interval, 1);
    m_settings.channels = found->channels;
    ShowChannels();
}

void DialogTR7Device::ChangeInterval()
{
    if (const GapDownloader* const gaps = GapDownloader::Of(device.type); gaps && gaps->HasGaps(index))
        return ServiceMessage(text::AutomaticDownloadRunning);
    if (!SaveFields() || AskQuestion(text::ZelkMessage, text::DeviceBufferWillBeCleared) != REQ_CONFIRMED)
        return;
    PrepareTest();
    const std::optional<TR7Information> present = ReadTR7Information(index);
    const int choice = ChooseInterval(present ? present->interval : 0);
    if (choice < 0)
        return;
    const WaitCursor waitCursor;
    AskTR7(index, TR7Command::StopRecording);
    if (StartTR7Recording(index, Intervals[choice]) != TR7Start::Started)
        ServiceMessage(text::OperationFailed);
}

void DialogTR7Device::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    TR7Driver::SettingsOf(device) = m_settings;
    device.serial = m_serialNumber;
    device.channels = m_settings.ChannelCount();
}

void DialogTR7Device::OnCancel()
{
    if (!readOnly)
        device.serial = m_oldSerialNumber;
    DeviceDialog::OnCancel();
}

void RegisterTR7Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::TR7},
                         [](const DriverCall& call) { return DialogTR7Device(call.index).DoModal() == IdOk; });
}
