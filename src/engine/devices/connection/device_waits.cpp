#include "engine/devices/connection/device_waits.h"

#include "common/time/clock.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_type_table.h"
#include "platform/io/input_wait.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

/// The time-out can be changed meanwhile, and the link be closed.
constexpr double LongestWait = 0.25;

struct Waits {
    std::array<double, MaxDevices + 1> ends{}; ///< In precise seconds; 0 for none.
    // Of the same length: one entry for each device that waits.
    std::vector<int> devices;
    std::vector<int> inputs;
};

Waits waits;

int FindInput(int index)
{
    const InterfaceType type = GetInterfaceType(index);
    if (type == InterfaceType::ETHERNET) {
        const std::shared_ptr<XNet> link = GetDeviceNetConnection(index);
        return link ? link->InputDescriptor() : -1;
    }
    const XCom* const port = IsSerialInterface(type) ? GetDeviceSerialPort(index) : nullptr;
    return port ? port->InputDescriptor() : -1;
}

void Remove(std::size_t position)
{
    waits.ends[waits.devices[position]] = 0;
    waits.devices[position] = waits.devices.back();
    waits.inputs[position] = waits.inputs.back();
    waits.devices.pop_back();
    waits.inputs.pop_back();
}

} // namespace

void AwaitDeviceInput(int index, double seconds)
{
    EndDeviceWait(index);
    const int input = seconds > 0 ? FindInput(index) : -1;
    if (input < 0)
        return;
    waits.ends[index] = GetPerformanceSeconds() + std::min(seconds, LongestWait);
    waits.devices.push_back(index);
    waits.inputs.push_back(input);
}

double DeviceWaitLeft(int index)
{
    return waits.ends[index] == 0 ? 0 : std::max(waits.ends[index] - GetPerformanceSeconds(), 0.0);
}

void EndDeviceWaits()
{
    if (waits.inputs.empty())
        return;
    static std::vector<platform::WatchedInput> watched;
    watched.clear();
    for (const int input : waits.inputs)
        watched.push_back({input});
    platform::WaitForInput(watched, {});
    const double now = GetPerformanceSeconds();
    for (std::size_t position = watched.size(); position-- > 0;) {
        if (watched[position].hasInput || now >= waits.ends[waits.devices[position]])
            Remove(position);
    }
}

void EndDeviceWait(int index)
{
    if (waits.ends[index] != 0)
        Remove(std::ranges::find(waits.devices, index) - waits.devices.begin());
}

std::span<const int> WaitingDevices()
{
    return waits.devices;
}

std::span<const int> AwaitedInputs()
{
    return waits.inputs;
}
