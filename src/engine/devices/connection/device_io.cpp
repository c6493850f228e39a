#include "engine/devices/connection/device_io.h"

#include "common/log/log.h"
#include "common/strings/hex_text.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_type_table.h"
#include "platform/code_page.h"

#include <algorithm>
#include <limits>

namespace {

constexpr char AwaitReplyMarker[] = "\033Z";
constexpr char PauseMarker[] = "\033Y";
constexpr char TriggerMarker[] = "\033T";
constexpr char SecondTriggerMarker[] = "\033D";
constexpr int MarkerLength = 2;
constexpr char LineEnd[] = "\r\n";

constexpr int PauseStepMilliseconds = 100;
constexpr int LongestPauseSteps = 10;
constexpr int GpibRestMilliseconds = 150;
constexpr int MaxAwaitedReplyLength = 79;
constexpr int MaxPrefixLength = 200;
constexpr int DiscardSize = 2000;
constexpr qsizetype ExactReadChunk = 64 * 1024;
constexpr double DrainTimeout = 0.1;
/// An instrument that talks by itself never falls silent.
constexpr double LongestDrainSeconds = 10;

thread_local double longestPortTimeout = std::numeric_limits<double>::max();

void Rest(int milliseconds)
{
    if (milliseconds > 0)
        SleepMilliseconds(milliseconds);
}

void WritePart(const DeviceInterfaceData& device, Port& port, QByteArrayView part)
{
    if (part.isEmpty())
        return;
    Rest(device.sendDelayBefore);
    port.Write(part);
    Rest(device.sendOptionsValue);
}

void PauseFor(char digit)
{
    const int steps = digit == '0' ? LongestPauseSteps : digit - '0';
    if (steps <= LongestPauseSteps)
        Rest(steps * PauseStepMilliseconds);
}

bool WriteLineText(const DeviceInterfaceData& device, Port& port, QByteArrayView text)
{
    while (true) {
        const qsizetype awaitAt = text.indexOf(AwaitReplyMarker);
        const qsizetype pauseAt = text.indexOf(PauseMarker);
        if (pauseAt >= 0 && (awaitAt < 0 || pauseAt < awaitAt)) {
            WritePart(device, port, text.first(pauseAt));
            text = text.sliced(pauseAt + MarkerLength);
            if (text.isEmpty())
                return true;
            PauseFor(text.front());
            text = text.sliced(1);
        } else if (awaitAt >= 0) {
            WritePart(device, port, text.first(awaitAt).toByteArray().append(LineEnd));
            if (!port.ReadLine(MaxAwaitedReplyLength))
                return false;
            text = text.sliced(awaitAt + MarkerLength);
        } else {
            WritePart(device, port, text);
            return true;
        }
    }
}

qsizetype FindTriggerMarker(DeviceType type, const QByteArray& text)
{
    if (HasDeviceTrait(type, DeviceTrait::TakesGpibTextWhole))
        return -1;
    const qsizetype position = text.indexOf(TriggerMarker);
    return position >= 0 ? position : text.indexOf(SecondTriggerMarker);
}

void WriteGpibText(const DeviceInterfaceData& device, XGpib& port, QByteArray text)
{
    text.replace(AwaitReplyMarker, LineEnd);
    QByteArrayView rest = text;
    if (const qsizetype triggerAt = FindTriggerMarker(device.type, text); triggerAt >= 0) {
        WritePart(device, port, rest.first(triggerAt));
        port.Trigger();
        rest = rest.sliced(triggerAt + MarkerLength);
        for (int skipped = 0; skipped < 2 && (rest.startsWith('\r') || rest.startsWith('\n')); ++skipped)
            rest = rest.sliced(1);
    }
    WritePart(device, port, rest);
}

/// Null unless the device is on the bus.
XGpib* FindBusPort(int index)
{
    return GetInterfaceType(index) == InterfaceType::GPIB ? GetDeviceGpibPort(index) : nullptr;
}

bool HasPortInterface(int index)
{
    const InterfaceType type = GetInterfaceType(index);
    return IsSerialInterface(type) || type == InterfaceType::GPIB || type == InterfaceType::ETHERNET;
}

std::optional<QByteArray> ReadLineFromPort(int index, int maxLength)
{
    const std::shared_ptr<Port> port = GetDevicePort(index);
    if (!port)
        return std::nullopt;
    std::optional<QByteArray> line = port->ReadLine(maxLength);
    if (FindBusPort(index) && HasDeviceTrait(GetDevice(index).type, DeviceTrait::RestsAfterGpibReply))
        Rest(GpibRestMilliseconds);
    return line;
}

std::optional<QByteArray> ReadLineFromDriver(int index, int maxLength)
{
    DeviceCommandBlock block(DEV_CMD_RECEIVE_STRING, index);
    block.parameter = maxLength;
    ProcessDeviceCommand(nullptr, block);
    return block.bytes.isEmpty() ? std::nullopt : std::optional(block.bytes.left(maxLength));
}

} // namespace

bool StringToDevice(int index, const QByteArray& text, TextSecrecy secrecy)
{
    const DeviceInterfaceData& device = GetDevice(index);
    SendDeviceSendOptions(index);
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(secrecy == TextSecrecy::Secret ? "********" : FromCodePage(text), "StringToDevice");

    if (device.interfaceType == InterfaceType::USB) {
        DeviceCommandBlock block(DEV_CMD_SEND_STRING, index);
        block.bytes = text;
        ProcessDeviceCommand(nullptr, block);
    } else if (XGpib* bus = FindBusPort(index)) {
        WriteGpibText(device, *bus, text);
    } else if (const std::shared_ptr<Port> port = GetDevicePort(index)) {
        return WriteLineText(device, *port, text);
    }
    return true;
}

