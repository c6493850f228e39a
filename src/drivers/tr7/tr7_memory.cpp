#include "drivers/tr7/tr7_memory.h"

#include "common/connector.h"
#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/opened_device.h"
#include "drivers/tr7/tr7_driver.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_table.h"

#include <QtEndian>

namespace {

constexpr double DownloadTimeout = 10;
constexpr int RecordSize = 4;
constexpr int SpareRecords = 10;
/// The logger has no more; 0 asks for all.
constexpr int MostRequestedRecords = 8000;
constexpr char NextBlockOption = 6;

// Of the download's head.
constexpr int HeadSize = 60;
constexpr int FirstTimePosition = 19;
constexpr int TotalSizePosition = 58;

constexpr float LowestShown = 0;
constexpr float HighestShown = 100;

/// Keeps the polls away between the connections of a download too.
class HeldDevice {
public:
    explicit HeldDevice(int index) : m_index(index) { Connected<DeviceMeasurementHooks>().SuspendOnline(index); }
    HeldDevice(const HeldDevice&) = delete;
    HeldDevice& operator=(const HeldDevice&) = delete;
    ~HeldDevice() { Connected<DeviceMeasurementHooks>().ResumeDevice(m_index); }

private:
    int m_index;
};

int WordAt(const QByteArray& bytes, int position)
{
    return qFromLittleEndian<quint16>(bytes.constData() + position);
}

/// In standard time, since the clock runs backwards at the end of summer time. The hour that it repeats then belongs to
/// the range as a whole.
TimeRange ToStandardTime(TimeRange range)
{
    return {ApplyDaylightSavingShift(range.first, -1),
            ApplyDaylightSavingShift(range.last, -1) + SecondsToRepeatedTime(range.last)};
}

QByteArray MakeAmount(TimeValue start, int interval)
{
    const TimeRange range = ToStandardTime({start, GetLocalTimeSeconds()});
    const double records = (range.last - range.first) / std::max(interval, 1) + SpareRecords;
    QByteArray data(RecordSize, '\0');
    if (records >= 0 && records < MostRequestedRecords)
        qToLittleEndian(static_cast<quint16>(static_cast<int>(records) * RecordSize), data.data());
    return data;
}

std::vector<ScanChannelInfo> CellsOf(const TR7Record& record, const TR7DeviceInfo& settings, const QString& serial)
{
    std::vector<ScanChannelInfo> cells;
    for (const DeviceScanValue& value : record.values)
        cells.push_back(ScanChannelInfo::WithStatus(value.status, value.value));
    if (settings.serialChannel)
        cells.push_back({.value = TR7SerialValue(serial)});
    return cells;
}

QStringList RecordedNames(const TR7Information& information, const TR7DeviceInfo& settings)
{
    TR7DeviceInfo recorded;
    recorded.channels = information.channels;
    recorded.channels.pop_back(); // the battery
    recorded.serialChannel = settings.serialChannel;
    return recorded.ChannelNames();
}

DeviceStatus MakeProject(const DriverCall& call, const QString& path, const TR7Information& information,
                         const std::vector<TR7Record>& records)
{
    const TR7DeviceInfo& settings = TR7Driver::SettingsOf(call.own);
    std::vector<ImportChannelInfo> channels;
    for (const QString& name : RecordedNames(information, settings)) {
        const bool isSerial = channels.size() == records.front().values.size();
        channels.push_back({.unit = isSerial ? QString() : TR7KindUnit(information.channels[channels.size()].kind),
                            .channelName = name,
                            .decimals = isSerial ? 0 : 1,
                            .hasRange = true,
                            .exactRange = true,
                            .minValue = LowestShown,
                            .maxValue = HighestShown});
    }
    DownloadedProject target(path, {IMPORT_QUIET, IMPORT_NO_PROGRESS});
    if (!target.Begin(channels, 0))
        return DEV_STATUS_ERROR;
    RecordingInterval interval(1);
    for (const TR7Record& record : records) {
        interval.AddReading(record.time);
        if (!target.AddScan(record.time, CellsOf(record, settings, call.device.serial)))
            return DEV_STATUS_ERROR;
    }
    return target.FinishDownload(call, interval.Seconds(), information.serialNumber);
}

} // namespace

