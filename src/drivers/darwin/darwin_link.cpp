#include "drivers/darwin/darwin_link.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "drivers/darwin/darwin_driver.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/channel_list.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int LongestLine = 1000;
constexpr int MostLines = 10'000;
constexpr double ListTimeout = 3;
constexpr double ClockLead = 1;

/// Lines up to the one that begins with `end`; nothing when the device falls silent before.
std::optional<QByteArrayList> ReadLines(int index, QByteArrayView end)
{
    QByteArrayList lines;
    while (lines.size() < MostLines) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        if (!line)
            return std::nullopt;
        if (line->startsWith(end))
            return lines;
        lines += *line;
    }
    return std::nullopt;
}

std::optional<QByteArray> ReceiveDescription(int index)
{
    const OpenedDevice opened(index, ListTimeout);
    if (!opened)
        return std::nullopt;
    FlushDeviceInput(index);
    StringToDevice(index, "_C\r\n");
    const std::optional<QByteArrayList> equipment = ReadLines(index, "END");
    if (!equipment)
        return std::nullopt;
    StringToDevice(index, "TS5\033Z\033T\033ZCF0\r\n");
    const std::optional<QByteArrayList> modules = ReadLines(index, "E");
    if (!modules || modules->isEmpty())
        return std::nullopt;
    return equipment->join() + "----------\n" + modules->join();
}

/// "XV0.5,..."
bool ReadMeasuringInterval(int index, const QString& channel, DarwinSystemInfo& system)
{
    StringToDevice(index, FormatBytes("TS9\033Z\033T\033ZLF%s,%s\r\n", channel, channel));
    const std::optional<QByteArrayList> lines = ReadLines(index, "EN");
    if (!lines)
        return false;
    constexpr qsizetype NumberColumn = 2;
    for (const QByteArray& line : *lines) {
        if (line.startsWith("XV"))
            system.measuringInterval = std::max(LeadingDouble(line.sliced(NumberColumn)), 0.0);
    }
    return true;
}

} // namespace

bool InitDarwinDevice(int index, const DarwinSystemInfo& system)
{
    FlushDeviceInput(index);
    // Checksums, and the low byte first.
    if (!StringToDevice(index, "CS1\033Z") || !StringToDevice(index, "BO1\033Z"))
        return false;
    int input = 0;
    return std::ranges::all_of(system.UsedAnalogOutputs(), [&](int output) {
        return StringToDevice(index, FormatBytes("AO%s,C%02d\033Z", DarwinOutputName(output), ++input));
    });
}

void ReadyDarwinForPolls(int index)
{
    if (DeviceInterfaceData& device = GetDevice(index); !device.scanValues.empty())
        InitDarwinDevice(index, DarwinDriver::SettingsOf(device));
}

void ReleaseDarwinOutputs(int index, const DarwinSystemInfo& system)
{
    const std::vector<int> outputs = system.UsedAnalogOutputs();
    const bool answers = std::ranges::all_of(outputs, [index](int output) {
        return StringToDevice(index, FormatBytes("AO%s,OFF\033Z", DarwinOutputName(output)));
    });
    if (answers && !outputs.empty())
        StringToDevice(index, "UD0\033Z");
}

bool SetDarwinClock(const DriverCall& call, bool, const std::stop_token&)
{
    FlushDeviceInput(call.index);
    const bool answered = StringToDevice(call.index, MakeClockCommand(',', ClockLead) + "\033Z");
    StringToDevice(call.index, "UD0\033Z");
    return answered;
}

std::optional<DarwinSystemInfo> ReadDarwinConfiguration(int index)
{
    if (!CheckDeviceCommunication(index))
        return std::nullopt;
    const std::optional<QByteArray> description = ReceiveDescription(index);
    if (!description)
        return std::nullopt;
    WriteWholeFile(GetTempDirectory() + "dasystem.inf", *description);
    return ParseDarwinSystem(*description);
}

DeviceStatus ListDarwinChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table)
{
    table.resize(call.device.channelNames.size());
    StringToDevice(call.index, FormatBytes("IM3\033ZTS2\033Z\033T\033ZLF001,%s\r\n",
                                           call.device.channelNames.value(table.size() - 1)));
    return ReadChannelList(call, {}, table);
}

DeviceStatus ReadDarwinDeviceInfo(const DriverCall& call, DarwinSystemInfo& system)
{
    if (call.device.channelNames.isEmpty() || !CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    const OpenedDevice opened(call.index, ListTimeout);
    if (!opened)
        return opened.FailureStatus();
    FlushDeviceInput(call.index);
    if (!ReadMeasuringInterval(call.index, call.device.channelNames.first(), system))
        return DEV_STATUS_ERROR;
    std::vector<DeviceChannelInfo> table;
    const DeviceStatus status = ListDarwinChannels(call, table);
    if (status == DEV_STATUS_CONTINUE)
        call.own.channelInfo = std::move(table);
    return status;
}
