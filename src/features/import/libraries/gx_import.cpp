#include "common/format.h"
#include "common/log/log.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/settings/project_settings.h"
#include "features/import/libraries/api/gx_file_access.h"
#include "features/import/libraries/file_library.h"
#include "features/import/libraries/library_formats.h"
#include "features/import/shared/batch_notes.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/texts.h"

#include <QScopeGuard>

namespace {

constexpr int AlarmComes = 0, AlarmGoes = 1;
constexpr int RecordingStarted = 19, RecordingStopped = 20;

// clang-format off
constexpr std::array<const char*, 67> EventNames{
    "Power on", "Power off", "Login", "Logout", "New time", "Change time", "Change SNTP time", "DST start", "DST end",
    "Start to change time", "Terminate to change time", "Error", "Correct A/D", "Disable user", "Move mode",
    "Change password", "Illegal access ack", "Alarm ack", "Write message", "Start to record", "Stop to record",
    "Manual sample", "Start to math", "Stop to math", "Reset math", "Math miss ack", "Start to mail", "Stop to mail",
    "Manual reset Modbus", "Save display data", "Save event data", "Save manual data", "Snap shot", "Set batchNo",
    "Set lotNo", "Set batch text field", "Change display rate", "Reset timer", "Reset match timer",
    "Write communicate channel", "Write DO channel", "Write int-switch channel", "Save configuration",
    "Load configuration", "Generate key", "Install certification", "Create certification", "Adjust touch panel",
    "Initialize", "Change setting", "Change alarm setting", "Change alarm delay setting",
    "Calibration Correction Mode Point setting", "Calibration Correction Value setting", "Change the save directory",
    "Change the recipient email address", "Change the setting of user login", "Update module", "Cutting moduble",
    "Install moduble", "Moduble information", "Activate moduble", "Reconstruction", "Signin", "Update",
    "Change the sender email address", "Change title"};
// clang-format on

QString EventName(int event)
{
    return event >= 0 && event < std::ssize(EventNames) ? EventNames[event] : QString::number(event);
}

DeviceType ModelOf(const QString& model)
{
    using enum DeviceType;
    return model == "GM10" ? GM10 : model == "GX10" ? GX10 : model == "GP10" ? GP10 : model == "GP20" ? GP20 : GX20;
}

ValueStatus StatusOfSample(int status)
{
    switch (status) {
    case GxValid:
        return ValueStatus::Valid;
    case GxOverflow:
        return ValueStatus::Overflow;
    case GxUnderflow:
        return ValueStatus::Underflow;
    case GxSkipped:
    case GxNotMeasured:
        return ValueStatus::NoData;
    default:
        return ValueStatus::Error;
    }
}

/// Without a span, the range follows the data. With one, it counts from the first valid value on.
ImportChannelInfo DescribeChannel(const GxChannel& info, int index)
{
    ImportChannelInfo channel{.unit = TextOf(info.unit),
                              .channelName = NameFromDesignation(TextOf(info.designation), index, LeadingZeros::Keep),
                              .tagName = TextOf(info.tag),
                              .comment = TextOf(info.comment),
                              .exactRange = info.spanLow != info.spanHigh,
                              .minValue = static_cast<float>(info.spanLow),
                              .maxValue = static_cast<float>(info.spanHigh),
                              .lowDecade = info.lowDecade,
                              .highDecade = info.highDecade,
                              .sampleType = static_cast<std::uint8_t>(info.sampleType),
                              .colour = static_cast<Color>(info.colour)};
    SetDecimals(channel, info.decimals);
    return channel;
}

ScanChannelInfo DecodeSample(const ImportChannelInfo& channel, const YDataBuffer& buffer, int index)
{
    float value = 0;
    if (channel.sampleType == GxBoolSamples)
        value = buffer.booleans[index];
    else if (channel.sampleType == GxShortSamples)
        value = buffer.shorts[index] / channel.divisor;
    else if (channel.sampleType == GxLongSamples)
        value = static_cast<float>(buffer.longs[index]) / channel.divisor;
    else if (channel.sampleType == GxFloatSamples)
        value = buffer.floats[index];
    else
        return EmptyCell;
    return ScanChannelInfo::WithStatus(StatusOfSample(buffer.statusWords[index]), ApplyDecades(channel, value));
}

class GxImport {
public:
    GxImport(const ImportJob& job, const FileLibrary& library, GxHandle file)
        : m_job(job), m_library(library), m_file(file), m_target(job, ReadDescription()), m_notes(m_target.Project()),
          m_clock(RuntimeZoneOffset - 1.0 * SecondsPerMinute * m_common.minutesWestOfUtc, m_common.followsSummerTime),
          m_span{TimeOf(m_connection.first), TimeOf(m_connection.last)}
    {
    }