std::optional<std::vector<TR7Record>> ReadTR7Records(int index, const TR7Information& information, TimeRange range,
                                                     const DownloadProgress& progress)
{
    const RaisedTimeout timeout(index, DownloadTimeout);
    const std::optional<QByteArray> head =
        AskTR7(index, TR7Command::StartDownload, MakeAmount(range.first, information.interval));
    if (!head || head->size() < HeadSize)
        return std::nullopt;
    const int interval = WordAt(*head, 0);
    const int total = WordAt(*head, TotalSizePosition);
    if (total == 0 || interval == 0)
        return std::nullopt;

    QByteArray bytes;
    while (bytes.size() < total) {
        if (!progress(static_cast<double>(bytes.size()), total))
            return std::nullopt;
        const std::optional<QByteArray> block = AskTR7(index, TR7Command::NextBlock, {}, NextBlockOption);
        if (!block || block->isEmpty())
            return std::nullopt;
        bytes += *block;
    }
    const int count = total / RecordSize;
    const auto firstTime = static_cast<TimeValue>(qFromLittleEndian<qint64>(head->constData() + FirstTimePosition));
    // In standard time.
    const TimeValue base =
        firstTime == 0 || information.CountsFromNow()
            ? GetStandardTime() - (information.elapsedSeconds + static_cast<double>(count) * information.interval)
            : firstTime;
    const TimeRange wanted = ToStandardTime(range);
    std::vector<TR7Record> records;
    for (int number = 0; number < count; ++number) {
        const TimeValue time = base + static_cast<double>(number) * interval;
        if (time >= wanted.first && time <= wanted.last)
            records.push_back({ApplyDaylightSavingShift(time, 1),
                               DecodeTR7Values(QByteArrayView(bytes).sliced(qsizetype{number} * RecordSize))});
    }
    return records;
}

GapOutcome FetchTR7Gap(const GapFetch& fetch)
{
    const int index = fetch.gap.deviceIndex;
    DeviceInterfaceData& device = GetDevice(index);
    const HeldDevice held(index);
    const std::optional<TR7Information> information = ReadTR7Information(index);
    if (!information || fetch.IsCancelled())
        return GapOutcome::Failed;
    // Another logger has taken its place, and knows nothing of the gap.
    if (information->serialNumber.compare(device.serial, Qt::CaseInsensitive) != 0)
        return GapOutcome::Done;
    const TimeRange range{fetch.gap.start, fetch.gap.end == 0 ? GetLocalTimeSeconds() : fetch.gap.end};
    const auto records = ReadTR7Records(index, *information, range, [&fetch](double done, double total) {
        fetch.ShowProgress(done, total);
        return !fetch.IsCancelled();
    });
    if (!records)
        return GapOutcome::Failed;
    const TR7DeviceInfo& settings = TR7Driver::SettingsOf(device);
    GapScans scans(RecordedNames(*information, settings));
    for (const TR7Record& record : *records)
        scans.AddScan(record.time, CellsOf(record, settings, device.serial));
    return scans.Deliver(index) ? GapOutcome::Done : GapOutcome::Failed;
}

DeviceStatus DownloadTR7Memory(const DriverCall& call, GapDownloader& gaps)
{
    std::optional<TR7Information> information;
    std::vector<TR7Record> records;
    const auto read = [&](TimeRange range, const DownloadProgress& progress) -> std::optional<qsizetype> {
        const HeldDevice held(call.index);
        information = ReadTR7Information(call.index);
        auto found = information ? ReadTR7Records(call.index, *information, range, progress) : std::nullopt;
        if (!found)
            return std::nullopt;
        records = std::move(*found);
        return std::ssize(records);
    };
    return DownloadLoggerMemory(
        call, gaps, {read, [&](const QString& path) { return MakeProject(call, path, *information, records); }});
}
