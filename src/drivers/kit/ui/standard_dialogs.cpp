#include "drivers/kit/ui/standard_dialogs.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/texts.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/style/icons.h"

#include <QHeaderView>
#include <QLabel>

namespace {

constexpr int MostChannels = 100000;
constexpr int DigitalInputsOn = 16;
constexpr int MostSimulatedChannels = 10;
constexpr int MbmChannels = 13;
constexpr int MostHarmonicChannels = 64;
constexpr QSize SizeForBanner(380, 230);

constexpr int ModuleDatagramSize = 28;
constexpr int AddressBytes = 4;

bool IsAdam6000(DeviceType type)
{
    return GetDeviceFamily(type) == DeviceType::A6017;
}

int HighestHarmonicOrder(DeviceType type)
{
    using enum DeviceType;
    return type == WT3000 ? 100 : IsAnyTypeOf(type, {WT500, WT310, WT330}) ? 50 : 500;
}

/// For a list of the numbers from 1.
Bound<int> PositionOf(int& number)
{
    return {[&number] { return number - 1; }, [&number](int position) { number = std::max(position, 0) + 1; }};
}

template <class Record>
Record* SettingsAs(DeviceInterfaceData& device)
{
    return dynamic_cast<Record*>(device.driverSettings.get());
}

void CopyLogin(const WTSettingsInfo& from, WTSettingsInfo& to)
{
    to.user = from.user;
    to.password = from.password;
    to.usbId = from.usbId;
}

} // namespace

StandardDeviceDialog::StandardDeviceDialog(int deviceIndex, std::function<void()> configureChannels)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex)
{
    const DeviceType type = device.type;
    AddActiveCheck(Body(), IdActive);
    AddSuspendCheck(Body());
    AddSpecifierCombo(Body(), IdSpecifier);
    AddInterfaceButton(Body(), {});
    if (type == DeviceType::ALLDRV || IsPowerAnalyser(type))
        AddSamplingButton(Body());
    if (!IsPowerAnalyser(type))
        AddChannelCountEdit(Body(), IdChannels, MostChannels).SetEnabled(!readOnly && !HasFixedChannelCount(type));
    if (configureChannels)
        Body().Button(IdChannelConfiguration, "Channel configuration", std::move(configureChannels));
    if (GetDeviceFamily(type) == DeviceType::OR1400)
        Body().Check(IdDigitalInputs, "Digital inputs", m_digitalInputs.emplace(device.digitalInputsSwitch != 0));
    if (const auto* analyser = SettingsAs<WTSettingsInfo>(device))
        AddAnalyserFields(Body(), m_analyser.emplace(m_oldAnalyser.emplace(*analyser)));
    if (const auto* module = SettingsAs<Adam6000Options>(device))
        AddModuleFields(Body(), m_module.emplace(*module));
    if (IsAdam6000(type))
        SetHelpContext(text::TopicAdam6000.id);
    AddCommentEdit(Body(), IdComment);
    if (type != DeviceType::ALLDRV)
        AddTestButton();
}

void StandardDeviceDialog::AddAnalyserFields(Form form, WTSettingsInfo& settings)
{
    form.Edit(IdLogin, "Login:", settings.user).SetEnabled(!readOnly);
    form.Password(IdPassword, "Password:", settings.password).SetEnabled(!readOnly);
    form.Check(IdHarmonics, "Harmonic analysis", settings.harmonics).SetEnabled(!readOnly);
    form.Check(IdLockPanel, "Lock Panel", settings.remoteLockout).SetEnabled(!readOnly);
    if (device.type == DeviceType::WT1600)
        return;
    form.Choice(IdHarmonicOrder, "Maximum order:", PositionOf(settings.harmonicOrder),
                NumberTexts(1, HighestHarmonicOrder(device.type)))
        .SetEnabled(!readOnly);
    form.Choice(IdHarmonicChannels, "Maximum HA channels:", PositionOf(settings.listItems),
                NumberTexts(1, MostHarmonicChannels))
        .SetEnabled(!readOnly);
    form.Edit(IdUsbId, "USB-ID:", settings.usbId).SetEnabled(!readOnly).VisibleIf([this] {
        return device.interfaceType == InterfaceType::USB;
    });
}

void StandardDeviceDialog::AddModuleFields(Form form, Adam6000Options& options)
{
    if (device.type == DeviceType::A6051)
        form.Check(IdCounter16Bit, "16 Bit Counter", options.counter16Bit);
    if (IsAnyTypeOf(device.type, {DeviceType::A6060, DeviceType::A6066}))
        form.Button(IdChannelConfiguration, text::Options, [&comments = options.outputComments] {
            RunDOCommentsDialog(NumberTexts(1, static_cast<int>(comments.size())), comments);
        });
}

void StandardDeviceDialog::PrepareTest()
{
    if (m_analyser)
        CopyLogin(*m_analyser, *SettingsAs<WTSettingsInfo>(device));
}

