#include "drivers/hp34970/hp34970_memory.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/cards/card_setup.h"
#include "drivers/cards/memory_import.h"
#include "drivers/cards/texts.h"
#include "drivers/hp34970/hp34970_driver.h"
#include "drivers/hp34970/hp34970_setup.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/texts.h"
#include "engine/settings/files/texts.h"

namespace {

constexpr double LeastTimeout = 3;
constexpr double AbortPause = 1;
constexpr int LongestPiece = 199;
constexpr int TypicalReading = 47;
constexpr int LongestReading = 100;
constexpr int MostReadings = 1'000'000;

struct StoredReading {
    double value = 0;
    QString unit;
    TimeValue time = 0;
    int number = 0;
};

/// "+2.61E+01 C,2026,12,26,22,15,49.250,101" for each reading, with commas between them. Stops at one that broke off.
std::vector<StoredReading> ParseReadings(const QByteArray& memory)
{
    std::vector<StoredReading> readings;
    for (NumberScanner scanner(memory); !scanner.AtEnd(); scanner.Skip(',')) {
        StoredReading reading;
        if (!scanner.Read(reading.value))
            break;
        const qsizetype unitEnd = scanner.Rest().indexOf(',');
        if (unitEnd < 0)
            break;
        reading.unit = FromCodePage(scanner.Rest().first(unitEnd)).trimmed();
        scanner = NumberScanner(scanner.Rest().sliced(unitEnd + 1));
        TimeFields time;
        double seconds = 0;
        if (scanner.ReadList(',', time.year, time.month, time.day, time.hour, time.minute, seconds, reading.number) !=
            7)
            break;
        const std::optional<TimeValue> clock = MakeImportedTime(time, seconds);
        if (!clock)
            break;
        reading.time = *clock;
        if (reading.unit == "C")
            reading.unit = "°C";
        readings.push_back(std::move(reading));
    }
    return readings;
}

/// A full memory has lost its oldest readings, down to the middle of a scan. The rest of that scan would take a reading
/// of the next one for its own. The channels of a scan ascend.
void DropCutScan(std::vector<StoredReading>& readings)
{
    const auto findNextScan = [&readings](auto first) {
        const auto last = std::adjacent_find(
            first, readings.end(), [](const StoredReading& a, const StoredReading& b) { return b.number <= a.number; });
        return last == readings.end() ? last : last + 1;
    };
    const auto second = findNextScan(readings.begin());
    if (second - readings.begin() < findNextScan(second) - second)
        readings.erase(readings.begin(), second);
}

/// The channels of the first scan.
std::vector<DeviceChannelInfo> ChannelsOf(const std::vector<StoredReading>& readings)
{
    std::vector<DeviceChannelInfo> channels;
    for (const StoredReading& reading : readings) {
        if (!channels.empty() && reading.number == readings.front().number)
            break;
        channels.push_back(MakeChannelInfo(QString::number(reading.number), reading.unit));
    }
    return channels;
}

/// The readings as one line; nothing when the line does not end.
std::optional<QByteArray> FetchMemory(int index, int points, bool& cancelled)
{
    BusyWindow progress(text::ImportCaption, static_cast<double>(points) * TypicalReading);
    StringToDevice(index, "FETCH?\r\n");
    QByteArray memory;
    while (memory.size() < static_cast<qsizetype>(points) * LongestReading) {
        const std::optional<QByteArray> piece = StringFromDevice(index, LongestPiece);
        cancelled = !progress.Update(static_cast<double>(memory.size()));
        if (!piece || cancelled)
            break;
        memory += *piece;
        if (memory.endsWith('\n'))
            return memory.trimmed();
    }
    // What is still to come must not answer the next query.
    DrainDeviceInput(index);
    return std::nullopt;
}

/// Ends a scan that is running, and returns the number of readings; nothing when the instrument does not answer.
std::optional<int> CountReadings(CardSetup& setup)
{
    StringToDevice(setup.index, "*IDN?\n");
    const std::optional<QByteArray> identification = setup.ReadLine();
    if (!identification)
        return std::nullopt;
    setup.Send("ABORT");
    setup.Wait(AbortPause);
    // Not the identification: lines of an earlier dialogue.
    if (!identification->contains("349") && !identification->contains("DAQ970"))
        DrainDeviceInput(setup.index);
    for (const char* command : {"FORMat:READing:CHAN ON", "FORMat:READing:TIME ON", "FORMat:READing:UNIT ON",
                                "FORMat:READing:ALARM OFF", "FORMat:READing:TIME:TYPE ABS"})
        setup.Send(command);
    const std::optional<QByteArray> points = setup.Ask("DATA:POINTS?");
    return points ? std::optional(static_cast<int>(std::clamp<double>(LeadingDouble(*points), 0, MostReadings)))
                  : std::nullopt;
}

bool MakeProject(MemoryImport& import, const std::vector<StoredReading>& readings)
{
    const std::vector<DeviceChannelInfo> channels = ChannelsOf(readings);
    if (channels.empty())
        return false;
    const std::size_t scans = readings.size() / channels.size();
    if (!import.Begin(channels, static_cast<double>(scans)))
        return false;
    std::vector<ScanChannelInfo> cells(channels.size());
    for (std::size_t scan = 0; scan < scans; ++scan) {
        const auto first = readings.begin() + static_cast<std::ptrdiff_t>(scan * channels.size());
        std::transform(first, first + std::ssize(channels), cells.begin(),
                       [](const StoredReading& reading) { return MakeImportedValue(reading.value); });
        if (!import.AddScan(first->time, cells))
            return false;
    }
    return import.Finish();
}

} // namespace

DeviceStatus HP34970DownloadMemory(const DriverCall& call)
{
    std::optional<MemoryImportTarget> target;
    std::optional<QByteArray> memory;
    bool cancelled = false;
    {
        const OpenedDevice opened(call.index, LeastTimeout);
        CardSetup setup(call.index);
        const std::optional<int> points = opened ? CountReadings(setup) : std::nullopt;
        if (!points || *points <= 0)
            ServiceMessage(points ? text::NoDataAvailable : text::DeviceNotReady);
        else if (target = AskMemoryImportTarget(call); target)
            memory = FetchMemory(call.index, *points, cancelled);
        // A measurement goes on behind it.
        if (points && call.device.inUse)
            StartHP34970Scans(call.index, HP34970Driver::SettingsOf(call.own));
    }
    call.block.text.clear();
    if (!target || cancelled)
        return DEV_STATUS_CANCELLED;
    MemoryImport import(call, *target);
    std::vector<StoredReading> readings = ParseReadings(memory.value_or(QByteArray()));
    DropCutScan(readings);
    if (!MakeProject(import, readings)) {
        if (import.IsCancelled())
            return DEV_STATUS_CANCELLED;
        ServiceMessage(text::OperationFailed);
    }
    return DEV_STATUS_CONTINUE;
}
