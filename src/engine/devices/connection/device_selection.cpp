#include "common/format.h"
#include "common/system/thread_rules.h"
#include "common/time/waits.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

namespace {

constexpr int MaxEchoLength = 80;

bool SharePort(const DeviceInterfaceData& a, const DeviceInterfaceData& b)
{
    if (IsSerialInterface(a.interfaceType))
        return IsSerialInterface(b.interfaceType) && a.address == b.address;
    if (a.interfaceType != b.interfaceType)
        return false;
    return a.interfaceType == InterfaceType::GPIB ||
           (a.address == b.address && a.netAddress.compare(b.netAddress, Qt::CaseInsensitive) == 0);
}

bool HasPortToShare(InterfaceType type)
{
    return IsSerialInterface(type) || type == InterfaceType::GPIB || type == InterfaceType::ETHERNET;
}

/// Looks and takes in one step, so that two threads never both find the port free.
bool TryToTakePort(int index)
{
    static std::mutex selectionMutex;
    const std::scoped_lock lock(selectionMutex);
    if (IsDevicePortBusy(index))
        return false;
    GetDevice(index).selected = true;
    return true;
}

bool IsSelectedByText(const DeviceInterfaceData& device)
{
    return device.interfaceType == InterfaceType::RS422A ||
           (device.interfaceType == InterfaceType::ETHERNET && device.protocol == LinkProtocol::Rs485Converter);
}

/// The station that did not echo its address is off, and will not echo the end of the exchange either.
std::atomic<bool>& IsSilent(int index)
{
    static std::array<std::atomic<bool>, MaxDevices + 1> silent;
    return silent.at(static_cast<std::size_t>(index));
}

/// How long a station may take for an echo at the speed of its line. The device's own time-out is meant for replies,
/// and would cost the other devices scans.
float LongestEchoSeconds(const Port& port)
{
    constexpr float LeastSeconds = 0.3f;
    constexpr float EchoBits = 400;
    const auto* line = dynamic_cast<const XCom*>(&port);
    const int baudRate = line ? line->Settings().baudRate : 0;
    return baudRate > 0 ? std::max(LeastSeconds, EchoBits / static_cast<float>(baudRate)) : LeastSeconds;
}

std::optional<QByteArray> ReadEcho(Port& port)
{
    const float timeout = port.Timeout();
    if (IsMeasurementThread())
        port.SetTimeout(std::min(timeout, LongestEchoSeconds(port)));
    const std::optional<QByteArray> echo = port.ReadLine(MaxEchoLength);
    port.SetTimeout(timeout);
    return echo;
}

/// False only for a wrong echo: a silent station shows in the exchange that follows.
bool AddressStation(int index, bool close)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (!IsSelectedByText(device))
        return true;
    const QByteArray selectText = MakeSelectString(index, close);
    const std::shared_ptr<Port> port = GetDevicePort(index);
    if (selectText.isEmpty() || !port)
        return true;
    port->Write(selectText);
    if (!HasDeviceTrait(device.type, DeviceTrait::EchoesSelectText))
        return true;
    if (close && IsSilent(index))
        return true;
    const std::optional<QByteArray> echo = ReadEcho(*port);
    IsSilent(index) = !echo;
    if (echo != selectText)
        SetLastDeviceError(LoadResourceText(echo ? text::UnrecognizedDeviceReply : text::TimeoutError));
    return !echo || echo == selectText;
}

} // namespace

bool IsDevicePortBusy(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    const auto holdsPort = [&device](const DeviceInterfaceData& other) {
        return other.selected && &other != &device && SharePort(device, other);
    };
    // The record behind the last device is the one being added, which its dialog can test.
    return HasPortToShare(device.interfaceType) &&
           (std::ranges::any_of(ConfiguredDevices(), holdsPort) || holdsPort(GetDevice(DeviceCount())));
}

bool IsDevicePortPolled(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return HasPortToShare(device.interfaceType) &&
           std::ranges::any_of(ConfiguredDevices(), [&device](const DeviceInterfaceData& other) {
               return other.pollStart && &other != &device && SharePort(device, other);
           });
}

QByteArray MakeSelectString(int index, bool close)
{
    const DeviceInterfaceData& device = GetDevice(index);
    const char* const letter = close ? "C" : "O";
    if (HasDeviceTrait(device.type, DeviceTrait::CompactSelectText))
        return FormatBytes("\033%s%02d\r\n", letter, device.secAddress);
    if (HasDeviceTrait(device.type, DeviceTrait::SpacedSelectText))
        return FormatBytes("\033%s %02d\r\n", letter, device.secAddress);
    return {};
}

OpenResult SelectDevice(int index, double waitSeconds)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (device.openState == OpenState::Closed || device.openState == OpenState::Blocked)
        return OpenResult::NotPossible;
    if (!WaitUntil([index] { return TryToTakePort(index); }, waitSeconds))
        return OpenResult::Busy;
    const bool converterIsLost = device.protocol != LinkProtocol::Direct && !IsNetDeviceConnected(index);
    if (converterIsLost || !AddressStation(index, false)) {
        device.selected = false;
        return OpenResult::NotPossible;
    }
    device.selectTime = GetLocalTimeSeconds();
    return OpenResult::Ok;
}

OpenResult DeselectDevice(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (!device.selected)
        return OpenResult::Ok;
    if (device.interfaceType == InterfaceType::GPIB && device.type != DeviceType::ALLDRV) {
        if (XGpib* port = GetDeviceGpibPort(index))
            port->GoToLocal();
    }
    const bool released = AddressStation(index, true);
    device.selected = false;
    return released ? OpenResult::Ok : OpenResult::NotPossible;
}
