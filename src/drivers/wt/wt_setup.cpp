#include "drivers/wt/wt_setup.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/texts.h"
#include "common/time/waits.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/setup_data.h"
#include "drivers/kit/texts.h"
#include "drivers/wt/texts.h"
#include "drivers/wt/wt_driver.h"
#include "drivers/wt/wt_exchange.h"
#include "drivers/wt/wt_items.h"
#include "drivers/wt/wt_models.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/project/runtime/texts.h"
#include "engine/texts.h"

#include <QScopeGuard>

namespace {

using enum DeviceType;

constexpr double ReceiveTimeout = 5;
constexpr double SendTimeout = 10;
constexpr int SettlePause = 1000;
constexpr int LongestLine = 200;
constexpr int LongestErrorReply = 80;
constexpr int MostListingLines = 1000;
constexpr int OlderChannels = 14;

// Receiving

/// The instruments shorten the names of the sums, but do not take them back so.
QByteArray WithWholeSumNames(QByteArray item)
{
    const qsizetype at = item.indexOf("SIGM");
    if (at >= 0 && !IsAsciiLetter(static_cast<unsigned char>(item.mid(at + 4, 1).append('\0').front())))
        item.replace("SIGM", "SIGMA");
    return item.replace("SIGM,", "SIGMA,");
}

/// Restores how many items the instrument sends.
class KeptItemCount {
public:
    KeptItemCount(int index, WTItemKind kind) : m_index(index), m_command(CommandOf(kind))
    {
        const QByteArray reply = WTAsk(index, QByteArray(m_command) + "?\r\n").value_or(QByteArray());
        const qsizetype digit = std::ranges::find_if(reply, IsAsciiDigit) - reply.begin();
        m_count = LeadingInt(QByteArrayView(reply).sliced(digit));
    }
    KeptItemCount(const KeptItemCount&) = delete;
    KeptItemCount& operator=(const KeptItemCount&) = delete;
    ~KeptItemCount()
    {
        if (m_count > 0)
            WTSendCommand(m_index, FormatBytes("%s %d\r\n", m_command, m_count), WTAcknowledge::Expected);
    }

private:
    static const char* CommandOf(WTItemKind kind)
    {
        if (kind == WTItemKind::List)
            return ":NUMERIC:LIST:NUMBER";
        return kind == WTItemKind::Harmonics ? ":NUMERIC:HARMONICS:NUMBER" : ":NUMERIC:NORMAL:NUMBER";
    }

    const int m_index;
    const char* const m_command;
    int m_count = 0;
};

struct WTItemSetup {
    WTItemKind kind = WTItemKind::Normal;
    QByteArrayList items = {};
};

DeviceStatus StatusOfFailure(BusyWindow& window)
{
    return window.Update(0) ? DEV_STATUS_EXCEPTION : DEV_STATUS_CANCELLED;
}

enum class ListChoice {
    Ask,
    Standard,
    List
};

/// Who cancels the choice between the two kinds gets a standard setup, and `DEV_STATUS_CANCELLED`.
DeviceStatus ReceiveItems(const DriverCall& call, ListChoice choice, WTItemSetup& setup)
{
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    const OpenedDevice opened(call.index, ReceiveTimeout);
    if (!opened)
        return DEV_STATUS_EXCEPTION;
    const bool hasHarmonics = PrepareWTHarmonics(call, settings) && settings.harmonics;
    DeviceStatus status = DEV_STATUS_CONTINUE;
    if (hasHarmonics && call.device.type == WT1600) {
        setup.kind = WTItemKind::Harmonics;
    } else if (hasHarmonics && choice != ListChoice::Standard) {
        const RequestResult answer =
            choice == ListChoice::List
                ? REQ_NO
                : ShowRequestDialog(text::ZelkMessage, text::TypeOfSetup, text::GridStandard, text::HarmonicSetup);
        if (answer == REQ_CANCEL)
            status = DEV_STATUS_CANCELLED;
        setup.kind = answer == REQ_NO ? WTItemKind::List : WTItemKind::Normal;
    }
    const KeptItemCount kept(call.index, setup.kind);
    BusyWindow window(text::ReceivingSetup, setup.kind == WTItemKind::List ? WTListItems : WTNormalItems);
    const BusySection busy;
    const std::optional<QByteArrayList> items = ReadWTItems(call.index, setup.kind, &window);
    if (!items)
        return StatusOfFailure(window);
    for (const QByteArray& item : *items)
        setup.items += WithWholeSumNames(item);
    return status;
}

QByteArray ToFileData(const WTItemSetup& setup)
{
    QByteArray data = setup.kind == WTItemKind::Normal ? QByteArray() : WTListMarker.toByteArray();
    for (int number = 1; const QByteArray& item : setup.items)
        data += "ITEM" + QByteArray::number(number++) + ' ' + item + '\n';
    return data;
}

DeviceStatus ReceiveListing(const DriverCall& call, QByteArray& data)
{
    constexpr int UsualLines = 100;
    BusyWindow window(text::ReceivingSetup, UsualLines);
    const OpenedDevice opened(call.index, ReceiveTimeout, &window);
    if (!opened)
        return StatusOfFailure(window);
    const BusySection busy;
    WTSendCommand(call.index, "OS\n");
    for (int count = 0; count < MostListingLines; ++count) {
        const std::optional<QByteArray> line = WTReceiveReply(call.index, LongestLine);
        if (!line || !window.Update(std::min(count, UsualLines)))
            return StatusOfFailure(window);
        data += line->split('\n').front() + '\n';
        if (line->startsWith("EN"))
            break;
    }
    for (int channel = 1; channel <= OlderChannels; ++channel) {
        const std::optional<QByteArray> function = WTAsk(call.index, FormatBytes("OF%d?\r\n", channel));
        if (!function)
            break;
        data += function->trimmed() + "\r\n";
    }
    return DEV_STATUS_CONTINUE;
}

// Sending

/// Has the instrument show the items as well, in each of its layouts that has room for them.
QByteArrayList DisplayCommandsFor(DeviceType type, const QByteArray& command, int item)
{
    constexpr std::pair<int, const char*> Layouts[] = {{36, ":DISP:NUM:NORMAL:VAL4"},
                                                       {72, ":DISP:NUM:NORMAL:VAL8"},
                                                       {144, ":DISP:NUM:NORMAL:VAL16"},
                                                       {81, ":DISP:NUM:NORMAL:MATRIX"}};
    constexpr int ItemsOfWT1600 = 100;
    QByteArrayList commands;
    if (type == WT1600 && item <= ItemsOfWT1600)
        commands += QByteArray(command).replace(":NUMERIC", ":DISP:NORM");
    for (const auto& [items, layout] : Layouts) {
        if (type != WT1600 && item <= items)
            commands += QByteArray(command).replace(":NUMERIC", layout);
    }
    return commands;
}

class ItemSender {
public:
    ItemSender(const DriverCall& call, bool isList, bool showsItems)
        : m_call(call), m_isList(isList), m_showsItems(showsItems)
    {
    }

