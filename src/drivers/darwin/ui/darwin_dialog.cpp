#include "drivers/darwin/ui/darwin_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/waits.h"
#include "drivers/darwin/darwin_driver.h"
#include "drivers/darwin/darwin_link.h"
#include "drivers/darwin/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/commands_dialog.h"
#include "drivers/kit/ui/standard_dialogs.h"
#include "drivers/kit/ui/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "workbench/texts.h"

#include <QScopeGuard>

namespace {

constexpr int MainUnitSlots = 4;
constexpr int ChannelsPerSlot = 10;
constexpr std::array LabelIds{2747, 2746, 2733, 2731, 2729, 2727};
constexpr QSize SlotSize(120, 90);
constexpr QSize UnitSize(130, 56);

/// For the settings that a check box shows.
Bound<bool> OptionSwitch(DarwinSystemInfo& system, DarwinOption option)
{
    return {[&system, option] { return system.options.Has(option); },
            [&system, option](bool on) { system.options.Assign(option, on); }};
}

std::vector<CommandButton> CommandsOf(const DarwinSystemInfo& system)
{
    const bool hasMemory = system.options.Has(DarwinOption::Floppy);
    int id = 3849;
    return {
        {"Computation:", id++, "Start", "EX0", text::ComputationStart},
        {"Computation:", id++, "Stop", "EX1", text::ComputationStop},
        {"Computation:", id++, "Restart", "EX2", text::ComputationRestart},
        {"Computation:", id++, "Data clear", "EX3", text::ComputationClear},
        {"Computation:", id++, "Release", "EX4"},
        {"Alarm:", id++, "Confirm", "AK0", text::RecorderAlarmAcknowledge},
        {"Alarm:", id++, "Reset", "AR0", text::RecorderAlarmReset},
        {"Memory:", id++, "Start", "WS0", text::MemoryStart, hasMemory},
        {"Memory:", id++, "Stop", "WS1", text::MemoryStop, hasMemory},
        {"Memory:", id++, "Pause", "WS2", text::MemoryPause, hasMemory},
    };
}

} // namespace

// The modules of a unit

int DAModuleDialog::SlotButtonId(int slot)
{
    static constexpr std::array Ids{2744, 2742, 2740, 2738, 2736, 2725};
    return Ids.at(slot);
}

DAModuleDialog::DAModuleDialog(DarwinSystemInfo& system, int unit, bool locked)
    : XDialog(text::DarwinModuleConfiguration), m_system(system), m_unit(unit),
      m_slotCount(unit == MainUnit ? MainUnitSlots : DarwinSystemInfo::SlotCount)
{
    Form row = Body().Row();
    // The first slot is the rightmost.
    for (int slot = m_slotCount; slot-- > 0;) {
        Form column = row.Column();
        column.Label("-", LabelIds.at(slot))->setAlignment(Qt::AlignHCenter);
        const auto button = column.Button(SlotButtonId(slot), "-", [this, slot] { ChooseModule(slot); });
        button->setMinimumSize(SlotSize);
        button.SetEnabled(!locked);
    }
    if (m_system.model == DeviceType::DA100) {
        int& relays = unit == MainUnit ? m_system.mainUnitSoftwareRelays : m_system.subunits.at(unit).softwareRelays;
        Body()
            .Choice(IdRelays, "Relays used for software:", relays,
                    {"None", "01-10", "01-20", "01-30", "01-40", "01-50", "01-60"})
            .SetEnabled(!locked);
    }
    if (m_system.expandable && unit != MainUnit && !locked)
        AddButton(IdAddress, "Change address of subunit", [this] { ChooseAddress(); });
    OkButton()->setVisible(!locked);
    ShowSlots();
}

DarwinSystemInfo::Modules& DAModuleDialog::Modules()
{
    return m_unit == MainUnit ? m_system.mainUnitModules : m_system.subunits.at(m_unit).modules;
}