    ImportResult Run()
    {
        m_target.SetInterval(m_common.intervalMilliseconds / MillisecondsInSecond);
        m_target.Begin(ReadChannels(), m_common.sampleCount);
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes(m_span);
        ReadScans();

        m_target.CreateChannels();
        m_target.Settings().importInfo.serialNumber = QString::number(m_connection.serialNumber);
        ReadBatch();
        ReadGroups();
        ReadOperationLog();
        ReadAlarmsAndMessages();
        return m_target.Finish();
    }

private:
    TimeValue TimeOf(GxTime time) const { return m_clock.At(static_cast<double>(time.seconds), time.milliseconds); }

    int CountOf(int (*get)(GxHandle, std::int32_t*)) const
    {
        std::int32_t count = 0;
        return get(m_file, &count) == 0 ? PlausibleEventCount(count) : 0;
    }

    RecorderDescription ReadDescription()
    {
        if (ENTRY_OF(m_library, DllGXFAGetConnectInfo)(m_file, &m_connection) != 0 ||
            m_connection.dataKind == GxNoData || ENTRY_OF(m_library, DllGXFAGetCommonInfo)(m_file, &m_common) != 0)
            throw ImportRefusal{};
        return {.type = ModelOf(TextOf(m_common.model)),
                .serialNumber = TextOf(m_connection.serialText),
                .hasColours = true,
                .minMax = m_connection.dataKind == GxMinMaxData ? std::optional(PairLabel::Comment) : std::nullopt};
    }

