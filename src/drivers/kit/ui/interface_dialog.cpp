#include "drivers/kit/ui/interface_dialog.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/strings/hex_text.h"
#include "common/system/system_info.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/device_dialog.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/users/user_access.h"
#include "workbench/dialogs/devices/com_dialog.h"
#include "workbench/dialogs/texts.h"

namespace {

constexpr int ListedComPorts = 100;
constexpr int LastGpibAddress = 30;
constexpr int LastGpibBoard = 9;
constexpr int MostRetries = 9;
constexpr int NetAddressLength = 64;
constexpr int NetPortDigits = 5;
constexpr int PreCommandLength = 50;
constexpr int LongestPause = 9999;
constexpr double ShortestTimeout = 0.1;
constexpr Flags<InterfaceKind> UsualKinds = {InterfaceKind::Rs232, InterfaceKind::Rs485, InterfaceKind::Gpib,
                                             InterfaceKind::Ethernet};

Flags<ConverterKind> ConvertersOf(DeviceType type)
{
    Flags<ConverterKind> kinds;
    kinds.Assign(ConverterKind::Rs232, HasDeviceTrait(type, DeviceTrait::Rs232Converter));
    kinds.Assign(ConverterKind::Rs485, HasDeviceTrait(type, DeviceTrait::Rs485Converter));
    return kinds;
}

} // namespace

InterfaceDialog::InterfaceDialog(DeviceSettings& device, bool locked, const InterfaceOptions& options)
    : XDialog("Interface selection", nullptr, DialogButtons::OkCancelHelp), m_device(device), m_locked(locked),
      m_options(options), m_timeout(Format("%g", device.timeout.load())), m_retries(device.retries),
      m_preCommand(device.sendOptions), m_pause(device.sendOptionsValue)
{
    SetHelpContext(text::TopicInterfaceSelection.id);
    if (m_options.kinds.IsEmpty())
        m_options.kinds = FindTypeFact(device.type, &DeviceTypeInfo::interfaces).value_or(UsualKinds);
    ReadInterface();
    AddKinds(Body());
    Form ports = Body().Row();
    AddComPort(AddKindGroup(ports, "RS232", Rs232), IdRs232Port, IdRs232Settings, m_rs232Port);
    Form gpib = AddKindGroup(ports, "GPIB", Gpib);
    gpib.Choice(IdGpibAddress, "Address:", m_gpibAddress, NumberTexts(1, LastGpibAddress));
    gpib.Choice(IdGpibBoard, "Board:", m_gpibBoard, NumberTexts(0, LastGpibBoard));
    Form rs485 = AddKindGroup(ports, "RS485", Rs485);
    AddComPort(rs485, IdRs485Port, IdRs485Settings, m_rs485Port);
    rs485.Choice(IdRs485Station, "Address:", m_rs485Station, NumberTexts(0, LastStation));
    AddEthernet(AddKindGroup(Body(), "Ethernet", Ethernet));
    AddTiming(Body().Row());
}

void InterfaceDialog::ReadInterface()
{
    m_netAddress = m_device.netAddress;
    m_converterStation = m_device.secAddress;
    m_useConverter = m_device.protocol != LinkProtocol::Direct;
    m_rs485Converter = m_useConverter
                           ? m_device.protocol == LinkProtocol::Rs485Converter
                           : !m_options.converters.value_or(Flags<ConverterKind>()).Has(ConverterKind::Rs232);
    switch (m_device.interfaceType) {
    case InterfaceType::GPIB:
        m_kind = Gpib;
        m_gpibAddress = m_device.address - 1;
        m_gpibBoard = m_device.gpibBoard;
        break;
    case InterfaceType::RS422A:
        m_kind = Rs485;
        m_rs485Port = m_device.address - 1;
        m_rs485Station = m_device.secAddress;
        break;
    case InterfaceType::ETHERNET:
        m_kind = Ethernet;
        m_netPort = QString::number(m_device.address);
        break;
    case InterfaceType::USB:
        m_kind = Usb;
        break;
    default:
        m_rs232Port = m_device.address - 1;
    }
}

void InterfaceDialog::StoreInterface()
{
    switch (m_kind) {
    case Gpib:
        m_device.interfaceType = InterfaceType::GPIB;
        m_device.address = m_gpibAddress + 1;
        m_device.gpibBoard = m_gpibBoard;
        break;
    case Rs485:
        m_device.interfaceType = InterfaceType::RS422A;
        m_device.address = m_rs485Port + 1;
        m_device.secAddress = m_rs485Station;
        m_device.protocol = LinkProtocol::Direct;
        break;
    case Ethernet:
        m_device.interfaceType = InterfaceType::ETHERNET;
        m_device.netAddress = m_netAddress.trimmed();
        m_device.address = ParseIntValue(m_netPort.left(NetPortDigits));
        m_device.protocol = LinkProtocol::Direct;
        if (m_useConverter) {
            m_device.protocol = m_rs485Converter ? LinkProtocol::Rs485Converter : LinkProtocol::Rs232Converter;
            m_device.secAddress = m_converterStation;
        }
        break;
    case Usb:
        m_device.interfaceType = InterfaceType::USB;
        break;
    default:
        m_device.interfaceType = InterfaceType::COMPORT;
        m_device.address = m_rs232Port + 1;
    }
}