std::optional<QByteArray> StringFromDevice(int index, int maxLength)
{
    const bool isUsb = GetInterfaceType(index) == InterfaceType::USB;
    if (!isUsb && !HasPortInterface(index))
        return std::nullopt;
    std::optional<QByteArray> line = isUsb ? ReadLineFromDriver(index, maxLength) : ReadLineFromPort(index, maxLength);
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(line ? FromCodePage(*line) : "ERROR", "StringFromDevice");
    return line;
}

bool WriteDeviceBytes(int index, QByteArrayView data, bool withOptions)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (withOptions)
        SendDeviceSendOptions(index);
    Rest(device.sendDelayBefore);
    const std::shared_ptr<Port> port = GetDevicePort(index);
    const bool written = port && port->Write(data);
    if (withOptions)
        Rest(device.sendOptionsValue);
    return written;
}

bool ReadDeviceBytes(int index, std::span<std::uint8_t> buffer)
{
    if (const std::shared_ptr<Port> port = GetDevicePort(index))
        return port->ReadExact(buffer) > 0;
    return !HasPortInterface(index);
}

std::optional<QByteArray> ReadDeviceExactly(int index, qsizetype count)
{
    const std::shared_ptr<Port> port = GetDevicePort(index);
    if (!port || count < 0)
        return std::nullopt;
    QByteArray bytes;
    // It grows with what arrives, since the count is often the peer's claim.
    while (bytes.size() < count) {
        const qsizetype filled = bytes.size();
        bytes.resize(filled + std::min(count - filled, ExactReadChunk));
        const std::size_t got = port->ReadExact(
            {reinterpret_cast<std::uint8_t*>(bytes.data()) + filled, static_cast<std::size_t>(bytes.size() - filled)});
        if (got == 0)
            return std::nullopt;
        bytes.truncate(filled + static_cast<qsizetype>(got));
    }
    return bytes;
}

void SendDeviceSendOptions(int index)
{
    const QString& digits = GetDevice(index).sendOptions;
    if (const qsizetype length = std::min<qsizetype>(digits.size() / 2, MaxPrefixLength); length > 0)
        WriteDeviceBytes(index, HexToBytes(digits.toLatin1()).left(length));
}

void SetDeviceReceiveBuffer(int index, std::span<std::uint8_t> buffer, bool keepEos)
{
    if (XGpib* bus = FindBusPort(index))
        bus->StartAsyncRead(buffer, keepEos);
    else if (const std::shared_ptr<Port> port = GetDevicePort(index))
        port->SetReceiveBuffer(buffer);
}

int PollDeviceReceiveBuffer(int index)
{
    const std::shared_ptr<Port> port = GetDevicePort(index);
    return port ? static_cast<int>(port->PollReceive()) : 0;
}

int FlushDeviceInput(int index)
{
    StopDevicePortIO(index);
    const std::shared_ptr<Port> port = GetDevicePort(index);
    if (!port || FindBusPort(index))
        return 0;
    port->SetReceiveBuffer({});
    return static_cast<int>(port->DiscardInput());
}

bool DrainDeviceInput(int index)
{
    if (GetInterfaceType(index) == InterfaceType::GPIB)
        return false;
    const double timeout = SetDeviceTimeout(index, DrainTimeout);
    const double start = GetPerformanceSeconds();
    bool anyLine = false;
    while (GetPerformanceSeconds() - start < LongestDrainSeconds &&
           !StringFromDevice(index, DiscardSize).value_or(QByteArray()).isEmpty())
        anyLine = true;
    SetDeviceTimeout(index, timeout);
    return anyLine;
}

double GetDeviceTimeout(int index)
{
    return GetDevice(index).timeout;
}

double SetDeviceTimeout(int index, double seconds)
{
    ApplyDevicePortTimeout(index, seconds);
    return GetDevice(index).timeout.exchange(seconds);
}

double SetDeviceTimeoutAtLeast(int index, double seconds)
{
    return SetDeviceTimeout(index, std::max(seconds, GetDeviceTimeout(index)));
}

void ApplyDevicePortTimeout(int index, double seconds)
{
    if (const std::shared_ptr<Port> port = GetDevicePort(index))
        port->SetTimeout(static_cast<float>(std::min(seconds, longestPortTimeout)));
}

PortTimeoutLimit::PortTimeoutLimit(double seconds)
{
    longestPortTimeout = seconds;
}

PortTimeoutLimit::~PortTimeoutLimit()
{
    longestPortTimeout = std::numeric_limits<double>::max();
}

void SetDevicePortMode(int index, char terminator)
{
    GetDevice(index).terminatorAfterOpen = terminator;
}

void SetDevicePortParameter(int index, char terminator)
{
    GetDevice(index).terminator = terminator;
    if (const std::shared_ptr<Port> port = GetDevicePort(index))
        port->SetTerminator(terminator);
}

XCom* GetDeviceSerialPort(int index)
{
    return FindComPort(GetDevice(index).address);
}

XGpib* GetDeviceGpibPort(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return FindGpibPort(device.gpibBoard, device.address);
}

std::shared_ptr<Port> GetDevicePort(int index)
{
    if (GetInterfaceType(index) == InterfaceType::ETHERNET)
        return GetDeviceNetConnection(index);
    // Serial and GPIB ports live as long as the program, so these pointers own nothing.
    Port* const port = IsSerialDevice(index) ? static_cast<Port*>(GetDeviceSerialPort(index)) : FindBusPort(index);
    return {std::shared_ptr<Port>(), port};
}

void StopDevicePortIO(int index)
{
    if (XGpib* bus = FindBusPort(index))
        bus->Stop();
}

bool IsGpibServiceRequest(int index)
{
    XGpib* bus = FindBusPort(index);
    return bus && bus->IsServiceRequest();
}