    ImportChannels ReadChannels() const
    {
        std::int32_t inputs = 0, math = 0, communication = 0;
        ENTRY_OF(m_library, DllGXFAGetChannelNumInfo)(m_file, &inputs, &math, &communication);
        const int count = PlausibleCount(std::int64_t{inputs} + math + communication);
        ImportChannels channels;
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetChannelInfo), m_file, count,
                    [&](const GxChannel& info, int index) { channels.push_back(DescribeChannel(info, index)); });
        ExpectInFile(std::ssize(channels) == count, "a channel cannot be read");
        return channels;
    }

    void ReadSamples(int channel, int first, int count, YDataBuffer& buffer)
    {
        const auto read = [&](auto entry, auto& values) {
            values.resize(count * m_target.ValuesPerChannel());
            ExpectInFile(entry(m_file, channel, first, count, values.data()) == 0, "samples cannot be read");
        };
        switch (m_target.Channels()[channel * m_target.ValuesPerChannel()].sampleType) {
        case GxBoolSamples:
            read(ENTRY_OF(m_library, DllGXFAGetBoolData), buffer.booleans);
            break;
        case GxShortSamples:
            read(ENTRY_OF(m_library, DllGXFAGetShortData), buffer.shorts);
            break;
        case GxLongSamples:
            read(ENTRY_OF(m_library, DllGXFAGetLongData), buffer.longs);
            break;
        case GxFloatSamples:
            read(ENTRY_OF(m_library, DllGXFAGetFloatData), buffer.floats);
            break;
        default:
            return;
        }
        read(ENTRY_OF(m_library, DllGXFAGetStatus), buffer.statusWords);
    }

    void ReadScans()
    {
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        const int values = m_target.ValuesPerChannel();
        const double interval = m_target.Settings().interval.seconds;
        const int perRead = SamplesPerRead(cells.size());
        std::vector<YDataBuffer> buffers(cells.size() / values);
        for (int sample = 0; sample < m_common.sampleCount; ++sample) {
            for (int channel = 0; sample % perRead == 0 && channel < std::ssize(buffers); ++channel)
                ReadSamples(channel, sample, std::min(perRead, m_common.sampleCount - sample), buffers[channel]);
            for (int cell = 0; cell < std::ssize(cells); ++cell) {
                ImportChannelInfo& channel = m_target.Channels()[cell];
                cells[cell] = DecodeSample(channel, buffers[cell / values], sample % perRead * values + cell % values);
                channel.hasRange |= channel.exactRange && cells[cell].IsValid();
            }
            const double seconds = static_cast<double>(m_connection.first.seconds) + sample * interval;
            if (!m_target.AddScan(m_clock.At(seconds, m_connection.first.milliseconds), sample + 1))
                return;
        }
    }

    void ReadBatch() const
    {
        m_notes.AddFileHeader(TextOf(m_common.fileHeader));
        if (GxBatch batch{}; ENTRY_OF(m_library, DllGXFAGetBatchInfo)(m_file, &batch) == 0)
            m_notes.AddBatch(TextOf(batch.name), batch.lotNumber);
        const auto addText = [&](const GxBatchText& entry, int) {
            if (const QString title = TextOf(entry.title); !title.isEmpty())
                m_notes.AddBoth(title, TextOf(entry.text));
        };
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetBatchText), m_file,
                    CountOf(ENTRY_OF(m_library, DllGXFAGetBatchTextNum)), addText);
        const auto addComment = [&](const GxNote& comment, int index) {
            const QString user = TextOf(comment.user);
            m_notes.AddComment(index, TextOf(comment.text),
                               m_clock.Unshifted(static_cast<double>(comment.time.seconds)), user,
                               user.isEmpty() ? QString() : Format("   (%s)", user));
        };
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetBatchComment), m_file,
                    CountOf(ENTRY_OF(m_library, DllGXFAGetBatchCommentNum)), addComment);
    }

    void ReadGroups()
    {
        UseNormalGroupWidth(m_target);
        const auto getMember = ENTRY_OF(m_library, DllGXFAGetGroupChInfo);
        const auto addGroup = [&](const GxGroup& group, int index) {
            if (group.isUsed && group.isShown)
                AddLibraryGroup(m_target, TextOf(group.name), getMember, m_file, index, group.memberCount);
        };
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetGroupInfo), m_file, CountOf(ENTRY_OF(m_library, DllGXFAGetGroupNum)),
                    addGroup);
    }

    QString DetailsOf(const GxLogEntry& entry, int index) const
    {
        QString details;
        for (int number = 0; number < PlausibleCount(entry.detailCount); ++number) {
            if (GxLogDetail detail{}; ENTRY_OF(m_library, DllGXFAGetSubLogInfo)(m_file, index, number, &detail) == 0)
                details += TextOf(detail.text) + ' ';
        }
        return details;
    }

    /// Its heading names the time that it covers.
    void ReadOperationLog() const
    {
        const qsizetype heading = m_notes.Lines().size();
        TimeRange covered = m_span;
        const auto addEntry = [&](const GxLogEntry& entry, int index) {
            const TimeValue time = TimeOf({entry.seconds, 0});
            covered = {std::min(covered.first, time), std::max(covered.last, time)};
            const QString user = TextOf(entry.user);
            m_notes.Lines() +=
                Format("%s\t%s\t%s\t%s", FormatDateTime(time), user, EventName(entry.event), DetailsOf(entry, index));
            WriteTrace(m_notes.Lines().last());
            if (entry.event == RecordingStarted)
                m_notes.SetStartUser(user);
            else if (entry.event == RecordingStopped)
                m_notes.SetStopUser(user);
        };
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetLogInfo), m_file, CountOf(ENTRY_OF(m_library, DllGXFAGetLogNum)),
                    addEntry);
        m_notes.Lines().insert(
            heading, Format("Audit trail: %s-%s", FormatDateTime(covered.first), FormatDateTime(covered.last)));
    }

    void ReadAlarmsAndMessages()
    {
        const auto addAlarm = [&](const GxAlarm& alarm, int) {
            if (alarm.change == AlarmComes || alarm.change == AlarmGoes)
                m_target.AddAlarmChange({alarm.channel, alarm.levelBits, alarm.type}, alarm.change == AlarmComes,
                                        TimeOf(alarm.time));
        };
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetAlarmInfo), m_file, CountOf(ENTRY_OF(m_library, DllGXFAGetAlarmNum)),
                    addAlarm);
        const auto addMessage = [&](const GxNote& message, int) {
            m_target.AddEvent(TextOf(message.text), TimeOf(message.time), TextOf(message.user));
        };
        ForEachItem(ENTRY_OF(m_library, DllGXFAGetMessageInfo), m_file,
                    CountOf(ENTRY_OF(m_library, DllGXFAGetMessageNum)), addMessage);
    }

    const ImportJob& m_job;
    const FileLibrary& m_library;
    const GxHandle m_file;
    GxConnection m_connection = {};
    GxCommon m_common = {};
    RecorderProject m_target;
    const BatchNotes m_notes;
    const RecorderClock m_clock;
    const TimeRange m_span;
};

ImportResult Import(const ImportJob& job)
{
    const FileLibrary library("DllGXFileAccess", text::GxLibraryMissing);
    const auto close = ENTRY_OF(library, DllGXFACloseFile);
    GxHandle file = 0;
    if (ENTRY_OF(library, DllGXFAOpenFile)(NativePathOf(job.source).toStdU16String().c_str(), &file) != 0)
        return nullptr;
    const auto closer = qScopeGuard([&] { close(&file); });
    return GxImport(job, library, file).Run();
}

} // namespace

ImportResult ImportGXFile(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportGXFile"}, source, target, options}, Import);
}