void InterfaceDialog::AddKinds(Form form)
{
    m_kinds = form.Radios(
        {}, m_kind,
        {{IdRs232, "RS232"}, {IdGpib, "GPIB"}, {IdRs485, "RS485"}, {IdEthernet, "Ethernet"}, {IdUsb, "USB"}},
        Qt::Horizontal);
    int button = 0;
    for (const InterfaceKind kind :
         {InterfaceKind::Rs232, InterfaceKind::Gpib, InterfaceKind::Rs485, InterfaceKind::Ethernet, InterfaceKind::Usb})
        m_kinds->Button(button++)->setEnabled(!m_locked && m_options.kinds.Has(kind));
}

Form InterfaceDialog::AddKindGroup(Form form, const char* title, Kind kind)
{
    return form.Group(title).EnabledIf([this, kind] { return !m_locked && m_kinds->Index() == kind; });
}

void InterfaceDialog::AddComPort(Form form, int id, int settingsId, int& port)
{
    const auto ports = form.Choice(id, "Port:", port, NumberTexts(1, ListedComPorts, "COM%d:"));
    form.Beside(ports)
        .BrowseButton(settingsId, [ports] { ConfigureComPort(std::max(ports->currentIndex(), 0)); })
        .SetVisible(CheckUserRight(Right::Interfaces));
}

void InterfaceDialog::AddEthernet(Form form)
{
    form.Edit(IdNetAddress, "Address:", m_netAddress).MaxLength(NetAddressLength);
    form.Edit(IdNetPort, "Port:", m_netPort).Width(NetPortDigits + 2).SetEnabled(m_options.portEditable);
    form.Display(IdOwnAddresses, "IP Computer:", GetNetworkAdapters().ipAddresses.join(" ; "));
    if (m_options.converterShown || m_options.converters.value_or(Flags<ConverterKind>()).Raw() != 0)
        AddConverter(form);
}

void InterfaceDialog::AddConverter(Form form)
{
    const Flags<ConverterKind> allowed = m_options.converters.value_or(Flags<ConverterKind>());
    const auto use = form.Check(IdConverter, "Converter", m_useConverter);
    Form group = form.Group("Protocol: (Modem / Serial-Converter)")
                     .VisibleIf([this] { return !m_locked && m_kinds->Index() == Ethernet; })
                     .EnabledIf(use);
    const auto modes =
        group.Radios({}, m_rs485Converter, {{IdRs232Converter, "RS232"}, {IdRs485Converter, "RS485"}}, Qt::Horizontal);
    modes->Button(0)->setEnabled(allowed.Has(ConverterKind::Rs232));
    modes->Button(1)->setEnabled(allowed.Has(ConverterKind::Rs485));
    group.Choice(IdConverterStation, "Address:", m_converterStation, NumberTexts(0, LastStation))
        .EnabledIf(modes->Button(1));
}

void InterfaceDialog::AddTiming(Form form)
{
    constexpr int NumberWidth = 6;
    Form errors = form.Group("Error handling");
    m_timeoutEdit = errors.Edit(IdTimeout, "Timeout:", m_timeout).Width(NumberWidth).Unit("s");
    errors.Choice(IdRetries, "Retries:", m_retries, NumberTexts(0, MostRetries));
    Form sending = form.Group("Send options");
    m_preCommandEdit = sending.Edit(IdPreCommand, "Pre-command (hex):", m_preCommand).MaxLength(PreCommandLength);
    sending.Number(IdPause, "Pause after send:", m_pause).Range(0, LongestPause).Unit("ms");
}

bool InterfaceDialog::OnValidate()
{
    bool isNumber = true;
    const double timeout = ParseFloatValue(m_timeout, &isNumber);
    if (!isNumber)
        return Refuse(m_timeoutEdit, text::SyntaxError);
    const bool hasNewPreCommand = m_device.sendOptions != m_preCommand;
    const QString preCommand = QString(m_preCommand).remove(' ');
    if (hasNewPreCommand && !IsWholeHexBytes(preCommand.toLatin1()))
        return Refuse(m_preCommandEdit, text::SyntaxError);
    if (!m_locked)
        StoreInterface();
    m_device.timeout = std::max(timeout, ShortestTimeout);
    m_device.retries = m_device.errorMode = m_retries;
    if (hasNewPreCommand)
        m_device.sendOptions = preCommand;
    m_device.sendOptionsValue = m_pause;
    return true;
}

void EditDeviceInterface(int index, InterfaceOptions options)
{
    DeviceInterfaceData& device = GetDevice(index);
    options.portEditable |= HasDeviceTrait(device.type, DeviceTrait::EditablePort);
    options.converters = options.converters.value_or(ConvertersOf(device.type));
    InterfaceDialog(device, device.openState != OpenState::Closed || IsDeviceInUse(index), options).DoModal();
}
