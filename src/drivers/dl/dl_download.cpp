#include "drivers/dl/dl_download.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/texts.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/texts.h"

#include <QtEndian>

#include <cmath>

namespace {

constexpr double LeastTimeout = 1;
constexpr int LongestReply = 200;
constexpr int LongestChannelReply = 2000;
constexpr std::int64_t MostSamplesPerRequest = 1000;
constexpr int ShownDecimals = 4;
constexpr std::uint8_t WaveformDisplay = 32;

/// Steps of a full range.
constexpr float StepsPerRange = 8000;
constexpr float StepsPerDegree = 10;
constexpr int DivisionsFromCentre = 4;

constexpr int BlockHeadSize = 11;
constexpr int BlockEndSize = 2;
constexpr int SampleSize = 2;

enum class DLModule {
    Voltage,
    Temperature,
    Logic,
    Strain
};

struct DLTrace {
    int number = 0; ///< From 1.
    DLModule module = DLModule::Voltage;
    float range = 0;
    float offset = 0;
};

struct DLRecording {
    std::int64_t length = 0;
    double interval = 0;
    TimeValue trigger = 0;
    double triggerPosition = 0;
    std::vector<DLTrace> traces = {};
    std::vector<ImportChannelInfo> channels = {};

    TimeValue FirstScan() const { return trigger - triggerPosition * interval; }
};

std::optional<QByteArray> Ask(int index, const QByteArray& query, int longest = LongestReply)
{
    StringToDevice(index, query + "\r\n");
    return StringFromDevice(index, longest);
}

std::optional<double> AskNumber(int index, const QByteArray& query)
{
    const std::optional<QByteArray> reply = Ask(index, query);
    return reply ? NumberScanner(*reply).ReadDouble() : std::nullopt;
}

/// Three numbers with any character between them.
bool ReadTriple(NumberScanner& scanner, int& first, int& second, int& third)
{
    char separator = 0;
    return scanner.Read(first) && scanner.ReadChar(separator) && scanner.Read(second) && scanner.ReadChar(separator) &&
           scanner.Read(third);
}

std::optional<TimeValue> ReadTriggerTime(int index)
{
    const std::optional<QByteArray> date = Ask(index, "SYSTEM:DATE?");
    const std::optional<QByteArray> time = Ask(index, "HISTORY:TIME? 0");
    if (!date || !time)
        return std::nullopt;
    // Both are in quotes, and the record's number precedes the time.
    TimeFields fields;
    int record = 0;
    NumberScanner dateScanner(QByteArrayView(*date).sliced(std::min<qsizetype>(date->size(), 1)));
    NumberScanner timeScanner(QByteArrayView(*time).sliced(std::min<qsizetype>(time->size(), 1)));
    if (!ReadTriple(dateScanner, fields.year, fields.month, fields.day) || !timeScanner.Read(record) ||
        !ReadTriple(timeScanner, fields.hour, fields.minute, fields.second))
        return std::nullopt;
    fields.year = ExpandTwoDigitYear(fields.year);
    const TimeValue value = MakeTimeValue(fields);
    return value == InvalidTimeValue ? std::nullopt : std::optional(value);
}

/// The number behind a word that may be written out: "OFFS 1.5" or "OFFSET 1.5".
std::optional<double> NumberBehind(QByteArrayView reply, QByteArrayView word)
{
    const qsizetype at = reply.indexOf(word);
    if (at < 0)
        return std::nullopt;
    QByteArrayView rest = reply.sliced(at + word.size());
    while (!rest.isEmpty() && IsAsciiLetter(rest.front()))
        rest = rest.sliced(1);
    return NumberScanner(rest).ReadDouble();
}

void TakeDisplayRange(QByteArrayView settings, ImportChannelInfo& channel)
{
    const std::optional<double> perDivision = NumberBehind(settings, "VDIV");
    const std::optional<double> offset = NumberBehind(settings, "OFFS");
    if (!perDivision || !offset)
        return;
    const double centre = *offset - NumberBehind(settings, "POS").value_or(0);
    channel.minValue = static_cast<float>(centre - DivisionsFromCentre * *perDivision);
    channel.maxValue = static_cast<float>(centre + DivisionsFromCentre * *perDivision);
    channel.hasRange = channel.exactRange = std::isfinite(channel.minValue) && std::isfinite(channel.maxValue);
}

DLModule ModuleOf(const QByteArray& name)
{
    if (name.contains("M701860"))
        return DLModule::Temperature;
    if (name.contains("M701870"))
        return DLModule::Logic;
    return name.contains("M701880") ? DLModule::Strain : DLModule::Voltage;
}

/// False when the scope does not answer. A channel without a module, or that is not displayed, is left out.
bool AddTrace(int index, int number, DLRecording& recording)
{
    const std::optional<QByteArray> module = Ask(index, FormatBytes(":CHANNEL%d:MODULE?", number));
    if (!module || module->contains("NOMODULE"))
        return module.has_value();
    const std::optional<QByteArray> display = Ask(index, FormatBytes(":CHANNEL%d:DISPLAY?", number));
    if (!display || display->contains('0'))
        return display.has_value();

    DLTrace trace{.number = number, .module = ModuleOf(*module)};
    const std::optional<QByteArray> scale = Ask(index, FormatBytes("WAVEFORM:TRACE %d;RANGE?;OFFSET?", number));
    if (!scale || NumberScanner(*scale).ReadList(';', trace.range, trace.offset) < 2)
        return false;
    StringToDevice(index, "COMMUNICATE:HEADER ON\r\n");
    const std::optional<QByteArray> settings = Ask(index, FormatBytes("CHANNEL%d?", number), LongestChannelReply);
    StringToDevice(index, "COMMUNICATE:HEADER OFF\r\n");
    if (!settings)
        return false;

    ImportChannelInfo& channel = recording.channels.emplace_back();
    channel.channelName = QString::number(number);
    channel.decimals = ShownDecimals;
    channel.unit = trace.module == DLModule::Voltage ? "V" : trace.module == DLModule::Temperature ? "°C" : "";
    TakeDisplayRange(*settings, channel);
    recording.traces.push_back(trace);
    return true;
}

/// Nothing when the scope does not answer, or answers with what cannot be.
std::optional<DLRecording> ReadDescription(const DriverCall& call)
{
    DLRecording recording;
    StringToDevice(call.index, "STOP\r\n");
    StringToDevice(call.index, "COMMUNICATE:HEADER OFF\r\n");
    const std::optional<QByteArray> length = Ask(call.index, "WAVEFORM:LENGTH?");
    if (!length)
        return std::nullopt;
    recording.length = NumberScanner(*length).ReadInteger().value_or(0);
    if (recording.length < 0)
        return recording;
    const std::optional<double> rate = AskNumber(call.index, "TIMEBASE?");
    const std::optional<TimeValue> trigger = ReadTriggerTime(call.index);
    const std::optional<double> position = AskNumber(call.index, "WAV:TRIG?");
    if (!rate || !(*rate > 0) || !std::isfinite(*rate) || !std::isfinite(1 / *rate) || !trigger || !position ||
        !std::isfinite(*position))
        return std::nullopt;
    recording.interval = 1 / *rate;
    recording.trigger = *trigger;
    recording.triggerPosition = std::trunc(*position);
    for (int number = 1; number <= call.device.channels; ++number) {
        if (!AddTrace(call.index, number, recording))
            return std::nullopt;
    }
    return recording;
}

float ToValue(const DLTrace& trace, std::uint16_t sample)
{
    const auto steps = static_cast<std::int16_t>(sample);
    switch (trace.module) {
    case DLModule::Temperature:
        return steps / StepsPerDegree;
    case DLModule::Logic:
        return sample;
    case DLModule::Strain:
        return steps * trace.range + trace.offset;
    case DLModule::Voltage:
        break;
    }
    return steps * trace.range / StepsPerRange + trace.offset;
}

/// A block says its length behind "#9".
bool IsHeadOf(const QByteArray& head, qsizetype dataSize)
{
    return !head.startsWith("#9") || head.sliced(2).toLongLong() == dataSize;
}

/// Nothing unless all samples came.
std::optional<QByteArray> ReadSamples(int index, int trace, std::int64_t first, int count)
{
    // In one write: a network holds a second one back until the scope has confirmed the first.
    StringToDevice(index, FormatBytes("WAVEFORM:TRACE %d;FORMAT WORD;BYTEORDER LSBFIRST;RECORD 0; START %I64d; "
                                      "END %I64d\r\n",
                                      trace, first, first + count - 1) +
                              "WAVEFORM:SEND?\r\n");
    const std::optional<QByteArray> head = ReadDeviceExactly(index, BlockHeadSize);
    if (!head || !IsHeadOf(*head, static_cast<qsizetype>(count) * SampleSize))
        return std::nullopt;
    std::optional<QByteArray> samples = ReadDeviceExactly(index, static_cast<qsizetype>(count) * SampleSize);
    return samples && ReadDeviceExactly(index, BlockEndSize) ? samples : std::nullopt;
}

/// Fetches the samples of all traces piece by piece. `DEV_STATUS_CANCELLED` when the user has had enough.
DeviceStatus FetchSamples(int index, const DLRecording& recording, TimeValue firstScan, ImportedProject& project)
{
    std::vector<QByteArray> samples(recording.traces.size());
    std::vector<ScanChannelInfo> cells(recording.traces.size());
    for (std::int64_t start = 0; start < recording.length;) {
        const auto count = static_cast<int>(std::min(recording.length - start, MostSamplesPerRequest));
        for (std::size_t trace = 0; trace < samples.size(); ++trace) {
            std::optional<QByteArray> piece = ReadSamples(index, recording.traces[trace].number, start, count);
            if (!piece)
                return DEV_STATUS_ERROR;
            samples[trace] = std::move(*piece);
        }
        for (int scan = 0; scan < count; ++scan) {
            for (std::size_t trace = 0; trace < cells.size(); ++trace) {
                const auto sample = qFromLittleEndian<std::uint16_t>(samples[trace].constData() +
                                                                     static_cast<qsizetype>(scan) * SampleSize);
                cells[trace] = {.value = ToValue(recording.traces[trace], sample)};
            }
            if (!project.AddScan(firstScan + static_cast<double>(start + scan) * recording.interval, cells))
                return DEV_STATUS_ERROR;
        }
        start += count;
        if (!project.ShowProgress(static_cast<double>(start)))
            return DEV_STATUS_CANCELLED;
    }
    return DEV_STATUS_CONTINUE;
}

void AddBitChannels(const DLRecording& recording, CProject& project)
{
    std::vector<int> logicChannels;
    for (std::size_t trace = 0; trace < recording.traces.size(); ++trace) {
        if (recording.traces[trace].module == DLModule::Logic)
            logicChannels.push_back(static_cast<int>(trace));
    }
    CreateDigitalBitChannels(project, logicChannels);
}

DeviceStatus MakeProjectOf(const DriverCall& call, const DLRecording& recording, const QString& path, bool quiet)
{
    const ImportOptions options = quiet ? ImportOptions{IMPORT_QUIET, IMPORT_NO_PROGRESS} : ImportOptions();
    if (!CheckImportTarget({}, path, options))
        return DEV_STATUS_ERROR;
    DownloadedProject target(path, options);
    target.Project().settings.displayType = WaveformDisplay;
    const TimeValue firstScan = target.ChooseTimeBase(recording.FirstScan(), recording.interval);
    target.DescribeTrigger(recording.trigger, std::abs(recording.triggerPosition),
                           firstScan == 0 ? std::nullopt : std::optional(firstScan));
    if (!target.Begin(recording.channels, static_cast<double>(recording.length)))
        return DEV_STATUS_ERROR;
    if (const DeviceStatus status = FetchSamples(call.index, recording, firstScan, target);
        status != DEV_STATUS_CONTINUE)
        return status;
    target.CreateChannels(call.device.type);
    AddBitChannels(recording, target.Project());
    return target.FinishDownload(call, std::nullopt);
}

DeviceStatus Download(const DriverCall& call, bool quiet)
{
    const OpenedDevice opened(call.index, LeastTimeout);
    if (!opened)
        return opened.FailureStatus();
    const std::optional<DLRecording> recording = ReadDescription(call);
    if (!recording)
        return DEV_STATUS_ERROR;
    if (recording->length < 0) {
        if (!quiet)
            ServiceMessage(text::NoDataAvailable);
        return DEV_STATUS_CANCELLED;
    }
    if (recording->traces.empty())
        return DEV_STATUS_CANCELLED;
    const QString path = call.block.text.isEmpty() ? SelectProjectFileToSave(text::TargetProject)
                                                   : call.block.text.section(u'\n', 0, 0).trimmed();
    return path.isEmpty() ? DEV_STATUS_CANCELLED : MakeProjectOf(call, *recording, path, quiet);
}

} // namespace

DeviceStatus DownloadDLMemory(const DriverCall& call)
{
    // With a path a remote client asks.
    const bool quiet = call.block.quiet || !call.block.text.isEmpty();
    if (!CheckDeviceCommunication(call.index, quiet ? TestReport::Never : TestReport::OnFailure))
        return DEV_STATUS_CANCELLED;
    const DeviceStatus status = Download(call, quiet);
    if (status != DEV_STATUS_CONTINUE)
        call.block.text.clear();
    if (status == DEV_STATUS_ERROR && !quiet)
        ServiceMessage(text::OperationFailed);
    return status;
}
