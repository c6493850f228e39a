#include "common/files/key_value.h"
#include "common/numbers/number_scanner.h"
#include "common/system/program_state.h"
#include "engine/devices/commands/served_devices.h"
#include "engine/devices/config/config_keys.h"
#include "engine/devices/config/config_text.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/table/device_types.h"

#include <algorithm>

namespace {

constexpr double TimeoutInPlaceOfZero = 0.5;
constexpr int DefaultDeviceChannels = 10;
/// Far above any instrument; it only keeps a damaged number from taking all memory.
constexpr int MaxDeviceChannels = 1'000'000;

int IntOr(QByteArrayView text, QByteArrayView key, int fallback)
{
    const std::optional<KeyValueResult> value = FindKeyValue(text, key);
    return value ? value->IntValue() : fallback;
}

/// Leaves an equal text alone, which the measurement thread may be reading.
void Update(QString& field, const QString& value)
{
    if (field != value)
        field = value;
}

void ReadText(QByteArrayView text, QByteArrayView key, QString& field)
{
    if (const std::optional<KeyValueResult> value = FindKeyValue(text, key))
        Update(field, value->TextValue());
}

/// A key of the head, which is read in upper case, without its colon.
QByteArray HeadKey(const char* key)
{
    return QByteArray(key).toUpper().chopped(1);
}

void ReadProgramValues(QByteArrayView head)
{
    if (!head.contains(CfgKey::Directories))
        return;
    DeviceManagerSettings& settings = TheDeviceManagerSettings();
    ReadText(head, CfgKey::Directories, settings.configDirectory);
    settings.projectMultiMode = IntOr(head, HeadKey(CfgKey::MultiMode), 0) != 0;
    const int port = IntOr(head, CfgKey::Settings, settings.rmsGatewayPort);
    if (settings.rmsGatewayPort.exchange(port) != port)
        settings.rmsGatewayPortChanged = true;
}

void ReadSerialPorts(QByteArrayView rest)
{
    for (int number = 1; number <= ComPortCount; ++number) {
        LineSettings line;
        const QByteArray key = CfgKey::Com + QByteArray::number(number);
        if (const std::optional<KeyValueResult> value = FindKeyValue(rest, key)) {
            rest = rest.sliced(rest.indexOf(key));
            ScanNumbers(value->position.ScanToken(), line.baudRate, line.parity, line.dataBits, line.stopBits);
            line.handshake = static_cast<Handshake>(IntOr(rest, HeadKey(CfgKey::Handshake), 0));
        }
        if (XCom* port = FindComPort(number); port->Settings() != line)
            port->Configure(line);
    }
}

struct DeviceBlock {
    DeviceType type = DeviceType::None;
    QString comment;
    QByteArray items; ///< Without the comment, in which the user may have typed what looks like a key.
};

/// Takes the next block off the text.
std::optional<DeviceBlock> TakeDeviceBlock(QByteArrayView& rest)
{
    const std::optional<KeyValueResult> typeName = FindKeyValue(rest, CfgKey::Device);
    if (!typeName)
        return std::nullopt;
    DeviceBlock block{FindDeviceTypeByName(typeName->TextValue()), {}, {}};
    TextCursor cursor = typeName->position;
    bool commentSeen = false;
    while (!cursor.StartsWith(CfgKey::DeviceEnd)) {
        if (cursor.AtEnd())
            return std::nullopt;
        const QByteArrayView from = cursor.Rest();
        cursor.SkipLine();
        if (!commentSeen && from.startsWith(CfgKey::Comment)) {
            commentSeen = true;
            block.comment = cursor.TakeText().left(DeviceSettings::MaxCommentLength);
        } else {
            block.items.append(from.chopped(cursor.Rest().size()));
        }
    }
    rest = cursor.Rest();
    return block;
}

std::vector<DeviceBlock> SplitDeviceBlocks(QByteArrayView rest)
{
    std::vector<DeviceBlock> blocks;
    while (std::ssize(blocks) < MaxDevices) {
        std::optional<DeviceBlock> block = TakeDeviceBlock(rest);
        if (!block)
            break;
        if (block->type != DeviceType::None)
            blocks.push_back(std::move(*block));
    }
    return blocks;
}

LinkProtocol ToProtocol(int code)
{
    const auto protocol = static_cast<LinkProtocol>(code);
    const bool known = protocol == LinkProtocol::Rs232Converter || protocol == LinkProtocol::Rs485Converter;
    return known ? protocol : LinkProtocol::Direct;
}

void ReadInterfaceItems(DeviceInterfaceData& device, const DeviceBlock& block)
{
    const QByteArray& items = block.items;
    if (device.type != block.type)
        device.driverSettings.reset();
    SetDeviceIdentity(device, {block.type, IntOr(items, CfgKey::Specifier, 1)});
    device.active = IntOr(items, CfgKey::Active, 1) != 0;
    device.address = IntOr(items, CfgKey::Address, device.address);
    ReadText(items, CfgKey::NetAddress, device.netAddress);
    if (const auto portType = FindKeyValue(items, CfgKey::PortType))
        device.interfaceType = FindInterfaceTypeByName(portType->TextValue()).value_or(device.interfaceType);
    device.gpibBoard = IntOr(items, CfgKey::GpibBoard, device.gpibBoard);
    device.protocol = ToProtocol(IntOr(items, CfgKey::Protocol, 0));
    device.secAddress = IntOr(items, CfgKey::SecAddress, 1);
    device.channels = std::clamp(IntOr(items, CfgKey::Channels, device.channels), 0, MaxDeviceChannels);
}

void ReadErrorHandling(DeviceInterfaceData& device, QByteArrayView line)
{
    double timeout = device.timeout;
    ScanNumbers(line, timeout, device.retries, device.errorMode, device.errorOption4, device.errorOption5);
    device.timeout = timeout > 0 ? timeout : TimeoutInPlaceOfZero;
}

void ReadAutoRun(DeviceCommonSettings& autoRun, QByteArrayView line)
{
    int openOnDemand = autoRun.openOnDemand;
    ScanNumbers(line, autoRun.autoRunMode, autoRun.runsWithoutProject, autoRun.autoRunInterval, autoRun.singleProject,
                openOnDemand);
    autoRun.openOnDemand = openOnDemand;
}

void ReadTransferItems(DeviceInterfaceData& device, const QByteArray& items)
{
    if (const auto value = FindKeyValue(items, CfgKey::ErrorHandling))
        ReadErrorHandling(device, value->position.ScanToken());
    if (auto value = FindKeyValue(items, CfgKey::SendOptions)) {
        Update(device.sendOptions, value->position.TakeText());
        device.sendOptionsValue = LeadingInt(value->position.ScanToken());
    }
}

void ReadOptionItems(DeviceInterfaceData& device, const DeviceBlock& block)
{
    const QByteArray& items = block.items;
    Update(device.comment, block.comment);
    ReadText(items, CfgKey::LockedSetup, device.lockedSetup);
    if (!device.inUse) // It has told its own since.
        ReadText(items, CfgKey::Serial, device.serial);
    if (device.serial.contains(LocalConfigKey))
        device.serial.clear();
    device.trigger = IntOr(items, CfgKey::Trigger, device.trigger) != 0;
    // A measurement can take it only between two polls, and is told by itself.
    if (const auto value = FindKeyValue(items, CfgKey::Suspend); value && device.engineRunMark == PollState::Unused)
        device.suspendAtStart = static_cast<SuspendMode>(std::max(value->IntValue(), 0));
    if (const auto value = FindKeyValue(items, CfgKey::AutoRun))
        ReadAutoRun(device.autoRun, value->position.ScanToken());
    ReadText(items, CfgKey::UsbId, device.usbId);
}

std::optional<QByteArray> FindLocalSection(const QByteArray& items)
{
    qsizetype keyAt = items.lastIndexOf(LocalConfigKey);
    if (keyAt < 0)
        keyAt = items.indexOf("\nLOCAL:");
    // Before the end of the device's own items it is a damaged serial number.
    if (keyAt < 0 || keyAt < items.indexOf(CfgKey::Trigger))
        return std::nullopt;
    TextCursor cursor(QByteArrayView(items).sliced(keyAt + 1));
    cursor.SkipLine();
    return cursor.Rest().toByteArray();
}

void ReadDevice(int index, const DeviceBlock& block, bool keepInterface)
{
    DeviceInterfaceData& device = GetDevice(index);
    // Another program has changed the file while the user is in a dialog of the driver. The dialog refers to the
    // driver's settings, and what he has entered for the interface stands in the record already.
    const bool isServed = IsBeingServed(index);
    const bool isInDialog = isServed && !IsServiceMode();
    if (!keepInterface && !isInDialog)
        ReadInterfaceItems(device, block);
    if (!isInDialog)
        ReadTransferItems(device, block.items);
    ReadOptionItems(device, block);
    if (isServed)
        return;
    device.unreadLocalConfig.reset();
    if (const std::optional<QByteArray> local = FindLocalSection(block.items))
        ReadDeviceLocalConfig(index, *local);
}

/// How many records from the start of the table must keep their places.
int CountUpToLastInUse()
{
    int count = DeviceCount();
    while (count > 0 && !GetDevice(count - 1).inUse && !IsBeingServed(count - 1))
        --count;
    return count;
}

/// The other program has removed one before it. Its new place would belong to another device of the type.
bool IsMoved(const std::vector<DeviceBlock>& blocks, int index)
{
    const auto isIt = [&device = GetDevice(index)](const DeviceBlock& block) {
        return device.Id() == DeviceId{block.type, IntOr(block.items, CfgKey::Specifier, 1)};
    };
    return GetDevice(index).inUse && !isIt(blocks[index]) && std::ranges::any_of(blocks, isIt);
}

bool FitsDevicesInUse(const std::vector<DeviceBlock>& blocks)
{
    const int count = CountUpToLastInUse();
    if (std::ssize(blocks) < count)
        return false;
    for (int index = 0; index < count; ++index) {
        if (blocks[index].type != GetDevice(index).type || IsMoved(blocks, index))
            return false;
    }
    return true;
}

void ResetRecordsAboveThoseInUse()
{
    for (int index = CountUpToLastInUse(); index < DeviceCount(); ++index) {
        FreeDeviceDriverSettings(index);
        ResetDeviceNetLink(index);
        GetDevice(index) = DeviceInterfaceData();
    }
}

void MakeDefaultDevice()
{
    DeviceInterfaceData& device = GetDevice(0);
    SetDeviceIdentity(device, {DeviceType::TESTDRV, 1});
    device.active = true;
    device.interfaceType = InterfaceType::NOPORT;
    device.address = 1;
    device.channels = DefaultDeviceChannels;
    device.unreadLocalConfig.reset();
    SetDeviceCount(1);
}

void ReadDevices(const std::vector<DeviceBlock>& blocks, bool keepInUse)
{
    if (keepInUse)
        ResetRecordsAboveThoseInUse();
    const int count = static_cast<int>(blocks.size());
    for (int index = 0; index < count; ++index)
        ReadDevice(index, blocks[index], keepInUse && GetDevice(index).inUse);
    SetDeviceCount(count);
}

} // namespace

bool ApplyDeviceConfiguration(const QByteArray& text, CfgLoadFlags flags)
{
    const qsizetype devicesAt = text.indexOf(CfgKey::Devices);
    if (devicesAt < 0)
        return false;
    const QByteArray head = text.first(devicesAt).toUpper();
    const qsizetype portsAt = head.indexOf(HeadKey(CfgKey::Interfaces));
    if (portsAt < 0 || !(head.contains(CfgKey::Header) || head.contains(CfgKey::OldHeader)))
        return false;

    const bool withDevices = !flags.Has(CfgLoadFlag::HeadOnly);
    const bool keepInUse = flags.Has(CfgLoadFlag::KeepDevicesInUse);
    const std::vector<DeviceBlock> blocks = SplitDeviceBlocks(QByteArrayView(text).sliced(devicesAt));
    if (withDevices && keepInUse && !FitsDevicesInUse(blocks))
        return false;

    ReadProgramValues(head);
    ReadSerialPorts(QByteArrayView(head).sliced(portsAt));
    if (withDevices)
        ReadDevices(blocks, keepInUse);
    if (DeviceCount() == 0)
        MakeDefaultDevice();
    return true;
}
