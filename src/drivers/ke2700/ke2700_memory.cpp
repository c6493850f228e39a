#include "drivers/ke2700/ke2700_memory.h"

#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/cards/card_setup.h"
#include "drivers/cards/memory_import.h"
#include "drivers/ke2700/ke2700_setup.h"
#include "drivers/ke2700/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/settings/files/texts.h"

#include <QScopeGuard>

namespace {

constexpr int LongestScan = 10000;
constexpr int BytesPerReading = 16;
constexpr int MostChannels = 1000;

enum class TimeStamps {
    Clock,
    Relative ///< Seconds since the first reading.
};

/// The number of readings; nothing when the instrument does not answer.
std::optional<int> CountReadings(CardSetup& setup, DeviceType type)
{
    setup.Send("STAT:QUE?");
    DrainDeviceInput(setup.index);
    setup.Send("FORMAT:ELEMENTS READ,CHAN,UNIT");
    if (type == DeviceType::KE2701) {
        const std::optional<QByteArray> count = setup.Ask("TRACE:POINTS:ACTUAL?");
        return count ? std::optional(LeadingInt(*count)) : std::nullopt;
    }
    // The free and the used bytes.
    const std::optional<QByteArray> bytes = setup.Ask("TRACE:FREE?");
    return bytes ? std::optional(LeadingInt(bytes->split(',').value(1).trimmed()) / BytesPerReading) : std::nullopt;
}

std::optional<QByteArray> AskForReadings(CardSetup& setup, int first, int count)
{
    StringToDevice(setup.index, FormatBytes("TRACe:DATA:SEL? %d,%d\n", first, count));
    return setup.ReadLine(LongestScan);
}

/// "VDC" of "+1.23E+00VDC"
QString UnitOf(const QByteArray& reading)
{
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    qsizetype start = reading.size();
    while (start > 0 && isLetter(reading[start - 1]))
        --start;
    return QString::fromLatin1(reading.sliced(start)).right(MaxChannelTextLength);
}

/// Those of the first scan: up to the reading whose channel comes again.
std::vector<DeviceChannelInfo> FindChannels(CardSetup& setup, int points)
{
    std::vector<DeviceChannelInfo> channels;
    for (int reading = 0; reading < std::min(points, MostChannels); ++reading) {
        const std::optional<QByteArray> line = AskForReadings(setup, reading, 1);
        const QByteArrayList items = line ? line->split(',') : QByteArrayList();
        const QString name = QString::fromLatin1(items.value(1).trimmed().left(3));
        if (name.isEmpty() || std::ranges::count(channels, name, &DeviceChannelInfo::name) > 0)
            break;
        channels.push_back(MakeChannelInfo(name, UnitOf(items.front().trimmed())));
    }
    return channels;
}

/// "12:34:56.78" and "26-Dec-2026"
std::optional<TimeValue> ParseClock(const QByteArray& time, const QByteArray& date)
{
    static const QByteArrayList Months{"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                       "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
    TimeFields fields;
    double seconds = 0;
    const QByteArrayList dayMonthYear = date.trimmed().split('-');
    if (NumberScanner(time).ReadList(':', fields.hour, fields.minute, seconds) != 3 || dayMonthYear.size() != 3)
        return std::nullopt;
    fields.day = LeadingInt(dayMonthYear[0]);
    fields.month = static_cast<int>(std::max<qsizetype>(Months.indexOf(dayMonthYear[1].toUpper()), 0)) + 1;
    fields.year = LeadingInt(dayMonthYear[2]);
    return MakeImportedTime(fields, seconds);
}

struct StoredScan {
    TimeValue time = 0;
    std::vector<ScanChannelInfo> cells;
};

/// The value, its time stamp (of two parts for a clock) and its channel for each channel.
std::optional<StoredScan> ParseScan(const QByteArray& line, std::size_t channels, TimeStamps stamps, TimeValue start)
{
    const qsizetype itemsPerReading = stamps == TimeStamps::Clock ? 4 : 3;
    const QByteArrayList items = line.split(',');
    StoredScan scan{.cells = std::vector(channels, ScanChannelInfo::WithStatus(ValueStatus::NoData))};
    std::optional<TimeValue> time = stamps == TimeStamps::Clock ? ParseClock(items.value(1), items.value(2))
                                                                : NumberScanner(items.value(1)).ReadDouble();
    if (time && stamps == TimeStamps::Relative)
        *time += start;
    if (!time)
        return std::nullopt;
    scan.time = *time;
    for (std::size_t channel = 0; channel < channels; ++channel) {
        const QByteArray value = items.value(static_cast<qsizetype>(channel) * itemsPerReading);
        if (const std::optional<double> number = NumberScanner(value).ReadDouble())
            scan.cells[channel] = MakeImportedValue(*number);
    }
    return scan;
}

enum class ImportResult {
    Complete,
    BrokenOff, ///< The scans before that are there.
    Cancelled,
    Failed
};

ImportResult ImportScans(CardSetup& setup, MemoryImport& import, int points)
{
    const TimeValue start = GetLocalTimeSeconds();
    const std::vector<DeviceChannelInfo> channels = FindChannels(setup, points);
    const int count = static_cast<int>(channels.size());
    const int scans = count > 0 ? points / count : 0;
    if (scans == 0 || !import.Begin(channels, scans))
        return ImportResult::Failed;
    setup.Send("FORMAT:ELEMENTS READ,TST,CHAN");
    const bool hasClock = setup.Ask("TRACE:TST:TYPE?").value_or(QByteArray()).contains("RTCL");
    setup.Send("TRACe:TST:FORM ABS");
    for (int number = 0; number < scans; ++number) {
        const std::optional<QByteArray> line = AskForReadings(setup, number * count, count);
        const std::optional<StoredScan> scan =
            line ? ParseScan(*line, channels.size(), hasClock ? TimeStamps::Clock : TimeStamps::Relative, start)
                 : std::nullopt;
        if (!scan)
            return number > 0 ? ImportResult::BrokenOff : ImportResult::Failed;
        if (!import.AddScan(scan->time, scan->cells))
            return import.IsCancelled() ? ImportResult::Cancelled : ImportResult::Failed;
    }
    return ImportResult::Complete;
}

} // namespace

DeviceStatus KE2700DownloadBuffer(const DriverCall& call)
{
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure)) {
        call.block.text.clear();
        return DEV_STATUS_CONTINUE;
    }
    const OpenedDevice opened(call.index);
    CardSetup setup(call.index);
    const std::optional<int> points = opened ? CountReadings(setup, call.device.type) : std::nullopt;
    const auto resume = qScopeGuard([&] {
        if (points && call.device.inUse)
            setup.Send(KE2700ScanFormat);
    });
    if (!points || *points <= 0) {
        call.block.text.clear();
        ServiceMessage(points ? text::NoDataAvailable : text::DeviceNotReady);
        return DEV_STATUS_CONTINUE;
    }
    const std::optional<MemoryImportTarget> target = AskMemoryImportTarget(call);
    call.block.text.clear();
    if (!target)
        return DEV_STATUS_CANCELLED;

    MemoryImport import(call, *target);
    const ImportResult result = ImportScans(setup, import, *points);
    if (result == ImportResult::Cancelled)
        return DEV_STATUS_CANCELLED;
    if (result == ImportResult::Failed || !import.Finish())
        ServiceMessage(text::OperationFailed);
    else if (result == ImportResult::BrokenOff)
        ServiceMessageText("The instrument has stopped answering. The project ends with the last complete scan.");
    else if (AskQuestion(text::ClearInstrumentMemory) == REQ_CONFIRMED) {
        setup.Send("TRACE:CLEAR");
        setup.Send("TRACe:FEED:CONTrol NEXT");
    }
    return DEV_STATUS_CONTINUE;
}
