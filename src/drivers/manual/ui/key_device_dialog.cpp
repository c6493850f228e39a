#include "drivers/manual/ui/key_device_dialog.h"

#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/setup_data.h"
#include "drivers/manual/key_driver.h"
#include "drivers/manual/ui/key_channel_table.h"
#include "engine/devices/table/device_types.h"
#include "workbench/dialogs/devices/side_banner.h"

namespace {

constexpr char Title[] = "KEYDRV";
constexpr char TableTitle[] = "Channel settings:";
constexpr int MostChannels = 100;

bool EditSettings(const DriverCall& call)
{
    const auto mode = static_cast<DeviceDialogMode>(call.block.parameter);
    const KeyChannels shown = KeyDriver::SettingsOf(call.own).Get();
    DialogKeyDrv dialog(call.index, shown, mode);
    if (dialog.DoModal() != IdOk)
        return false;
    KeyDriver::StoreEditedChannels(call.index, dialog.Channels(), shown);
    return true;
}

void ShowWithoutDevice(const KeyChannels& channels, DeviceDialogMode mode)
{
    XDialog dialog(Title);
    SideBanner::Init(dialog, NoDevice);
    dialog.Body().Group(TableTitle).Add(DialogKeyDrv::IdTable, new KeyChannelTable(channels, mode));
    dialog.OkButton().SetVisible(false);
    dialog.DoModal();
}

/// Changes neither the file nor the device's channels.
bool ShowSetupFile(const DriverCall& call)
{
    const std::optional<QByteArray> data = ReadSetupData(call.block.fileName, DeviceType::KEYDRV);
    const DeviceDialogMode mode = call.block.parameter != 0 ? DeviceDialogMode::ViewOnly : DeviceDialogMode::Full;
    if (data && call.index < 0)
        ShowWithoutDevice(ParseKeyChannels(*data), mode);
    else if (data)
        DialogKeyDrv(call.index, ParseKeyChannels(*data), mode).DoModal();
    return true;
}

} // namespace

DialogKeyDrv::DialogKeyDrv(int deviceIndex, KeyChannels shown, DeviceDialogMode mode)
    : DeviceDialog(Title, deviceIndex, mode != DeviceDialogMode::Full)
{
    if (mode == DeviceDialogMode::Full && readOnly)
        mode = DeviceDialogMode::ValuesOnly;
    m_table = new KeyChannelTable(std::move(shown), mode);

    AddActiveCheck(Body(), IdActive);
    AddSpecifierCombo(Body(), IdSpecifier);
    const Bound<int> countPosition{[this] { return m_table->GetItemCount() - 1; }, [](int) {}};
    m_count = Body().Choice(IdChannelCount, "Channels:", countPosition, NumberTexts(1, MostChannels));
    m_count.SetEnabled(!readOnly).OnChange([this] { ChangeChannelCount(m_count->currentIndex() + 1); });
    AddCommentEdit(Body(), IdComment);

    Form group = Body().Group(TableTitle);
    group.Add(IdTable, m_table);
    Form buttons = group.Row();
    buttons.Button(IdLoad, "Load setup from file...", [this] { LoadSetup(); }).SetEnabled(!readOnly);
    buttons.Stretch();
    buttons.Button(IdSave, "Save setup to file...", [this] {
        if (HasOnlyNumbers())
            SaveSetupDataAs(index, FormatKeyChannels(Channels()));
    });
}

void DialogKeyDrv::OnOK()
{
    if (HasOnlyNumbers())
        DeviceDialog::OnOK();
}

bool DialogKeyDrv::HasOnlyNumbers()
{
    const std::optional<QString> wrong = m_table->FindWrongValue();
    return !wrong || Refuse(m_table, QString("\"%1\" is not a clear number.\nUse a decimal point, and nothing between "
                                             "the thousands.")
                                         .arg(*wrong));
}

const KeyChannels& DialogKeyDrv::Channels()
{
    return m_table->ReadBack();
}

void DialogKeyDrv::ChangeChannelCount(int count)
{
    KeyChannels list = Channels();
    list.resize(count);
    NameUnnamedChannels(list);
    m_table->SetChannels(std::move(list));
}

void DialogKeyDrv::LoadSetup()
{
    const QString path = ChooseSetupToLoad(DeviceType::KEYDRV);
    const std::optional<QByteArray> data = path.isEmpty() ? std::nullopt : ReadSetupData(path, DeviceType::KEYDRV);
    if (!data)
        return;
    m_table->SetChannels(ParseKeyChannels(*data));
    Load(m_count.State());
}

void RegisterKeyDriverDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::KEYDRV}, EditSettings);
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, {DeviceType::KEYDRV}, ShowSetupFile);
}
