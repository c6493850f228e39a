#include "drivers/modbus/ui/modbus_device_dialog.h"

#include "common/numbers/number_text.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/setup_data.h"
#include "drivers/kit/texts.h"
#include "drivers/modbus/modbus_driver.h"
#include "drivers/modbus/ui/modbus_list_ctrl.h"
#include "drivers/modbus/ui/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/startup/startup_settings.h"
#include "workbench/dialogs/devices/side_banner.h"

#include <QTabWidget>

namespace {

constexpr int LongestWait = 10000;
constexpr int FirstSerialRegister = 30001;
constexpr double ShortestSamplePeriod = 0.1;
constexpr double LongestSamplePeriod = 1.0;
constexpr int SamplePeriodsPerTimeout = 10;
constexpr int RegisterWidth = 8;
constexpr QSize ListSize(700, 170);
constexpr char SwapWordsLabel[] = "Swap 16bit words in 32bit data";

bool IsFifoOffered()
{
    return Startup()->deviceMode.Has(DeviceMode::ModbusFifoMode);
}

QStringList SerialFormatTexts()
{
    constexpr int FewestBytes = 4;
    constexpr int MostBytes = 16;
    QStringList texts = {"No serial number", "S/N Int32", "S/N Int32 swap"};
    for (const char* kind : {"string", "binary"}) {
        for (int bytes = FewestBytes; bytes <= MostBytes; bytes += 2)
            texts += Format("S/N %s %d bytes", kind, bytes);
    }
    return texts;
}

/// Tells the user when the file cannot be used.
std::optional<ModbusSettings> ReadSetupFile(const QString& path)
{
    const std::optional<QByteArray> data = ReadSetupData(path, DeviceType::MODBUS);
    if (!data)
        return std::nullopt;
    ModbusSettings settings;
    LocalLinesReader reader(*data);
    settings.Read(reader);
    return settings;
}

void ShowWithoutDevice(ModbusSettings setup)
{
    using enum ModbusListCtrl::Direction;
    XDialog dialog("Modbus");
    SideBanner::Init(dialog, NoDevice);
    QTabWidget* tabs = dialog.Body().Add(DialogModbusDevice::IdTabs, new QTabWidget);
    const auto addList = [&](int id, ModbusListCtrl* list, const Text& caption) {
        SetControlId(*list, id);
        list->setMinimumSize(ListSize);
        tabs->addTab(list, LoadResourceText(caption));
    };
    addList(DialogModbusDevice::IdReadList, new ModbusListCtrl(Read, setup.readList, true), text::ReadChannelsTab);
    addList(DialogModbusDevice::IdWriteList, new ModbusListCtrl(Write, setup.writeList, true), text::WriteChannelsTab);
    dialog.Body().Check(NoId, SwapWordsLabel, setup.swapWords).SetEnabled(false);
    dialog.OkButton().SetVisible(false);
    dialog.DoModal();
}

bool ShowSetupFile(const DriverCall& call)
{
    const std::optional<ModbusSettings> setup = ReadSetupFile(call.block.fileName);
    if (call.index < 0) {
        if (setup)
            ShowWithoutDevice(*setup);
        return false;
    }
    const bool viewOnly = static_cast<DeviceDialogMode>(call.block.parameter) != DeviceDialogMode::Full;
    return setup && DialogModbusDevice(call.index, *setup, viewOnly).DoModal() == IdOk;
}

} // namespace

DialogModbusDevice::DialogModbusDevice(int deviceIndex)
    : DialogModbusDevice(deviceIndex, ModbusDriver::SettingsOf(GetDevice(deviceIndex)), false)
{
    m_showsSetupFile = false;
}

DialogModbusDevice::DialogModbusDevice(int deviceIndex, const ModbusSettings& setup, bool viewOnly)
    : DeviceDialog("Modbus", deviceIndex, viewOnly), m_oldSettings(ModbusDriver::SettingsOf(device)), m_settings(setup)
{
    NumberRows(m_settings.readList);
    NumberRows(m_settings.writeList);
    m_settings.rtu |= !IsOnNetwork();
    Form top = Body().Row();
    AddCommonSettings(top.Group("Device"));
    AddProtocol(top.Group("Interface"));
    AddLists(Body());
    AddOptions(Body().Row());
    AddTestButton();
}

void DialogModbusDevice::AddCommonSettings(Form form)
{
    Form switches = form.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(form, IdSpecifier);
    AddCommentEdit(form, IdComment);
    // One that runs from the start of the program can only be stopped here.
    AddSamplingButton(form).EnabledIf([this] { return !readOnly || !m_showsSetupFile; });
}