void DAModuleDialog::ShowSlots()
{
    const QString prefix = m_unit == MainUnit ? "I" : QString::number(m_system.subunits.at(m_unit).number);
    for (int slot = 0; slot < m_slotCount; ++slot) {
        FindControl<XButton>(*this, SlotButtonId(slot))
            ->setText(LoadResourceText(DarwinModuleOf(Modules().at(slot)).name));
        const int first = slot * ChannelsPerSlot + 1;
        FindControl<XStatic>(*this, LabelIds.at(slot))
            ->setText(Format("%s%02d-%s%02d", prefix, first, prefix, first + ChannelsPerSlot - 1));
    }
}

void DAModuleDialog::ChooseModule(int slot)
{
    QStringList names;
    for (const DarwinModule& module : DarwinModules())
        names += LoadResourceText(module.name).replace("\n\n", "\n").replace('\n', ' ');
    const int chosen = RunSelectionWindow(names, text::SelectModuleType, Modules().at(slot));
    if (chosen >= 0)
        Modules().at(slot) = chosen;
    ShowSlots();
}

void DAModuleDialog::ChooseAddress()
{
    int& number = m_system.subunits.at(m_unit).number;
    const int chosen = RunSelectionWindow({"0", "1", "2", "3", "4", "5"}, text::DarwinSelectAddress, number);
    if (chosen >= 0)
        number = chosen;
    ShowSlots();
}

// The system

int DarwinDialog::SubunitButtonId(int unit)
{
    static constexpr std::array Ids{2701, 2709, 2711, 2713, 2715, 2719};
    return Ids.at(unit);
}

DarwinDialog::DarwinDialog(int deviceIndex)
    : DeviceDialog("Darwin system configuration", deviceIndex), m_system(DarwinDriver::SettingsOf(device))
{
    SetHelpContext(text::TopicDarwin.id);
    Form top = Body().Row();
    Form common = top.Group("Device");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddInterfaceButton(common, {});
    AddCommentEdit(common, IdComment);
    AddOptions(top.Group("Options"));
    Form system = Body().Group("System").Row();
    AddSystem(system.Column());
    AddSubunits(system.Column());
    AddButtons();
    ShowSystem();
}

void DarwinDialog::AddOptions(Form form)
{
    const bool hasFloppy = m_system.model == DeviceType::DC100;
    if (hasFloppy)
        m_system.options.Set(DarwinOption::Floppy);
    const auto math = form.Check(IdMath, "Math", OptionSwitch(m_system, DarwinOption::Math));
    math.SetEnabled(!readOnly).OnChange([this, math] {
        m_system.options.Assign(DarwinOption::Math, math->isChecked());
        ShowSystem();
    });
    form.Check(IdFloppy, "Floppy", OptionSwitch(m_system, DarwinOption::Floppy))
        .SetEnabled(!readOnly && !hasFloppy)
        .VisibleIf([this] { return m_system.model != DeviceType::DA100; });
    form.Check(IdRrjc, "RRJC", OptionSwitch(m_system, DarwinOption::Rrjc)).SetEnabled(!readOnly);
    form.Check(IdTransmitAlarms, "Transmit alarms", m_system.transmitAlarms).SetEnabled(!readOnly);
}

void DarwinDialog::AddSystem(Form form)
{
    const Bound<int> kind{[this] { return int{m_system.expandable}; },
                          [this](int position) { m_system.expandable = position == 1; }};
    const auto kinds = form.Radios({}, kind, {{IdStandalone, "Standalone"}, {IdExpandable, "Expandable"}});
    kinds.SetEnabled(!readOnly).OnChange([this, kinds] {
        m_system.expandable = kinds->Index() == 1;
        if (!m_system.expandable)
            m_system.subunitCount = 1;
        LoadFields();
        ShowSystem();
    });
    kinds->Button(1)->setVisible(m_system.model != DeviceType::DR130);
    form.Button(IdMainUnit, "-", [this] { EditModules(m_system.expandable ? DAModuleDialog::MainUnit : 0); })
        ->setMinimumSize(UnitSize);
}

