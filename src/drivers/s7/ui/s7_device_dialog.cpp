#include "drivers/s7/ui/s7_device_dialog.h"

#include "common/numbers/number_text.h"
#include "common/system/program_folders.h"
#include "drivers/kit/setup_data.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/channel_files.h"
#include "drivers/s7/s7_driver.h"
#include "drivers/s7/ui/s7_list_ctrl.h"
#include "drivers/s7/ui/texts.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/lists/texts.h"
#include "toolkit/style/icons.h"

#include <QTabWidget>

namespace {

constexpr QSize ListSize(930, 220);
constexpr int HighestSlot = 31;
constexpr int PositionLength = 5;

} // namespace

DialogS7Device::DialogS7Device(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::S7), deviceIndex), m_oldSettings(S7Driver::SettingsOf(device)),
      m_settings(m_oldSettings)
{
    NumberRows(m_settings.readChannels);
    NumberRows(m_settings.writeChannels);
    SetHelpContext(text::TopicS7.id);
    Form top = Body().Row();
    AddCommonSettings(top.Group("Device"));
    AddConnection(top.Group("Connection"));
    AddLists(Body().Group("Channel settings:"));
    AddTrigger(Body().Group("Trigger actions:"));
    AddTestButton();
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DialogS7Device::AddCommonSettings(Form form)
{
    Form switches = form.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(form, IdSpecifier);
    AddCommentEdit(form, IdComment);
    AddSamplingButton(form);
}

void DialogS7Device::AddConnection(Form form)
{
    using enum InterfaceKind;
    AddInterfaceButton(form, {.kinds = {Rs485, Ethernet, Usb}});
    Form settings = form.EnabledIf([this] { return !readOnly; });
    const auto onNetwork = [this] { return IsOnNetwork(); };
    const auto type =
        settings.Choice(IdCpuType, "Type:", m_settings.cpuType, {"S7-300", "S7-400", "S7-1200", "S7-1500"});
    settings.Number(IdCpuSlot, "CPU slot:", m_settings.cpuSlot).Range(0, HighestSlot);
    settings.Choice(IdProtocol, "Protocol:", m_settings.protocol, {"TCPIP", "NetLink", "NetLinkPro"})
        .VisibleIf(onNetwork);
    settings.Number(IdMpiAddress, "MPI address:", m_settings.mpiAddress).Range(0, LastStation);
    settings
        .Choice(IdBaudRate, "Baud rate:", m_settings.baudRate,
                {"Auto", "9,6", "19,2", "45,45", "93,74", "*187,5", "500", "1500", "3000", "6000", "12000"})
        .Unit("kBaud")
        .VisibleIf(onNetwork);
    settings.Edit(IdOwnAddress, "IP address of own network adapter (optional):", m_settings.ownAddress)
        .VisibleIf([type] { return type->currentIndex() == static_cast<int>(S7CpuType::S7_1500); });
}

void DialogS7Device::AddLists(Form form)
{
    using enum S7ListCtrl::Direction;
    m_tabs = form.Add(IdTabs, new QTabWidget);
    m_readList = new S7ListCtrl(Read, m_settings.readChannels, readOnly);
    m_writeList = new S7ListCtrl(Write, m_settings.writeChannels, readOnly);
    SetControlId(*m_readList, IdReadList);
    SetControlId(*m_writeList, IdWriteList);
    m_readList->setMinimumSize(ListSize);
    m_tabs->addTab(m_readList, LoadResourceText(text::ReadChannelsTab));
    m_tabs->addTab(m_writeList, LoadResourceText(text::WriteChannelsTab));
    const auto takeEdits = [this] {
        m_readList->ApplyListEdits();
        m_writeList->ApplyListEdits();
    };
    AddExchange({}, takeEdits);
    connect(m_tabs, &QTabWidget::currentChanged, SignalContext(), [=, this] {
        takeEdits();
        UpdateRules();
    });
    AddListButtons(form.Row());
}

void DialogS7Device::AddListButtons(Form form)
{
    const auto change = [this](const std::function<void()>& action) {
        return [this, action] {
            VisibleList().ApplyListEdits();
            action();
            UpdateRules();
        };
    };
    form.Button(IdInsert, "Insert channels...", change([this] { VisibleList().InsertChannels(); }))
        .SetEnabled(!readOnly);
    form.Button(IdImport, "Import channels...", change([this] { ImportChannels(); })).SetEnabled(!readOnly);
    form.Button(IdDelete, "Delete channels", change([this] { VisibleList().RemoveMarked(); })).EnabledIf([this] {
        return !readOnly && VisibleList().ItemCount() > 0;
    });
    form.Stretch();
    form.Button(IdLoad, "Load setup from file...", change([this] { LoadSetup(); })).SetEnabled(!readOnly);
    form.Button(IdSave, "Save setup to file...", [this] { SaveSetup(); });
}

void DialogS7Device::AddTrigger(Form form)
{
    const Field<XEdit> script = form.Edit(IdScript, "Run script:", m_settings.triggerScript).SetEnabled(!readOnly);
    form.Beside(script)
        .BrowseButton(IdBrowseScript,
                      [script] {
                          if (const QString path = SelectScriptFile(); !path.isEmpty())
                              script->setText(path);
                      })
        .SetEnabled(!readOnly);
}

S7ListCtrl& DialogS7Device::VisibleList() const
{
    return m_tabs->currentWidget() == m_writeList ? *m_writeList : *m_readList;
}

bool DialogS7Device::IsOnNetwork() const
{
    return device.interfaceType == InterfaceType::ETHERNET;
}

void DialogS7Device::ImportChannels()
{
    const QString path = SelectFile(GetProgramFolders().imports, "Seq-Files", "seq");
    if (path.isEmpty())
        return;
    const QString answer = ShowInputWindow({text::InsertPosition, PositionLength}).value_or("");
    if (answer.isEmpty())
        return;
    if (const std::optional<QByteArray> content = ReadChannelFile(path))
        VisibleList().Insert(LeadingInt(answer) - 1, WithUnknownRows(ParseS7Sequence(*content)));
}

void DialogS7Device::LoadSetup()
{
    const QString path = ChooseSetupToLoad(DeviceType::S7);
    const std::optional<QByteArray> data = path.isEmpty() ? std::nullopt : ReadSetupData(path, DeviceType::S7);
    if (!data)
        return;
    m_settings = {};
    LocalLinesReader reader(*data);
    m_settings.Read(reader);
    m_settings.readChannels = WithUnknownRows(m_settings.readChannels);
    m_settings.writeChannels = WithUnknownRows(m_settings.writeChannels);
    m_readList->Fill();
    m_writeList->Fill();
    LoadFields();
}

void DialogS7Device::SaveSetup()
{
    if (!SaveFields())
        return;
    LocalLinesWriter writer;
    m_settings.Write(writer);
    SaveSetupDataAs(index, writer.Bytes());
}

bool DialogS7Device::CheckInterface()
{
    return (IsOnNetwork() && m_settings.protocol != S7Protocol::TcpIp) || CheckInterfaceConflicts(index);
}

MovedRows DialogS7Device::FindMovedRows() const
{
    const auto variablesOf = [](const S7Channels& channels) {
        QStringList variables;
        for (const S7ChannelInfo& channel : channels) {
            // A byte is not its first bit.
            const int bit = channel.type == S7DataType::Bit ? channel.bitOrLength : -1;
            variables += Format("%d.%d.%d.%d %s", channel.area, channel.dataBlock, channel.address, bit, channel.tag);
        }
        return variables;
    };
    // A test has written the new lists into the record, but outputs are switched off by the old ones.
    S7Driver::SettingsOf(device) = m_oldSettings;
    return {FollowRows(variablesOf(m_oldSettings.readChannels), variablesOf(m_settings.readChannels),
                       FormerRowsOf(m_settings.readChannels)),
            FollowRows(variablesOf(m_oldSettings.writeChannels), variablesOf(m_settings.writeChannels),
                       FormerRowsOf(m_settings.writeChannels)),
            {}};
}

DeviceDialog::OutputTargets DialogS7Device::FindOutputTargets() const
{
    const auto targetsOf = [](const S7Channels& channels) {
        QStringList targets;
        for (const S7ChannelInfo& channel : channels) {
            const int bit = channel.type == S7DataType::Bit ? channel.bitOrLength : -1;
            targets += Format("%d.%d.%d.%d", channel.area, channel.dataBlock, channel.address, bit);
        }
        return targets;
    };
    return {targetsOf(m_oldSettings.writeChannels), targetsOf(m_settings.writeChannels)};
}

void DialogS7Device::StoreSettings()
{
    if (readOnly)
        return;
    S7Driver::SettingsOf(device) = m_settings;
    device.channels = static_cast<int>(m_settings.readChannels.size());
}

void DialogS7Device::PrepareTest()
{
    if (!readOnly)
        S7Driver::SettingsOf(device) = m_settings;
}

void DialogS7Device::OnCancel()
{
    if (!readOnly)
        S7Driver::SettingsOf(device) = m_oldSettings;
    DeviceDialog::OnCancel();
}