void DialogModbusDevice::AddProtocol(Form form)
{
    AddInterfaceButton(form, {.kinds = {InterfaceKind::Rs232, InterfaceKind::Rs485, InterfaceKind::Ethernet}});
    const auto onNetwork = [this] { return IsOnNetwork(); };
    const auto editable = [this] { return !readOnly; };
    m_unit = form.Choice(IdUnit, "Device address:", device.secAddress, NumberTexts(0, LastStation));
    // That of an RS485 line belongs to the interface.
    const auto isOwnSetting = [this] { return device.interfaceType != InterfaceType::RS422A; };
    m_unit.VisibleIf(isOwnSetting).EnabledIf(editable).OnChange([this] {
        if (m_unit->currentIndex() >= 0)
            device.secAddress = m_unit->currentIndex();
    });
    m_protocol =
        form.Radios("Protocol:", m_settings.rtu, {{IdTcp, "Modbus-TCP"}, {IdRtu, "Modbus-RTU"}}, Qt::Horizontal);
    m_protocol.VisibleIf(onNetwork).EnabledIf(editable);
    if (!IsFifoOffered())
        return;
    const Bound<QString> period{[this] { return Format("%gs", m_settings.samplePeriod); },
                                [this](const QString& typed) {
                                    m_settings.samplePeriod = static_cast<float>(
                                        std::clamp(ParseFloatValue(typed), ShortestSamplePeriod, LongestSamplePeriod));
                                }};
    Form fifo = form.Row().EnabledIf(editable);
    fifo.Check(IdUseFifo, "Use FIFO", m_settings.useFifo);
    fifo.Combo(IdSamplePeriod, "Sample rate:", period, {"0.1s", "0.2s", "0.3s", "0.4s", "0.5s", "1s"});
}

void DialogModbusDevice::AddLists(Form form)
{
    using enum ModbusListCtrl::Direction;
    m_tabs = form.Add(IdTabs, new QTabWidget);
    m_readList = new ModbusListCtrl(Read, m_settings.readList, readOnly);
    m_writeList = new ModbusListCtrl(Write, m_settings.writeList, readOnly);
    SetControlId(*m_readList, IdReadList);
    SetControlId(*m_writeList, IdWriteList);
    m_readList->setMinimumSize(ListSize);
    m_tabs->addTab(m_readList, LoadResourceText(text::ReadChannelsTab));
    m_tabs->addTab(m_writeList, LoadResourceText(text::WriteChannelsTab));
    const auto commitEdits = [this] {
        m_readList->CommitEdit();
        m_writeList->CommitEdit();
    };
    AddExchange({}, commitEdits);
    connect(m_tabs, &QTabWidget::currentChanged, SignalContext(), [=, this] {
        commitEdits();
        UpdateRules();
    });

    const auto onVisibleList = [this](void (ModbusListCtrl::*action)()) {
        return [this, action] {
            (VisibleList().*action)();
            UpdateRules();
        };
    };
    Form buttons = form.Row();
    buttons.Button(IdInsert, "Insert channels...", onVisibleList(&ModbusListCtrl::InsertChannels))
        .SetEnabled(!readOnly);
    buttons.Button(IdDelete, "Delete channels", onVisibleList(&ModbusListCtrl::DeleteMarkedChannels)).EnabledIf([this] {
        return !readOnly && VisibleList().GetItemCount() > 0;
    });
    buttons.Stretch();
    buttons.Button(IdLoad, "Load setup from file...", [this] { LoadSetup(); }).SetEnabled(!readOnly);
    buttons.Button(IdSave, "Save setup to file...", [this] { SaveSetup(); });
}

void DialogModbusDevice::AddOptions(Form form)
{
    Form left = form.Column();
    left.Check(IdSwapWords, SwapWordsLabel, m_settings.swapWords).SetEnabled(!readOnly);
    left.Edit(IdCoilsAtStart, "Set coils at start:", m_settings.coilsAtStart);
    left.Edit(IdCoilsAtStop, "Set coils at stop:", m_settings.coilsAtStop);

    Form right = form.Column();
    right.Row()
        .Number(IdWait, "Wait", m_settings.waitMilliseconds)
        .Range(0, LongestWait)
        .Unit("ms between accesses.")
        .SetEnabled(!readOnly);
    right.Choice(IdSerialFormat, "Type of serial number:", m_settings.serialFormat, SerialFormatTexts());
    const Bound<QString> serialRegister{[this] { return QString::number(m_settings.serialRegister); },
                                        [this](const QString& typed) {
                                            m_settings.serialRegister =
                                                ParseIntValue(typed, nullptr, FirstSerialRegister);
                                        }};
    right.Edit(IdSerialRegister, "Read S/N from register:", serialRegister).Width(RegisterWidth);
}

ModbusListCtrl& DialogModbusDevice::VisibleList() const
{
    return m_tabs->currentWidget() == m_writeList ? *m_writeList : *m_readList;
}

bool DialogModbusDevice::IsOnNetwork() const
{
    return device.interfaceType == InterfaceType::ETHERNET;
}