void StandardDeviceDialog::OnCancel()
{
    if (m_analyser && !readOnly)
        CopyLogin(*m_oldAnalyser, *SettingsAs<WTSettingsInfo>(device));
    DeviceDialog::OnCancel();
}

void StandardDeviceDialog::StoreSettings()
{
    if (m_digitalInputs)
        device.digitalInputsSwitch = *m_digitalInputs ? DigitalInputsOn : 0;
    if (m_module)
        *SettingsAs<Adam6000Options>(device) = *m_module;
    if (m_analyser && !readOnly) {
        *SettingsAs<WTSettingsInfo>(device) = *m_analyser;
        device.channels = m_analyser->ChannelCount();
    }
}

TestDrvDialog::TestDrvDialog(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex)
{
    SetInitialSize(SizeForBanner.width(), SizeForBanner.height());
    AddActiveCheck(Body(), IdActive);
    AddSpecifierCombo(Body(), IdSpecifier);
    if (device.type == DeviceType::MBM) {
        channels = MbmChannels;
    } else {
        // A count beyond the list is offered too, so that OK does not lose it.
        Body()
            .Choice(IdChannels, "Channels:", PositionOf(channels),
                    NumberTexts(1, std::max(channels, MostSimulatedChannels)))
            .SetEnabled(!readOnly);
    }
    AddCommentEdit(Body(), IdComment);
}

bool RunDOCommentsDialog(const QStringList& outputs, QStringList& comments)
{
    constexpr int IdList = 4049;
    constexpr int ColumnWidth = 80;
    XDialog dialog("Comments for digital outputs");
    XListCtrl& list = *dialog.Body().Add(IdList, new XListCtrl);
    list.AddColumn(LoadResourceText(text::Output), ColumnWidth);
    const int commentColumn = list.AddColumn(LoadResourceText(text::Comment), ColumnWidth);
    list.horizontalHeader()->setStretchLastSection(true);
    for (int row = 0; row < outputs.size(); ++row)
        list.SetCellEditable(list.AddRow({outputs[row], comments.value(row)}), commentColumn);
    if (dialog.DoModal() != IdOk)
        return false;
    list.CommitEdit();
    comments.clear();
    for (int row = 0; row < outputs.size(); ++row)
        comments += list.GetCellText(row, commentColumn);
    return true;
}

IPAddressDialog::IPAddressDialog(QString destination, int port)
    : XDialog("Ethernet module settings"), m_destination(std::move(destination)), m_port(port)
{
    m_addresses.fill("0.0.0.0");
    constexpr int PictureSize = 32;
    Form note = Body().Row();
    note.Add(NoId, new QLabel)->setPixmap(NamedIcon("dip-switches").pixmap(PictureSize));
    note.Label("The ip address of the ethernet module can only be read and changed, if the dip switches are set to "
               "configuration mode (1:ON 2:OFF)!");
    Body().IpAddress(IdAddress, "IP address of ethernet module:", m_addresses[0]);
    Body().IpAddress(IdNetMask, "Net mask:", m_addresses[1]);
    Body().IpAddress(IdGateway, "Gateway:", m_addresses[2]);
    const QStringList ownAddresses = GetLocalIpAddresses();
    Body().Display(NoId, "IP address of this computer:", ownAddresses.isEmpty() ? "Unknown" : ownAddresses.join(" ; "));
    AddButton(IdSet, "Set address", [this] { SetAddress(); });
    AddButton(IdGet, "Get address", [this] { GetAddress(); });
    OkButton()->setText("Use address");
    OkButton().SetVisible(false);
}

bool IPAddressDialog::Exchange(QByteArray& datagram)
{
    std::optional<WaitCursor> cursor(std::in_place);
    const bool answered = UdpExchange(m_destination, m_port, datagram);
    cursor.reset();
    if (answered)
        OkButton().SetVisible(true);
    else
        ServiceMessage(text::DeviceNotReady);
    return answered;
}

void IPAddressDialog::GetAddress()
{
    QByteArray datagram(ModuleDatagramSize, 0);
    if (!Exchange(datagram))
        return;
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(datagram.constData());
    for (QString& address : m_addresses) {
        address = Format("%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
        bytes += AddressBytes;
    }
    LoadFields();
}

void IPAddressDialog::SetAddress()
{
    if (!SaveFields())
        return;
    QByteArray datagram;
    for (const QString& address : m_addresses) {
        if (address.isEmpty())
            return ServiceMessage(text::SyntaxError);
        for (const QString& field : address.split('.'))
            datagram += static_cast<char>(field.toInt());
    }
    datagram = datagram.leftJustified(ModuleDatagramSize, 0);
    if (AskQuestion(text::ProgramModuleAddress) == REQ_CONFIRMED)
        Exchange(datagram);
}
