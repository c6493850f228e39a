// Lending devices of the measurement to other threads.

#include "engine/acquisition/engine/device_control.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/hooks/remote_client.h"

namespace {

constexpr int SharingTraceCategory = 1100;
constexpr double OutputWaitSeconds = 10;

enum class CompanionRequest {
    Resume = 0,
    Suspend = 1
};

void Trace(const char* step, int index)
{
    if (IsTraceCategoryOn(SharingTraceCategory))
        TraceCategory(SharingTraceCategory, QString::number(index), step);
}

bool SharesInterface(const DeviceInterfaceData& device, const DeviceInterfaceData& other)
{
    if (&device == &other)
        return true;
    if (device.interfaceType != other.interfaceType)
        return false;
    if (IsSerialInterface(device.interfaceType))
        return device.address == other.address;
    // At another port it has a connection of its own.
    if (device.interfaceType == InterfaceType::ETHERNET)
        return device.address == other.address && device.netAddress.compare(other.netAddress, Qt::CaseInsensitive) == 0;
    return device.interfaceType == InterfaceType::GPIB;
}

/// The device need not be among the configured ones: a new one is tested before it is added.
std::vector<DeviceInterfaceData*> DevicesOnInterfaceOf(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    std::vector<DeviceInterfaceData*> devices;
    for (DeviceInterfaceData& other : ConfiguredDevices()) {
        if (SharesInterface(device, other))
            devices.push_back(&other);
    }
    if (!IsConfiguredDevice(index))
        devices.push_back(&device);
    return devices;
}

RemotePayload CompanionPayload(int index, CompanionRequest request)
{
    return {.value = index, .extra = static_cast<int>(request)};
}

OpenState SuspendInService(int index)
{
    const auto answer = Connected<RemoteClient>().AskService(
        ZSERV_MSG_RESUME_DEVICE, CompanionPayload(index, CompanionRequest::Suspend), GetDevice(index).busyWaitTimeout);
    return answer && answer->value >= 0 ? static_cast<OpenState>(answer->value) : OpenState::Closed;
}

} // namespace

bool ShareInterface(int index, int other)
{
    return SharesInterface(GetDevice(index), GetDevice(other));
}

OpenState SuspendOnline(int index)
{
    Trace("SuspendOnline1", index);
    if (Connected<RemoteClient>().IsCompanionConnected())
        return SuspendInService(index);

    const ZEL& engine = TheEngine();
    DeviceInterfaceData& device = GetDevice(index);
    const bool first = device.onlineSuspendCount == 0;
    if (first) {
        Trace("SuspendOnline2", index);
        const auto isWritten = [&device] {
            const OutputState outputs = device.measurementHold;
            // Those of a suspended device wait until it is resumed.
            return outputs == OutputState::None ||
                   (outputs == OutputState::Waiting && device.suspendAtStart != SuspendMode::Running);
        };
        engine.WaitForMeasurement(isWritten, OutputWaitSeconds);
        Trace("SuspendOnline3", index);
    }

    std::vector<const DeviceInterfaceData*> taken;
    for (DeviceInterfaceData* sharing : DevicesOnInterfaceOf(index)) {
        if (sharing->onlineSuspendCount++ == 0)
            taken.push_back(sharing);
    }
    Trace("SuspendOnline4", index);
    for (const DeviceInterfaceData* other : taken) {
        const auto isFree = [other] {
            return !other->pollStart || other->onlineSuspendCount == 0 || IsWaitingForFile(*other);
        };
        if (!engine.WaitForMeasurement(isFree, other->busyWaitTimeout))
            Trace("SuspendOnline TO", index);
    }
    // Only now: a running poll may have had the port open just for itself.
    if (first)
        device.heldOpenState = device.openState;
    Trace("SuspendOnline5", index);
    return device.openState;
}

bool ResumeDevice(int index)
{
    if (RemoteClient& service = Connected<RemoteClient>(); service.IsCompanionConnected()) {
        service.ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_RESUME_DEVICE,
                                   CompanionPayload(index, CompanionRequest::Resume));
        return false;
    }
    for (DeviceInterfaceData* device : DevicesOnInterfaceOf(index)) {
        int count = device->onlineSuspendCount;
        do {
            // Before the count falls: the measurement must not find the port still held.
            if (count <= 1)
                device->heldOpenState = OpenState::Closed;
        } while (count > 0 && !device->onlineSuspendCount.compare_exchange_weak(count, count - 1));
    }
    return true;
}