    /// One line of a setup file.
    bool Send(const QByteArray& line)
    {
        const DeviceType type = m_call.device.type;
        const int item = LeadingInt(QByteArrayView(line).sliced(std::min<qsizetype>(line.size(), 4)));
        if (!line.startsWith("ITEM") || item <= 0)
            return true;
        const bool isRefused = line.contains("NONE") && (type == WT3000 || type == WT500 || IsWT330Family(type));
        const char* const prefix = !m_isList ? ":NUMERIC:" : type == WT1600 ? ":NUM:HARM:" : ":NUM:LIST:";
        const QByteArray command = prefix + line + "\r\n";
        if (!isRefused && !SendChecked(command))
            return false;
        for (const QByteArray& shown : m_showsItems ? DisplayCommandsFor(type, command, item) : QByteArrayList()) {
            if (!WTSendCommand(m_call.index, shown, WTAcknowledge::Expected))
                return false;
        }
        return true;
    }

    bool IsAnswering() const { return WTAsk(m_call.index, ":STATus:ERR?\r\n", LongestErrorReply).has_value(); }

private:
    /// On a serial line only the answer to a query tells that the instrument has kept up.
    bool SendChecked(const QByteArray& command) const
    {
        if (!WTSendCommand(m_call.index, command, WTAcknowledge::Expected))
            return false;
        const InterfaceType port = m_call.device.interfaceType;
        const bool isSerial = port == InterfaceType::COMPORT || port == InterfaceType::RS422A;
        return !isSerial || IsAnswering();
    }

