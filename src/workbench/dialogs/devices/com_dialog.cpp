#include "workbench/dialogs/devices/com_dialog.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "toolkit/lists/dialogs/list_view_selection.h"
#include "workbench/dialogs/texts.h"

#include <QDir>

#include <algorithm>

namespace {

UiTexts ParityTexts()
{
    return {text::None, text::ParityOdd, text::ParityEven};
}

UiTexts StopBitsTexts()
{
    return {"1", "1.5", "2"};
}

UiTexts HandshakeTexts()
{
    return {text::None, text::HandshakeHardware, text::HandshakeSoftware};
}

template <class Enum>
QString TextOf(const QStringList& texts, Enum value)
{
    return texts.value(static_cast<int>(value), QString::number(static_cast<int>(value)));
}

/// The names that survive replugging come first.
QStringList SerialDeviceFiles()
{
    QStringList paths;
    const auto add = [&paths](const QDir& folder, const QStringList& patterns) {
        for (const QString& name : folder.entryList(patterns, QDir::System | QDir::Files))
            paths.append(folder.filePath(name));
    };
    add(QDir("/dev/serial/by-id"), {});
    add(QDir("/dev"), {"ttyS*", "ttyUSB*", "ttyACM*", "ttyAMA*"});
    return paths;
}

QString PortLabel(int number, const std::vector<int>& present)
{
    return Format(std::ranges::binary_search(present, number) ? "COM%d:" : "(COM%d:)", number);
}

std::optional<int> ChoosePortIndex(const std::vector<int>& present)
{
    XLVSelectionDialog dialog(text::TitleSelectComPort);
    dialog.SetHelpContext(text::TopicInterfaceSelection.id);
    dialog.images = {LoadIcon(Icon::Interface)};
    for (int number = 1; number <= ComPortCount; ++number)
        dialog.entries.push_back({{PortLabel(number, present)}});
    return dialog.DoModal() == IdOk && dialog.chosenEntry >= 0 ? std::optional(dialog.chosenEntry) : std::nullopt;
}

bool IsPortInUse(int number)
{
    for (int index = 0; index < DeviceCount(); ++index) {
        if (IsDeviceInUse(index) && IsSerialDevice(index) && GetDevice(index).address == number)
            return true;
    }
    return false;
}

void LogPortChange(const QString& change)
{
    TheAuditTrail().LogProjectAction(AuditAction::SerialPortChanged, nullptr, {change});
}

QString DescribeChange(int number, const LineSettings& now, const LineSettings& before)
{
    return Format(text::ComPortChange, number, now.baudRate, TextOf(ParityTexts(), now.parity), now.dataBits,
                  TextOf(StopBitsTexts(), now.stopBits), TextOf(HandshakeTexts(), now.handshake), before.baudRate,
                  TextOf(ParityTexts(), before.parity), before.dataBits, TextOf(StopBitsTexts(), before.stopBits),
                  TextOf(HandshakeTexts(), before.handshake));
}

void SetModem(int number, bool present)
{
    std::vector<int> modems = platform::ModemComNumbers();
    std::erase(modems, number);
    if (present)
        modems.insert(std::ranges::upper_bound(modems, number), number);
    platform::SetModemComNumbers(modems);
    LogPortChange(Format("COM%d: Modem %s", number, present ? text::On : text::Off));
}

} // namespace

ComDialog::ComDialog(const UiText& title, QWidget* parent) : XDialog(title, parent)
{
    SetHelpContext(text::TopicInterfaceSelection.id);
}

void ComDialog::OnInitDialog()
{
    Form form = Body().Column().EnabledIf([this] { return !readOnly; });
    if (!devicePath.isEmpty())
        form.Combo(IdDevicePath, "Device file:", devicePath, SerialDeviceFiles()).Width(30);
    const Bound<QString> baudRate([this] { return QString::number(line.baudRate); },
                                  [this](const QString& entry) { line.baudRate = ParseIntValue(entry); });
    const auto rates = form.Combo(IdBaudRate, "Baudrate:", baudRate,
                                  {"300", "600", "1200", "2400", "4800", "9600", "19200", "38400", "57600", "115200",
                                   "230400", "460800", "500000", "921600", "1200000"});
    rates->setCompleter(nullptr);
    const auto isRate = [rates] {
        bool isNumber = false;
        return ParseIntValue(rates->currentText(), &isNumber) > 0 && isNumber;
    };
    rates.Check(isRate, "Please enter the baud rate as in 19200.");
    form.Choice(IdParity, "Parity:", line.parity, ParityTexts());
    form.ChoiceOfValues(IdDataBits, "Data bits:", line.dataBits, {{"7", 7}, {"8", 8}});
    form.Choice(IdStopBits, "Stop bits:", line.stopBits, StopBitsTexts());
    form.Choice(IdHandshake, "Handshake:", line.handshake, HandshakeTexts());
    if (!devicePath.isEmpty())
        form.Check(IdModem, "A modem for data calls is connected", hasModem);
    UpdateRules();
}

void ConfigureComPort(std::optional<int> portIndex)
{
    const std::vector<int> present = platform::EnumerateComPorts();
    if (!portIndex)
        portIndex = ChoosePortIndex(present);
    XCom* port = portIndex ? FindComPort(*portIndex + 1) : nullptr;
    if (!port)
        return;
    const int number = port->ComNumber();
    const bool inUse = IsPortInUse(number);
    if (inUse)
        ServiceMessage(text::InterfaceUsedForAcquisition);

    const QString formerPath = platform::SerialDevicePath(number);
    ComDialog dialog(PortLabel(number, present));
    dialog.line = port->Settings();
    dialog.devicePath = formerPath;
    const bool hadModem = std::ranges::count(platform::ModemComNumbers(), number) > 0;
    dialog.hasModem = hadModem;
    dialog.readOnly = inUse;
    if (dialog.DoModal() != IdOk)
        return;
    // A script, a schedule or a client may have started a measurement meanwhile.
    if (!inUse && IsPortInUse(number))
        return ServiceMessage(text::InterfaceUsedForAcquisition);

    if (const QString path = dialog.devicePath.trimmed(); path != formerPath) {
        platform::SetSerialDevicePath(number, path);
        LogPortChange(Format("COM%d: %s (%s)", number, platform::SerialDevicePath(number), formerPath));
    }
    if (dialog.hasModem != hadModem)
        SetModem(number, dialog.hasModem);
    if (dialog.line != port->Settings()) {
        LogPortChange(DescribeChange(number, dialog.line, port->Settings()));
        port->Configure(dialog.line);
    }
    SaveCfgFile();
}
