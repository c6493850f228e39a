#include "engine/devices/connection/record_port.h"

#include "engine/devices/ports/xcom.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_interface_data.h"

#include <algorithm>

namespace {

constexpr int MaxRecordLineLength = 500;

Port* FindPort(const DeviceInterfaceData& record)
{
    if (IsSerialInterface(record.interfaceType))
        return FindComPort(record.address);
    if (record.interfaceType == InterfaceType::GPIB)
        return FindGpibPort(record.gpibBoard, record.address);
    return record.interfaceType == InterfaceType::ETHERNET ? record.netLink.get() : nullptr;
}

OpenResult OpenPort(DeviceInterfaceData& record, OpenFlags flags)
{
    if (record.interfaceType == InterfaceType::ETHERNET) {
        record.netLink = std::make_shared<XNet>();
        return ToOpenResult(record.netLink->Connect(record.netAddress, record.address, flags));
    }
    bool opened = false;
    if (auto* serial = dynamic_cast<XCom*>(FindPort(record)))
        opened = serial->Open(flags);
    else if (auto* bus = dynamic_cast<XGpib*>(FindPort(record)))
        opened = bus->Open(record.gpibBoard, record.address, flags);
    return opened ? OpenResult::Ok : OpenResult::Failed;
}

} // namespace

OpenResult OpenRecordPort(DeviceInterfaceData& record, double timeout, OpenFlags flags)
{
    const OpenResult result = OpenPort(record, flags);
    if (result == OpenResult::Ok && timeout != 0)
        FindPort(record)->SetTimeout(static_cast<float>(timeout));
    return result;
}

void ClosePortObject(DeviceInterfaceData& record)
{
    if (Port* port = FindPort(record))
        port->Close();
    record.netLink.reset();
}

void WriteDeviceText(const DeviceInterfaceData& record, QByteArrayView data)
{
    if (Port* port = FindPort(record))
        port->Write(data);
}

QByteArray ReadDeviceLineText(const DeviceInterfaceData& record, int maxLength)
{
    Port* port = FindPort(record);
    return port ? port->ReadLine(std::min(maxLength, MaxRecordLineLength)).value_or(QByteArray()) : QByteArray();
}

std::size_t ReadPortBytes(const DeviceInterfaceData& record, std::span<std::uint8_t> buffer)
{
    Port* port = FindPort(record);
    return port ? port->ReadExact(buffer) : 0;
}

int HasDeviceInput(const DeviceInterfaceData& record)
{
    if (const auto* serial = dynamic_cast<XCom*>(FindPort(record)))
        return static_cast<int>(serial->BytesWaiting());
    if (auto* link = dynamic_cast<XNet*>(FindPort(record)))
        return link->Peek() > 0;
    return record.interfaceType == InterfaceType::GPIB;
}