    const DriverCall& m_call;
    const bool m_isList;
    const bool m_showsItems;
};

TransferResult SendLines(const DriverCall& call, QByteArray data, bool showsItems)
{
    const bool isList = data.startsWith(WTListMarker);
    if (isList)
        data.remove(0, WTListMarker.size());
    BusyWindow window(text::SendingSetup, static_cast<double>(data.size()));
    const OpenedDevice opened(call.index, SendTimeout, &window);
    if (!opened)
        return opened.Result() == OpenResult::Busy ? TransferResult::Cancelled : TransferResult::Failed;
    const BusySection busy;
    if (call.device.type != WT1600)
        WTSendCommand(call.index, isList ? ":NUM:LIST:CLEAR ALL\r\n" : ":NUM:CLEAR ALL\r\n", WTAcknowledge::Expected);
    ItemSender sender(call, isList, showsItems && !isList);
    qsizetype done = 0;
    for (const QByteArray& line : data.split('\n')) {
        if (!sender.Send(line.trimmed()))
            return TransferResult::Failed;
        done += line.size() + 1;
        if (!window.Update(static_cast<double>(done)))
            return TransferResult::Cancelled;
    }
    // A plain port takes the texts also when nobody listens.
    const bool isConfirmed = WTTransportOf(call.device) != WTTransport::Port || sender.IsAnswering();
    return isConfirmed ? TransferResult::Done : TransferResult::Failed;
}

/// `Cancelled` also when the user does not agree to disturb a measurement.
TransferResult WTUploadItems(const DriverCall& call, const QByteArray& data)
{
    const int index = call.index;
    if (IsDeviceInUse(index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return TransferResult::Cancelled;
    bool showsItems = false;
    if (IsAnyTypeOf(call.device.type, {WT1600, WT500, WT1800, WT5000})) {
        const RequestResult answer =
            ShowRequestDialog(text::ZelkMessage, text::AdjustNumericDisplay, text::Yes, text::No);
        if (answer == REQ_CANCEL)
            return TransferResult::Cancelled;
        showsItems = answer == REQ_YES;
    }
    SuspendOnline(index);
    const auto resume = qScopeGuard([index] { ResumeDevice(index); });
    const TransferResult result = SendLines(call, data, showsItems);
    if (call.device.type != WT1600)
        SleepMilliseconds(SettlePause);
    QueryDeviceInfo(index);
    return result;
}

// The names of the items

QByteArrayList ItemsOf(const QByteArray& data)
{
    QByteArrayList items;
    for (const QByteArray& line : data.split('\n')) {
        if (line.startsWith("ITEM"))
            items += line.mid(line.indexOf(' ') + 1).trimmed();
    }
    return items;
}

void AddListItems(const QByteArrayList& items, int highestOrder, QStringList& texts)
{
    for (const QByteArray& item : items) {
        const bool isFormula = item.size() > 1 && item.front() == 'F' && IsAsciiDigit(item[1]);
        const QString name = FromCodePage(isFormula ? item.split(',').front() : item);
        texts += {name, name};
        for (int order = 1; order <= highestOrder; ++order)
            texts += Format("%s(%d)", name, order);
    }
}

} // namespace

DeviceStatus ReceiveWTSetup(const DriverCall& call)
{
    QByteArray data;
    if (IsNewerWT(call.device.type)) {
        WTItemSetup setup;
        call.block.status = ReceiveItems(call, ListChoice::Ask, setup);
        data = ToFileData(setup);
    } else {
        call.block.status = ReceiveListing(call, data);
    }
    const QString path = ReceivedSetupPath();
    if (!WriteDeviceSetupFile(path, call.device.type, data))
        call.block.status = DEV_STATUS_EXCEPTION;
    UnlockRemoteDevice(call.index);
    AskDeviceSetupFileName(call.block, path);
    return call.block.status;
}

DeviceStatus SendWTSetup(const DriverCall& call)
{
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return DEV_STATUS_CANCELLED;
    call.block.fileName = SelectDeviceSetupFile(call.index, text::SendSetup);
    const std::optional<QByteArray> data =
        call.block.fileName.isEmpty() ? std::nullopt : ReadSetupData(call.block.fileName, call.device.type);
    if (!data)
        return DEV_STATUS_CANCELLED;
    const TransferResult result = WTUploadItems(call, *data);
    if (result == TransferResult::Failed)
        ServiceMessage(text::DeviceNotReady);
    if (result == TransferResult::Done)
        return DEV_STATUS_CONTINUE;
    return result == TransferResult::Failed ? DEV_STATUS_EXCEPTION : DEV_STATUS_CANCELLED;
}

DeviceStatus ReadWTSetupItems(const DriverCall& call)
{
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    WTItemSetup received;
    QByteArrayList normal;
    QByteArrayList list;
    if (call.block.parameter != 0 && !call.device.lockedSetup.isEmpty()) {
        const QByteArray content = ReadWholeFile(call.device.lockedSetup).value_or(QByteArray());
        const QByteArray data = FindDeviceSetupData(content).value_or(QByteArrayView()).toByteArray();
        (data.startsWith(WTListMarker) && call.device.type != WT1600 ? list : normal) = ItemsOf(data);
    } else if (const DeviceStatus status = ReceiveItems(call, ListChoice::Standard, received);
               status != DEV_STATUS_CONTINUE) {
        return status;
    }
    normal += received.items;
    if (list.isEmpty() && settings.harmonics && call.device.type != WT1600) {
        WTItemSetup harmonic;
        if (ReceiveItems(call, ListChoice::List, harmonic) == DEV_STATUS_CONTINUE && harmonic.kind == WTItemKind::List)
            list = harmonic.items;
    }
    QStringList texts;
    for (const QByteArray& item : normal)
        texts += FromCodePage(item);
    if (!list.isEmpty()) {
        texts.resize(WTNormalItems);
        AddListItems(list, settings.harmonicOrder, texts);
    }
    call.own.setupItems = texts;
    return DEV_STATUS_CONTINUE;
}
