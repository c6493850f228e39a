#include "features/import/measurement_protocol.h"

#include "common/log/guarded.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/import/text_lines.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/scan/time_base.h"
#include "platform/code_page.h"

#include <algorithm>

namespace {

constexpr QByteArrayView SerialKey = "Seriennummer:";
constexpr int LeastColumns = 3;
constexpr int ImportedDecimals = 2;
constexpr double ShortestInterval = 1;

struct ProtocolHeader {
    QString serialNumber;
    QStringList columns; ///< Without that of the time.
};

/// Leaves the lines at the first scan.
std::optional<ProtocolHeader> ReadHeader(TextLines& lines)
{
    const auto next = [&lines] { return lines.Next().value_or(QByteArrayView()).trimmed(); };
    if (!next().startsWith("Header:"))
        return std::nullopt;
    QByteArrayView line = next();
    if (!line.contains(SerialKey))
        return std::nullopt;
    line = line.sliced(line.indexOf(SerialKey) + SerialKey.size());
    ProtocolHeader header{FromCodePage(TakeTextField(line).trimmed()), {}};

    next();
    for (line = next(); !line.isEmpty();)
        header.columns += FromCodePage(TakeTextField(line));
    if (header.columns.size() < LeastColumns || header.columns.size() > MaxImportChannels)
        return std::nullopt;
    header.columns.removeFirst();

    while (const std::optional<QByteArrayView> skipped = lines.Next()) {
        if (skipped->startsWith("Data:"))
            break;
    }
    return header;
}

const ProtocolDeviceSettings* FindWritingDevice(const QString& serialNumber)
{
    for (const DeviceInterfaceData& device : ConfiguredDevices()) {
        if (device.type == DeviceType::OPCUA && device.serial.compare(serialNumber, Qt::CaseInsensitive) == 0)
            return dynamic_cast<const ProtocolDeviceSettings*>(device.driverSettings.get());
    }
    return nullptr;
}

std::vector<ImportChannelInfo> DescribeChannels(const ProtocolHeader& header)
{
    const ProtocolDeviceSettings* const device = FindWritingDevice(header.serialNumber);
    std::vector<ImportChannelInfo> records;
    for (const QString& column : header.columns) {
        const QString name = device ? device->ChannelNameOfItem(column) : QString();
        records.push_back(
            {.channelName = name.isEmpty() ? QString::number(records.size() + 1) : name, .decimals = ImportedDecimals});
    }
    return records;
}

/// Takes the line's first field. Nothing when that is no date.
std::optional<TimeValue> TakeTime(QByteArrayView& line)
{
    constexpr int DateFields = 3;
    TimeFields at;
    const int count =
        ScanSeparatedIntegers(TakeTextField(line), {&at.day, &at.month, &at.year, &at.hour, &at.minute, &at.second});
    const TimeValue time = MakeTimeValue(at);
    return count >= DateFields && time != InvalidTimeValue ? std::optional(time) : std::nullopt;
}

/// Calls `take` with the time and the rest of each scan's line, until that returns false.
template <class Take>
void ForEachScan(TextLines& lines, CProject& project, Take take)
{
    TimeRange& times = project.recorded.fileRange;
    std::int64_t count = 0;
    while (std::optional<QByteArrayView> line = lines.Next()) {
        const std::optional<TimeValue> time = TakeTime(*line);
        if (!time)
            continue;
        times = {++count == 1 ? *time : times.first, *time};
        if (count == 2)
            SetScanInterval(project, std::max(times.last - times.first, ShortestInterval));
        if (!take(*time, line->trimmed()))
            break;
    }
    project.recorded.totalRange = times;
}

std::shared_ptr<CProject> DescribeOnly(TextLines& lines, const ProtocolHeader& header, CProject& project)
{
    ScanDeviceEntry& device = project.scanDevices.emplace_back();
    device.deviceType = DeviceType::OPCUA;
    device.serialNumber = header.serialNumber;
    ForEachScan(lines, project, [](TimeValue, QByteArrayView) { return true; });
    return project.shared_from_this();
}

std::shared_ptr<CProject> ReadScans(TextLines& lines, const ProtocolHeader& header, ImportedProject& target)
{
    if (!target.Begin(DescribeChannels(header), static_cast<double>(lines.Size())))
        return nullptr;
    // A line that ends early leaves the other channels at their last values.
    std::vector cells(header.columns.size(), ScanChannelInfo::WithStatus(ValueStatus::NoData));
    bool written = true;
    ForEachScan(lines, target.Project(), [&](TimeValue time, QByteArrayView values) {
        if (!target.ShowProgress(static_cast<double>(lines.Position())))
            return false;
        for (auto cell = cells.begin(); cell != cells.end() && !values.isEmpty(); ++cell)
            *cell = ParseImportValue(TakeTextField(values));
        written = target.AddScan(time, cells);
        return written;
    });
    if (!written || lines.HasFailed() || target.ScanCount() == 0)
        return nullptr;
    return target.Finish(DeviceType::OPCUA, header.serialNumber);
}

} // namespace

std::shared_ptr<CProject> ImportMeasurementProtocol(const QString& filePath, const QString& projectPath,
                                                    ImportOptions options)
{
    return Guarded("ImportMeasurementProtocol", [&]() -> std::shared_ptr<CProject> {
        TextLines lines(filePath);
        const std::optional<ProtocolHeader> header = ReadHeader(lines);
        if (!header || projectPath.isEmpty())
            return nullptr;
        options.Clear({IMPORT_CONTINUATION, IMPORT_TO_BLOCK_BUFFER});
        ImportedProject target(projectPath, options);
        return options.Has(IMPORT_HEADER_ONLY) ? DescribeOnly(lines, *header, target.Project())
                                               : ReadScans(lines, *header, target);
    });
}
