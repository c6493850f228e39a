#include "drivers/w750/ui/w750_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/w750/qorn/qorn_commands.h"
#include "drivers/w750/ui/qorn_dialog.h"
#include "drivers/w750/ui/texts.h"
#include "drivers/w750/ui/w750_list_ctrl.h"
#include "drivers/w750/ui/w750_setup_dialog.h"
#include "drivers/w750/w750_changes.h"
#include "drivers/w750/w750_driver.h"
#include "drivers/w750/w750_layout.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"
#include "workbench/dialogs/devices/device_scalings_dialog.h"

namespace {

constexpr QSize ListSize(660, 200);
constexpr int PositionLength = 6;
constexpr int ResettableController = 880;
constexpr int ResetRegister = 0x2040;
constexpr QByteArrayView ResetWord = "\x55\xAA";
constexpr char AlikeModules[] =
    "There are more or fewer modules of the same type than before: %s.\n"
    "The first ones are taken for those that were there, and the projects' channels and outputs stay with them.\n"
    "If it was another one that came or went, cancel, insert or delete that one in the list, and detect again.\n\n"
    "Take the first ones?";

/// Couplers have no markers.
bool IsPlainCoupler(int controllerCode)
{
    return controllerCode >= 300 && controllerCode < 400;
}

bool HasVariant(const W750ModuleInfo& module)
{
    return module.IsPowerMeter() || module.identifier == W750Module::FrequencyCounter;
}

bool IsSameModule(const W750ModuleInfo& found, const W750ModuleInfo& known)
{
    return found.identifier == known.identifier && found.channelNames.size() == known.channelNames.size() &&
           (!found.present || found.variant == known.variant);
}

/// Plain digital modules are known by their bits, whichever number the user has chosen. Empty for those without
/// channels.
QStringList TypesOf(const std::vector<W750ModuleInfo>& modules)
{
    QStringList types;
    for (const W750ModuleInfo& module : modules) {
        const bool isDigital = module.kind == W750_KIND_DIGITAL_INPUT || module.kind == W750_KIND_DIGITAL_OUTPUT ||
                               module.kind == W750_KIND_DIGITAL_IN_OUT;
        if (module.channelNames.isEmpty())
            types += QString();
        else if (isDigital)
            types += Format("%s (n=%d)", W750KindText(module.kind), module.channelCount);
        else
            types += Format("750-%d", module.identifier);
    }
    return types;
}

/// Of some modules that look alike, one has come or gone, and the controller cannot say which.
bool AcceptAlikeModules(const QStringList& before, const QStringList& now)
{
    QStringList unclear;
    for (const QString& type : before) {
        if (!type.isEmpty() && now.contains(type) && now.count(type) != before.count(type) && !unclear.contains(type))
            unclear += type;
    }
    return unclear.isEmpty() || AskQuestion(Format(AlikeModules, unclear.join(", "))) == REQ_CONFIRMED;
}

/// "AI" of "AI12"
QString KindOf(const QString& channelName)
{
    return channelName.left(std::ranges::find_if(channelName, [](QChar c) { return c.isDigit(); }) -
                            channelName.begin());
}

} // namespace

