#include "drivers/easybus/easybus_memory.h"

#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "drivers/easybus/easybus_driver.h"
#include "drivers/easybus/easybus_names.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr char ChannelName[] = "1";
constexpr int UnitLength = 4;
constexpr int MostRecordsPerBlock = 10;
constexpr int FirstRecord = 9; ///< In a reply.
constexpr std::uint32_t NoRecord = 0xFFFFFFFF;
/// What the measurement gets between two blocks.
constexpr int GiveWayMilliseconds = 200;

/// The records count back from the newest, which is number 0. Seconds are those of the module's clock, which knows no
/// daylight saving.
struct StoredRecords {
    std::int64_t count = 0;
    std::int64_t newest = 0;
    std::int64_t interval = 1;

    static std::int64_t SecondsOf(TimeValue time) { return ToEasybusTime(time).value_or(0); }
    /// The first record that is not younger.
    std::int64_t At(std::int64_t seconds) const
    {
        return (newest - std::min(seconds, newest) + interval - 1) / interval;
    }
    TimeValue TimeOf(std::int64_t record) const
    {
        return FromEasybusTime(static_cast<double>(newest - record * interval));
    }
};

/// True also when the module has none.
bool FindRecords(const EasybusLink& link, std::optional<StoredRecords>& stored)
{
    // A module that refuses has no memory; one that is silent may have.
    const auto without = [](const EasybusReply& reply) { return reply.kind == EasybusReply::Kind::Refused; };
    const EasybusReply size = link.Ask(EasybusCode::MemorySize);
    if (!size.IsFrame())
        return false;
    if (size.IsData())
        link.AskWithWord(EasybusCode::MemoryEnd, size.Word() - 1);
    const EasybusReply interval = link.Ask(EasybusCode::Interval);
    if (!interval.IsData())
        return without(interval);
    if (interval.Word() == 0)
        return false;
    link.AskWithDoubleWord(EasybusCode::SelectRecord, NoRecord);
    const EasybusReply count = link.Ask(EasybusCode::RecordCount);
    if (!count.IsData())
        return without(count);
    const EasybusReply newest = link.Ask(EasybusCode::LoggerTime);
    if (!newest.DoubleWord())
        return without(newest);
    const StoredRecords found{.count = count.DoubleWord().value_or(count.Word()),
                              .newest = *newest.DoubleWord(),
                              .interval = interval.Word()};
    if (found.count > 0)
        stored = found;
    return true;
}

EasybusReply SelectRecord(const EasybusLink& link, std::int64_t record)
{
    const EasybusReply reply = link.AskWithDoubleWord(EasybusCode::SelectRecord, static_cast<std::uint32_t>(record));
    return reply.kind == EasybusReply::Kind::Refused
               ? link.AskWithWord(EasybusCode::SelectRecord, static_cast<int>(record))
               : reply;
}

bool ReadRecords(const EasybusLink& link, const StoredRecords& stored, TimeRange range,
                 const DownloadProgress& progress, std::vector<EasybusRecord>& records)
{
    // Of the hour that the clock repeats, the range has both passes.
    const std::int64_t end = StoredRecords::SecondsOf(range.last) + SecondsToRepeatedTime(range.last);
    const std::int64_t last = range.last == 0 ? 0 : stored.At(end);
    const std::int64_t oldest = std::min(stored.At(StoredRecords::SecondsOf(range.first)), stored.count - 1);
    if (last >= stored.count)
        return true;
    const std::int64_t first = std::max(oldest, last);
    for (std::int64_t next = first; next >= last;) {
        if (!progress(static_cast<double>(first - next), static_cast<double>(first - last + 1)))
            return false;
        const EasybusReply selected = SelectRecord(link, next);
        if (!selected.IsData())
            return selected.kind == EasybusReply::Kind::Refused;
        const int count = static_cast<int>(std::min<std::int64_t>(next - last + 1, MostRecordsPerBlock));
        const int length = FirstRecord + count * EasybusBlockSize;
        const EasybusReply block = link.AskWithWord(EasybusCode::ReadRecords, 0, count, length);
        if (!block.IsData() || block.Size() != length)
            return false;
        for (int at = FirstRecord; at < length; at += EasybusBlockSize, --next) {
            const EasybusValue value = EasybusValue::FromWord(block.Byte(at) << 8 | block.Byte(at + 1));
            records.push_back({stored.TimeOf(next), value.isError
                                                        ? ScanChannelInfo::WithStatus(ValueStatus::Error)
                                                        : ScanChannelInfo{0, static_cast<float>(value.value)}});
        }
    }
    return true;
}

