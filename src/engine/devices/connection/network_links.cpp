#include "engine/devices/connection/network_links.h"

#include "common/system/system_info.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_type_table.h"

#include <mutex>

namespace {

/// Guards `netLink` of all records, which a hand-over moves from one to another.
std::mutex linkMutex;

void UseOwnLink(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    device.netOwner = index;
    device.ownsNetLink = true;
    if (device.netLink)
        device.netLink->ownerDevice = index;
}

bool HasLinkFor(const DeviceInterfaceData& owner, const DeviceInterfaceData& device)
{
    return owner.interfaceType == InterfaceType::ETHERNET && owner.netLink && owner.netLink->IsConnected() &&
           owner.address == device.address && owner.netAddress.compare(device.netAddress, Qt::CaseInsensitive) == 0;
}

bool NeedsLinkOf(const DeviceInterfaceData& device, int ownerIndex)
{
    return device.interfaceType == InterfaceType::ETHERNET && device.netOwner == ownerIndex &&
           (device.inUse || device.openState != OpenState::Closed);
}

} // namespace

void InitNetworkDevice(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (device.interfaceType != InterfaceType::ETHERNET)
        return;
    const DeviceTcpPort port = FindTypeFact(device.type, &DeviceTypeInfo::tcpPort).value_or(DeviceTcpPort());
    if (port.number != 0 && device.address != port.number && device.address < port.ownChoiceFrom)
        device.address = port.number;

    const std::scoped_lock lock(linkMutex);
    if (!device.netLink) {
        device.netLink = std::make_shared<XNet>();
        UseOwnLink(index);
    }
}

int PrepareNetworkDevices(DeviceScope scope)
{
    int linkCount = 0;
    for (int index = 0; index < DeviceCount(); ++index) {
        if (scope == DeviceScope::All || !IsDeviceInUse(index))
            InitNetworkDevice(index);
        const std::scoped_lock lock(linkMutex);
        linkCount += GetDevice(index).netLink != nullptr;
    }
    return linkCount;
}

void ResetDeviceNetLink(int index)
{
    const std::scoped_lock lock(linkMutex);
    DeviceInterfaceData& device = GetDevice(index);
    device.netOwner = NoDevice;
    device.netLink.reset();
}

void PresetDeviceNetworkAddress(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    const QString ownAddress = GetNetworkAdapters().ipAddresses.value(0, "0.0.0.0");
    device.interfaceType = InterfaceType::ETHERNET;
    device.netAddress = ownAddress.left(ownAddress.lastIndexOf('.')) + ".0";
}

void ShareNetworkConnection(int index)
{
    const std::scoped_lock lock(linkMutex);
    DeviceInterfaceData& device = GetDevice(index);
    if (!device.netLink || device.netLink->IsConnected() || device.netLink->IsConnecting())
        return;
    for (int other = 0; other < DeviceCount(); ++other) {
        if (other != index && HasLinkFor(GetDevice(other), device)) {
            device.netOwner = other;
            device.ownsNetLink = false;
        }
    }
}

bool HandOverNetConnection(int index)
{
    const std::scoped_lock lock(linkMutex);
    DeviceInterfaceData& device = GetDevice(index);
    const bool borrowed = !device.ownsNetLink;
    int heir = NoDevice;
    for (int other = 0; other < DeviceCount() && !borrowed; ++other) {
        DeviceInterfaceData& user = GetDevice(other);
        if (other == index || !NeedsLinkOf(user, index))
            continue;
        if (heir == NoDevice) {
            heir = other;
            std::swap(device.netLink, user.netLink);
            UseOwnLink(heir);
        }
        user.netOwner = heir;
    }
    UseOwnLink(index);
    return borrowed || heir != NoDevice;
}

void LeaveAbandonedNetLink(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (device.ownsNetLink || IsNetDeviceConnected(index))
        return;
    if (const int ownerIndex = device.netOwner; IsConfiguredDevice(ownerIndex)) {
        const DeviceInterfaceData& owner = GetDevice(ownerIndex);
        if (owner.inUse && owner.ownsNetLink && owner.suspendAtStart == SuspendMode::Running)
            return;
    }
    const std::scoped_lock lock(linkMutex);
    UseOwnLink(index);
}

std::shared_ptr<XNet> GetDeviceNetConnection(int index)
{
    const std::scoped_lock lock(linkMutex);
    const DeviceInterfaceData& device = GetDevice(index);
    const int owner = device.netOwner;
    return device.netLink && owner >= 0 ? GetDevice(owner).netLink : nullptr;
}

bool IsNetDeviceConnected(int index)
{
    if (GetInterfaceType(index) != InterfaceType::ETHERNET)
        return true;
    const std::shared_ptr<XNet> link = GetDeviceNetConnection(index);
    return link && link->IsConnected();
}