DialogW750Device::DialogW750Device(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::W750), deviceIndex), m_settings(W750Driver::SettingsOf(device)),
      m_serial(device.serial)
{
    NumberRows(m_settings.modules);
    SetHelpContext(text::TopicW750.id);
    AddCommonSettings(Body().Group("Device"));
    AddModules(Body().Group("Modules:"));
    Form options = Body().Row();
    AddControllerOptions(options.Group("Options for controllers:"));
    Form right = options.Column();
    right.Group("Scalings:").Button(IdScalings, "User scalings for analog channels...", [this] { EditScalings(); });
    right.Group("Controllers with QORN:")
        .Button(
            IdQorn, "QORN settings...", [this] { EditQornSettings(); }, Icon::Settings);
    AddTestButton();
    AddButton(IdDetect, "Auto detect...", [this] { Detect(); }).SetEnabled(!readOnly);
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DialogW750Device::AddCommonSettings(Form form)
{
    Form columns = form.Row();
    Form left = columns.Column();
    AddActiveCheck(left, IdActive);
    AddSpecifierCombo(left, IdSpecifier);
    AddCommentEdit(left, IdComment);
    Form right = columns.Column();
    using enum InterfaceKind;
    AddInterfaceButton(right, {.kinds = {Rs232, Rs485, Ethernet}});
    Form buttons = right.Row();
    AddSamplingButton(buttons);
    buttons.Button(IdReset, "Device reset...", [this] { ResetController(); }).VisibleIf([this] {
        return m_settings.controllerCode == ResettableController;
    });
    AddSuspendCheck(right);
}

void DialogW750Device::AddModules(Form form)
{
    m_modules = form.Add(IdModules, new W750ListCtrl(m_settings, readOnly));
    m_modules->setMinimumSize(ListSize);
    Form row = form.Row();
    row.Button(IdInsert, "Insert...", [this] { InsertModules(); }).SetEnabled(!readOnly);
    row.Button(IdDelete, "Delete", [this] { m_modules->DeleteMarked(); }).SetEnabled(!readOnly);
    row.Stretch();
    row.Label({}, IdCoupler);
    ShowCoupler();
}

void DialogW750Device::ShowCoupler()
{
    auto* const label = FindControl<XStatic>(*this, IdCoupler);
    label->setText(Format("%d: %s", m_settings.controllerCode, m_serial));
    label->setVisible(m_settings.controllerCode != 0 && !m_serial.isEmpty());
}

void DialogW750Device::AddControllerOptions(Form form)
{
    form.Choice(IdMarkerCount, "Read markers:", m_settings.markerCount, NumberTexts(0, W750DeviceInfo::MaxMarkers))
        .SetEnabled(!readOnly);
    form.Choice(IdReadMode, "Read mode:", m_settings.markersOnly, {"Inputs and markers", "Only markers"})
        .SetEnabled(!readOnly);
    form.Button(IdOutputMarkers, "Define output markers...", [this] { EditOutputMarkers(); }).SetEnabled(!readOnly);
}

void DialogW750Device::InsertModules()
{
    const QString answer = ShowInputWindow({text::InsertLinesAt, PositionLength}).value_or("");
    if (answer.isEmpty())
        return;
    int position = 1;
    int count = 1;
    ScanNumbers(ToCodePage(answer), position, count);
    m_modules->Insert(position - 1, std::max(count, 0));
}

void DialogW750Device::Detect()
{
    if (!SaveFields() || !CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    W750DeviceInfo found = m_settings;
    found.controllerCode = 0;
    // It may have got another program.
    found.qornVersion = 0;
    const W750ModuleListResult result = [&] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index);
        return opened ? ReadModuleList(index, found) : W750ModuleListResult();
    }();
    if (result.succeeded)
        TakeDetected(found);
    else if (result.errorCode != 0)
        ShowQornResult(result.errorCode);
    else
        ServiceMessage(text::W750ModulesUnreadable);
}

void DialogW750Device::TakeDetected(W750DeviceInfo& found)
{
    const bool isListed = ListsW750Modules(found);
    if (isListed)
        TakeModules(found);
    m_settings.controllerCode = found.controllerCode;
    m_settings.macAddress = found.macAddress;
    m_settings.qornVersion = found.qornVersion;
    m_serial = found.macAddress;
    BuildModuleLayout(m_settings);
    m_modules->Fill();
    ShowCoupler();
    UpdateRules();
    if (!isListed)
        ServiceMessage(text::W750ModulesUnreadable);
    else if (!std::ranges::all_of(found.modules, &W750ModuleInfo::present))
        ServiceMessage(text::W750ModuleNotIdentified);
}

void DialogW750Device::TakeModules(W750DeviceInfo& found)
{
    const QStringList typesBefore = TypesOf(m_settings.modules);
    const QStringList types = TypesOf(found.modules);
    found.modules = WithUnknownRows(found.modules);
    const RowPlaces places = FollowRows(typesBefore, types, FormerRowsOf(found.modules));
    std::vector<W750ModuleInfo> modules = found.modules;
    for (W750ModuleInfo& module : modules) {
        module.formerRow = {};
        module.channelNames.clear();
    }
    for (std::size_t row = 0; row < places.size(); ++row) {
        if (places[row] == RowGone)
            continue;
        W750ModuleInfo& module = modules[places[row]];
        const W750ModuleInfo& known = m_settings.modules[row];
        module.formerRow = known.formerRow;
        module.channelNames = known.channelNames; // by which its scalings are found
        // What a module does not tell is as the user has set it.
        if (module.identifier != known.identifier)
            continue;
        module.option = known.option;
        if (!module.present)
            module.variant = known.variant;
    }
    const bool isSame = std::ranges::equal(found.modules, m_settings.modules, IsSameModule);
    const bool isNew = !IsConfiguredDevice(index);
    if (AskReceiveDeviceConfiguration(index, !isSame) && (isNew || AcceptAlikeModules(typesBefore, types)))
        m_settings.modules = modules;
}