void DarwinDialog::AddSubunits(Form form)
{
    const auto isExpandable = [this] { return m_system.expandable; };
    const Bound<int> count{[this] { return m_system.subunitCount - 1; },
                           [this](int position) { m_system.subunitCount = position + 1; }};
    const auto counts =
        form.Radios("Subunits:", count, {{2678, "1"}, {2681, "2"}, {2684, "3"}, {2687, "4"}, {2690, "5"}, {2694, "6"}},
                    Qt::Horizontal);
    counts.EnabledIf([this, isExpandable] { return !readOnly && isExpandable(); }).OnChange([this, counts] {
        m_system.subunitCount = counts->Index() + 1;
        ShowSystem();
    });
    constexpr int UnitsPerRow = 3;
    std::optional<Form> row;
    for (int unit = 0; unit < MostSubunits; ++unit) {
        if (unit % UnitsPerRow == 0)
            row.emplace(form.Row());
        const auto button = row->Button(SubunitButtonId(unit), "-", [this, unit] { EditModules(unit); });
        button->setMinimumSize(UnitSize);
        button.VisibleIf([this, unit, isExpandable] { return isExpandable() && unit < m_system.subunitCount; });
    }
}

void DarwinDialog::AddButtons()
{
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
    AddTestButton();
    AddButton(IdReconstruct, "Reconstruct", [this] { Reconstruct(); }).SetEnabled(!readOnly);
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
    Form row = Body().Row();
    row.Button(IdOutputs, "Set retransmission outputs...", [this] { SelectOutputs(); })
        .SetEnabled(!readOnly)
        .VisibleIf([this] { return !m_system.AnalogOutputs().empty() && m_system.MathChannels() != 0; });
    row.Button(IdModuleAddress, "Program module ip address...", [this] { ProgramModuleAddress(); })
        .SetEnabled(!readOnly)
        .VisibleIf([this] { return device.interfaceType == InterfaceType::ETHERNET; });
    row.Stretch();
}

void DarwinDialog::ShowSystem()
{
    const QString type = GetDeviceTypeName(m_system.model);
    setWindowTitle(Format("%s - %d %s", type, m_system.TotalChannels(), text::ChannelCountLabel));
    QString caption = type + '\n';
    if (m_system.expandable)
        caption += LoadResourceText(text::DarwinMainUnit) + '\n';
    FindControl<XButton>(*this, IdMainUnit)->setText(caption + LoadResourceText(text::DarwinModuleConfiguration));
    for (int unit = 0; unit < MostSubunits; ++unit)
        FindControl<XButton>(*this, SubunitButtonId(unit))
            ->setText(Format("%s: %d", text::DarwinSubunit, m_system.subunits.at(unit).number));
    UpdateRules();
}

void DarwinDialog::EditModules(int unit)
{
    DarwinSystemInfo edited = m_system;
    if (DAModuleDialog(edited, unit, readOnly).DoModal() != IdOk)
        return;
    m_system = edited;
    ShowSystem();
}

void DarwinDialog::AutoDetect()
{
    if (!SaveFields())
        return;
    const std::optional<DarwinSystemInfo> found = [this] {
        const WaitCursor waitCursor;
        return ReadDarwinConfiguration(index);
    }();
    if (!found)
        return ServiceMessage(text::TestConnectionFailed);
    if (!IsOtherDarwinSystem(*found, m_system))
        return ShowMessage(text::DarwinConfigurationsAreEqual, PromptIcon::Information);
    if (AskQuestion(text::DarwinDifferentConfiguration) != REQ_CONFIRMED)
        return;
    m_system = *found;
    LoadFields();
    ShowSystem();
}