void DialogModbusDevice::OnInterfaceEdited(InterfaceType before)
{
    m_unit->setCurrentIndex(device.secAddress);
    if (device.interfaceType == before)
        return;
    m_protocol->SetIndex(!IsOnNetwork());
    if (IsOnNetwork() && device.address == 0)
        device.address = ModbusDriver::DefaultPort;
}

void DialogModbusDevice::LoadSetup()
{
    if (!SaveFields())
        return;
    const QString path = ChooseSetupToLoad(DeviceType::MODBUS);
    std::optional<ModbusSettings> setup = path.isEmpty() ? std::nullopt : ReadSetupFile(path);
    if (!setup)
        return;
    // These belong to the device at hand, not to its register map.
    setup->rtu = m_settings.rtu;
    setup->useFifo = m_settings.useFifo;
    setup->samplePeriod = m_settings.samplePeriod;
    setup->serialFormat = m_settings.serialFormat;
    setup->serialRegister = m_settings.serialRegister;
    setup->readList = WithUnknownRows(setup->readList);
    setup->writeList = WithUnknownRows(setup->writeList);
    m_settings = *setup;
    m_readList->Fill();
    m_writeList->Fill();
    LoadFields();
}

void DialogModbusDevice::SaveSetup()
{
    if (SaveFields())
        SaveSetupDataAs(index, FormatLocalLines(m_settings));
}

void DialogModbusDevice::PrepareTest()
{
    m_tested = true;
    ModbusSettings& stored = ModbusDriver::SettingsOf(device);
    stored.TakeTestOptions(m_settings);
    if (!readOnly)
        stored.editedReadList = m_settings.readList;
}

bool DialogModbusDevice::CheckInterface()
{
    if (m_settings.rtu)
        return CheckInterfaceConflicts(index);
    return std::ranges::all_of(ConfiguredDevices(), [this](const DeviceInterfaceData& other) {
        const bool isSameUnit = &other != &device && other.active && HaveSameNetEndpoint(device, other) &&
                                other.secAddress == device.secAddress;
        return !isSameUnit ||
               AskQuestion(Format("%s: %s", text::InterfaceSettingsAlreadyUsed, other.name)) == REQ_CONFIRMED;
    });
}

MovedRows DialogModbusDevice::FindMovedRows() const
{
    if (m_showsSetupFile)
        return {};
    const auto registersOf = [](const std::vector<ModbusChannelInfo>& list, bool isWritten) {
        QStringList registers;
        for (const ModbusChannelInfo& entry : list) {
            const bool isCoil = isWritten && entry.outputKind == ModbusOutputKind::Coil;
            registers += Format("%c%d %s", isCoil ? 'C' : 'R', entry.address, entry.tag);
        }
        return registers;
    };
    const ModbusSettings& stored = ModbusDriver::SettingsOf(device);
    return {FollowRows(registersOf(stored.readList, false), registersOf(m_settings.readList, false),
                       FormerRowsOf(m_settings.readList)),
            FollowRows(registersOf(stored.writeList, true), registersOf(m_settings.writeList, true),
                       FormerRowsOf(m_settings.writeList)),
            {}};
}

DeviceDialog::OutputTargets DialogModbusDevice::FindOutputTargets() const
{
    const auto targetsOf = [](const std::vector<ModbusChannelInfo>& list) {
        QStringList targets;
        for (const ModbusChannelInfo& entry : list)
            targets += (entry.outputKind == ModbusOutputKind::Coil ? u'C' : u'R') + QString::number(entry.address);
        return targets;
    };
    const std::vector<ModbusChannelInfo>& stored = ModbusDriver::SettingsOf(device).writeList;
    return {targetsOf(stored), targetsOf(m_showsSetupFile ? stored : m_settings.writeList)};
}

void DialogModbusDevice::StoreSettings()
{
    ModbusSettings& stored = ModbusDriver::SettingsOf(device);
    if (m_showsSetupFile) {
        stored.TakeTestOptions(m_oldSettings);
        return;
    }
    if (readOnly) {
        stored.TakeWhileMeasured(m_settings);
    } else {
        stored = m_settings;
        device.channels = static_cast<int>(stored.readList.size());
        if (IsFifoOffered() && stored.useFifo)
            device.timeout = stored.samplePeriod * SamplePeriodsPerTimeout;
    }
    if (TheAuditTrail().IsActive() && FormatLocalLines(stored) != FormatLocalLines(m_oldSettings))
        ArchiveSetupData(index, FormatLocalLines(stored));
}

void DialogModbusDevice::OnCancel()
{
    if (m_tested)
        ModbusDriver::SettingsOf(device).TakeTestOptions(m_oldSettings);
    DeviceDialog::OnCancel();
}

void RegisterModbusDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::MODBUS},
                         [](const DriverCall& call) { return DialogModbusDevice(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, {DeviceType::MODBUS}, ShowSetupFile);
}