/// Holds the module during a download, but lets the polls that wait for it or for others on its line go first.
class SharedLine {
public:
    explicit SharedLine(int index) : m_index(index), m_opened(std::in_place, index) {}

    bool IsOpen() const { return static_cast<bool>(*m_opened); }
    /// Between two blocks. False when the module cannot be opened again.
    bool GiveWay()
    {
        if (IsWanted()) {
            m_opened.reset();
            SleepMilliseconds(GiveWayMilliseconds);
            m_opened.emplace(m_index);
        }
        return IsOpen();
    }

private:
    bool IsWanted() const
    {
        const DeviceInterfaceData& device = GetDevice(m_index);
        const auto isWaiting = [&device](const DeviceInterfaceData& other) {
            return &other != &device && other.pollStart && other.interfaceType == device.interfaceType &&
                   other.address == device.address && other.netAddress == device.netAddress;
        };
        return device.wanted || std::ranges::any_of(ConfiguredDevices(), isWaiting);
    }

    int m_index;
    std::optional<OpenedDevice> m_opened;
};

DeviceStatus MakeProject(const DriverCall& call, const QString& path, const EasybusMemory& memory)
{
    DownloadedProject project(path);
    const int unit = memory.module.channels.empty() ? 0 : memory.module.channels.front().unit;
    if (!project.Begin({{.unit = EasybusUnitName(unit).left(UnitLength), .channelName = ChannelName, .decimals = 1}},
                       static_cast<double>(memory.records.size())))
        return DEV_STATUS_ERROR;
    for (const EasybusRecord& record : memory.records) {
        if (!project.AddScan(record.time, std::span(&record.value, 1)))
            return DEV_STATUS_ERROR;
    }
    return project.FinishDownload(call, memory.interval, memory.module.serialNumber);
}

} // namespace

bool ReadEasybusMemory(int index, TimeRange range, const DownloadProgress& progress, EasybusMemory& memory)
{
    const EasybusLink link(index);
    const std::optional<EBDeviceSettings> module = ReadEasybusDeviceInfo(link);
    if (!module)
        return false;
    memory.module = *module;
    std::optional<StoredRecords> stored;
    const bool isAnswered = FindRecords(link, stored);
    if (!stored || StoredRecords::SecondsOf(range.first) > stored->newest)
        return isAnswered;
    memory.interval = static_cast<int>(stored->interval);
    return ReadRecords(link, *stored, range, progress, memory.records);
}

GapOutcome FetchEasybusGap(const GapFetch& fetch)
{
    const int index = fetch.gap.deviceIndex;
    SharedLine line(index);
    if (!line.IsOpen())
        return GapOutcome::Postponed;
    const auto progress = [&](double done, double total) {
        fetch.ShowProgress(done, total);
        return line.GiveWay() && !fetch.IsCancelled();
    };
    EasybusMemory memory;
    if (!ReadEasybusMemory(index, {fetch.gap.start, fetch.gap.end}, progress, memory))
        return GapOutcome::Failed;
    // Another module has taken its place, and was elsewhere in that time.
    const QString serial = EasybusDriver::SettingsOf(GetDevice(index)).serialNumber;
    if (!serial.isEmpty() && !memory.module.serialNumber.isEmpty() && memory.module.serialNumber != serial)
        return GapOutcome::Done;
    GapScans scans({ChannelName});
    for (const EasybusRecord& record : memory.records)
        scans.AddScan(record.time, std::span(&record.value, 1));
    return scans.Deliver(index, memory.interval) ? GapOutcome::Done : GapOutcome::Failed;
}

DeviceStatus DownloadEasybusToProject(const DriverCall& call, GapDownloader& gaps)
{
    EasybusMemory memory;
    const auto read = [&](TimeRange range, const DownloadProgress& progress) -> std::optional<qsizetype> {
        SharedLine line(call.index);
        const auto advance = [&](double done, double total) { return progress(done, total) && line.GiveWay(); };
        if (!line.IsOpen() || !ReadEasybusMemory(call.index, range, advance, memory))
            return std::nullopt;
        return std::ssize(memory.records);
    };
    return DownloadLoggerMemory(call, gaps,
                                {read, [&](const QString& path) { return MakeProject(call, path, memory); }});
}
