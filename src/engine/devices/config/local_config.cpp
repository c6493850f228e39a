#include "engine/devices/config/local_config.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"

#include <stdexcept>

namespace {

void ReadLeadingInts(TextCursor& cursor, int count, std::span<int> values)
{
    for (int position = 0; position < count && position < std::ssize(values); ++position)
        values[position] = LeadingInt(cursor.TakeLine());
}

std::unique_ptr<DriverData> ReadA5000Settings(TextCursor cursor)
{
    auto settings = std::make_unique<DeviceLocalConfigA5000>();
    int count = 0;
    ScanNumbers(cursor.TakeLine(), settings->firstValue, count);
    ReadLeadingInts(cursor, count, settings->values);
    return settings;
}

QByteArray FormatA5000Settings(const DeviceLocalConfigA5000& settings)
{
    QByteArray text = FormatBytes("%d,%d\r\n", settings.firstValue, DeviceLocalConfigA5000::ValueCount);
    for (const int value : settings.values)
        text += FormatBytes("%d,0,0\r\n", value);
    return text;
}

std::unique_ptr<DriverData> ReadPDaqSettings(TextCursor cursor)
{
    auto settings = std::make_unique<PDaqSettings>();
    int channelCount = 0;
    int extraCount = 0;
    ScanNumbers(cursor.TakeLine(), settings->firstValue, settings->secondValue, channelCount, settings->fourthValue,
                extraCount);
    settings->name = cursor.TakeText();
    for (int channel = 0; channel < channelCount && !cursor.AtEnd(); ++channel) {
        auto& [first, second, third, fourth, fifth, sixth] = settings->channels.emplace_back().values;
        // The file has the fifth before the fourth.
        ScanNumbers(cursor.TakeLine(), first, second, third, fifth, fourth, sixth);
    }
    ReadLeadingInts(cursor, extraCount, settings->extraValues);
    return settings;
}

void ReadForFamily(DeviceInterfaceData& device, const QByteArray& text)
{
    const DeviceType family = GetDeviceFamily(device.type);
    if (family == DeviceType::OR1400)
        device.digitalInputsSwitch = LeadingInt(text);
    else if (family == DeviceType::A5000)
        device.driverSettings = ReadA5000Settings(TextCursor(text));
    else if (family == DeviceType::PDAQ)
        device.driverSettings = ReadPDaqSettings(TextCursor(text));
}

std::optional<QByteArray> FormatForFamily(const DeviceInterfaceData& device)
{
    if (GetDeviceFamily(device.type) == DeviceType::OR1400)
        return FormatBytes("%d\r\n", device.digitalInputsSwitch);
    if (const auto* settings = dynamic_cast<const DeviceLocalConfigA5000*>(device.driverSettings.get()))
        return FormatA5000Settings(*settings);
    return device.unreadLocalConfig;
}

} // namespace

void ReadDeviceLocalConfig(int index, const QByteArray& text)
{
    DeviceInterfaceData& device = GetDevice(index);
    DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
    block.bytes = text;
    ProcessDeviceCommand(nullptr, block);
    if (block.handled && block.status != DEV_STATUS_EXCEPTION)
        return;
    device.unreadLocalConfig = text;
    if (!device.inUse)
        ReadForFamily(device, text);
}

QByteArray FormatDeviceLocalConfig(int index)
{
    DeviceCommandBlock block(DEV_CMD_WRITE_LOCAL_CONFIG, index);
    ProcessDeviceCommand(nullptr, block);
    if (block.status == DEV_STATUS_EXCEPTION)
        throw std::runtime_error("a driver could not write its settings");
    if (block.handled)
        return block.bytes;
    const std::optional<QByteArray> text = FormatForFamily(GetDevice(index));
    return text ? QByteArray(LocalConfigKey).append("\r\n").append(*text) : QByteArray();
}

bool FreeDeviceDriverSettings(int index)
{
    DeviceCommandBlock block(DEV_CMD_FREE_DEVICE_DATA, index);
    ProcessDeviceCommand(nullptr, block);
    return block.handled;
}