void DialogW750Device::EditOutputMarkers()
{
    const QStringList kinds = UiTexts{text::None, "Digital", "Analog"};
    SettingTable table{
        .caption = text::W750OutputMarkers, .buttons = {}, .first = {.heading = text::GridType, .choices = kinds}};
    for (const W750OutputMarkerKind kind : m_settings.outputMarkerKinds)
        table.first.values += kinds.value(static_cast<int>(kind));
    if (!RunSettingTable(table))
        return;
    for (std::size_t i = 0; i < m_settings.outputMarkerKinds.size(); ++i) {
        const qsizetype chosen = kinds.indexOf(table.first.values.value(static_cast<qsizetype>(i)));
        m_settings.outputMarkerKinds[i] = static_cast<W750OutputMarkerKind>(std::max<qsizetype>(chosen, 0));
    }
}

void DialogW750Device::EditScalings()
{
    if (!SaveFields())
        return;
    BuildModuleLayout(m_settings);
    DialogDeviceScalings dialog;
    dialog.scalings = m_settings.userScalings;
    dialog.readOnly = readOnly;
    dialog.moveNames = false;
    if (dialog.DoModal() == IdOk)
        m_settings.userScalings = dialog.scalings;
}

void DialogW750Device::EditQornSettings()
{
    if (!SaveFields())
        return;
    DialogW750QORN dialog(index, m_settings, readOnly);
    const bool accepted = dialog.DoModal() == IdOk;
    m_savedMeanwhile |= dialog.PasswordInForce() != m_settings.qornPassword;
    if (accepted)
        m_settings = dialog.Settings();
    else
        m_settings.qornPassword = dialog.PasswordInForce();
}

void DialogW750Device::OnCancel()
{
    DeviceDialog::OnCancel();
    // With the password, the file got an interface that is no longer wanted.
    if (m_savedMeanwhile && IsConfiguredDevice(index))
        SaveCfgFile();
}

void DialogW750Device::ResetController()
{
    if (AskQuestion(text::W750ResetWarning) != REQ_CONFIRMED)
        return;
    const bool isReset = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index);
        return opened && W750WriteRegisters(index, ResetWord, ResetRegister);
    }();
    if (!isReset)
        ServiceMessage(text::OperationFailed);
}

MovedRows DialogW750Device::FindMovedRows() const
{
    const std::vector<W750ModuleInfo>& before = W750Driver::SettingsOf(device).modules;
    const std::vector<W750ModuleInfo>& now = m_settings.modules;
    const RowPlaces places = FollowRows(QStringList(before.size()), QStringList(now.size()), FormerRowsOf(now));
    MovedRows moved;
    for (std::size_t row = 0; row < places.size(); ++row) {
        const QStringList names = places[row] == RowGone ? QStringList() : now[places[row]].channelNames;
        for (qsizetype channel = 0; channel < before[row].channelNames.size(); ++channel) {
            const QString& former = before[row].channelNames[channel];
            const QString name = names.value(channel);
            moved.names[former] = KindOf(name) == KindOf(former) ? name : QString();
        }
    }
    return moved;
}

void DialogW750Device::StoreSettings()
{
    for (W750ModuleInfo& module : m_settings.modules) {
        if (!HasVariant(module))
            module.variant = 0;
    }
    if (IsPlainCoupler(m_settings.controllerCode))
        m_settings.markerCount = 0;
    BuildModuleLayout(m_settings);
    W750DeviceInfo& stored = W750Driver::SettingsOf(device);
    const W750DeviceInfo before = stored;
    // The rest was not open to the user then, and a script may have changed its scalings meanwhile.
    if (readOnly)
        stored.TakeWhileMeasured(m_settings);
    else
        stored = m_settings;
    m_changes = DescribeW750Changes(before, stored);
    if (readOnly)
        return;
    if (!m_serial.isEmpty())
        device.serial = m_serial;
    BuildModuleLayout(stored);
    // The interface may lead to another controller now.
    stored.variant = W750Map::Unknown;
    CountDeviceChannels(index);
}

void RegisterW750Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::W750}, [](const DriverCall& call) {
        DialogW750Device dialog(call.index);
        const bool accepted = dialog.DoModal() == IdOk;
        call.block.texts = dialog.Changes();
        return accepted;
    });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, {DeviceType::W750}, EditW750Setup);
}