void DarwinDialog::Reconstruct()
{
    constexpr int Attempts = 4;
    constexpr double AttemptPause = 5;
    if (!IsStillFree(index) || !CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    // Before the message, which would be greyed with it.
    setEnabled(false);
    const auto enable = qScopeGuard([this] { setEnabled(true); });
    const MessageWindow window(text::ZelkServiceMessage, text::DarwinReconstructing);
    const WaitCursor waitCursor;
    {
        const OpenedDevice opened(index);
        if (!opened)
            return;
        StringToDevice(index, "RS0\033Z");
    }
    const auto goOnWaiting = [] {
        PumpPendingMessages();
        return false;
    };
    for (int attempt = 0; attempt < Attempts; ++attempt) {
        WaitUntil(goOnWaiting, AttemptPause);
        if (CheckDeviceCommunication(index))
            break;
    }
}

void DarwinDialog::ProgramModuleAddress()
{
    IPAddressDialog dialog;
    if (dialog.DoModal() != IdOk)
        return;
    device.netAddress = dialog.ModuleAddress();
    FindControl<XButton>(*this, IdInterface)->setText(FormatDeviceInterface(device));
}

void DarwinDialog::SelectOutputs()
{
    const std::vector<int> outputs = m_system.AnalogOutputs();
    const auto used = std::span(m_system.retransmissionOutputs)
                          .first(std::min(m_system.MathChannels(), DarwinSystemInfo::RetransmissionOutputCount));
    RowsPrompt prompt{
        .caption = text::SelectUsedOutputs, .columns = {LoadResourceText(text::Output)}, .checkBoxes = true};
    for (const int output : outputs) {
        if (std::ranges::find(used, output) != used.end())
            prompt.preselected += static_cast<int>(prompt.rows.size());
        prompt.rows += QStringList{'A' + DarwinOutputName(output)};
    }
    const std::optional<QList<int>> rows = SelectRows(prompt);
    if (!rows)
        return;
    if (rows->size() > std::ssize(used))
        return ShowMessage(Format("Only %d outputs can be used in ZELK.", used.size()));
    m_system.retransmissionOutputs = {};
    std::ranges::transform(*rows, m_system.retransmissionOutputs.begin(), [&](int row) { return outputs.at(row); });
}

bool DarwinDialog::CheckInterface()
{
    if ((m_system.model != device.type && !CheckSpecifierAs(m_system.model)) || !DeviceDialog::CheckInterface())
        return false;
    if (m_system.TotalChannels() == 0) {
        ServiceMessage(text::NoChannelsDefined);
        return false;
    }
    std::vector<int> numbers;
    for (const DarwinSystemInfo::Subunit& unit : m_system.Subunits())
        numbers.push_back(unit.number);
    std::ranges::sort(numbers);
    if (!m_system.expandable || std::ranges::adjacent_find(numbers) == numbers.end())
        return true;
    ServiceMessage(text::SubunitsWithSameAddress);
    return false;
}

void DarwinDialog::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    DarwinSystemInfo& stored = DarwinDriver::SettingsOf(device);
    NoteChanges(stored);
    stored = m_system;
    SetDeviceIdentity(device, {stored.model, device.specifier});
    device.channels = stored.TotalChannels();
}

void DarwinDialog::NoteChanges(const DarwinSystemInfo& before)
{
    const auto state = [](bool on) { return on ? text::On : text::Off; };
    m_changes.clear();
    if (m_system.transmitAlarms != before.transmitAlarms)
        m_changes +=
            Format(text::AlarmTransmissionChanged, state(m_system.transmitAlarms), state(before.transmitAlarms));
    if (m_system.MathChannels() != before.MathChannels())
        m_changes += Format(text::DarwinMathChannelsChanged, m_system.MathChannels(), before.MathChannels());
}

void RegisterDarwinDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, DarwinTypes(), [](const DriverCall& call) {
        DarwinDialog dialog(call.index);
        const bool accepted = dialog.DoModal() == IdOk;
        call.block.texts += dialog.Changes();
        return accepted;
    });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, DarwinTypes(), [](const DriverCall& call) {
        DeviceCommandsDialog("Darwin device commands", call.index, CommandsOf(DarwinDriver::SettingsOf(call.own)),
                             {.answeredOnBus = false})
            .DoModal();
        return true;
    });
}
