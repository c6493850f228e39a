#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/texts.h"
#include "engine/project/model/texts.h"
#include "engine/project/recording/texts.h"
#include "engine/project/tokens/texts.h"
#include "engine/texts.h"
#include "features/import/libraries/api/dxp_file_access.h"
#include "features/import/libraries/file_library.h"
#include "features/import/libraries/library_formats.h"
#include "features/import/shared/batch_notes.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/texts.h"

#include <QFile>
#include <QScopeGuard>

namespace {

constexpr int Accepted = 0, NotAccepted = 1;

/// The types above 4 are further kinds of the two extra alarms.
int AlarmTypeOf(int recorderType)
{
    static const QList<int> Types{0, 1, 2, 3, 4, 3, 4, 3, 4};
    return Types.value(recorderType);
}

ImportChannelInfo DescribeChannel(const DxpChannel& info, int index)
{
    const QString designation = TextOf(info.designation);
    ImportChannelInfo channel{.unit = WithDegreeSign(TextOf(info.unit), u'^'),
                              .channelName = NameFromDesignation(designation, index),
                              .tagName = TextOf(info.tag).isEmpty() ? designation : TextOf(info.tag),
                              .integerRange = true,
                              .rawMin = TruncateToInt(info.spanLow),
                              .rawMax = TruncateToInt(info.spanHigh),
                              .sampleType = static_cast<std::uint8_t>(info.isLong == 1),
                              .colour = static_cast<Color>(info.colour)};
    SetDecimals(channel, info.decimals);
    return channel;
}

class DxpImport {
public:
    DxpImport(const ImportJob& job, const FileLibrary& library, DxpHandle file)
        : m_job(job), m_library(library), m_file(file), m_target(job, ReadDescription()), m_notes(m_target.Project())
    {
    }

    ImportResult Run()
    {
        m_notes.AddLine(text::FileHeaderLabel, TextOf(m_basic.fileHeader));
        DxpTime first = 0;
        ExpectInFile(ENTRY_OF(m_library, _DllDXPgetTimes)(m_file, &first) == 0, "no start time");
        m_start = TimeOf(first);
        m_interval = m_basic.intervalSeconds + m_basic.intervalEighths * EighthOfSecond;
        m_target.SetInterval(m_interval);
        m_target.Begin(ReadChannels(), m_basic.sampleCount);
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes({m_start, m_start + (m_basic.sampleCount - 1.0) * m_interval});

        ForEachItem(
            ENTRY_OF(m_library, _DllDXPgetMessageInfo), m_file, PlausibleEventCount(m_basic.messageCount),
            [&](const DxpNote& message, int) { m_target.AddEvent(TextOf(message.text), TimeOf(message.time)); });
        ReadBatch();
        ReadSignatures();
        ReadScans();
        ForEachItem(ENTRY_OF(m_library, _DllDXPgetAlarmInfo), m_file, PlausibleEventCount(m_basic.alarmCount),
                    [&](const DxpAlarm& alarm, int) { AddAlarm(alarm); });
        return m_target.Finish();
    }

private:
    RecorderDescription ReadDescription()
    {
        std::uint32_t model = 0;
        ExpectInFile(ENTRY_OF(m_library, _DllDXPgetCnctInfo)(m_file, &model) == 0 &&
                         ENTRY_OF(m_library, _DllDXPgetBasicInfo)(m_file, &m_basic) == 0,
                     "the header cannot be read");
        return {.type = model & DxpModel200 ? DeviceType::DX200P : DeviceType::DX100P,
                .serialNumber = TextOf(m_basic.serialNumber),
                .hasColours = true,
                .minMax = m_job.SourceContains(".DBD") ? std::optional(PairLabel::Tag) : std::nullopt};
    }

    TimeValue TimeOf(DxpTime time, int eighths = 0) const
    {
        DxpDateTime at{};
        ENTRY_OF(m_library, _DllDXPtoDateTime)(time, &at);
        return MakeTimeValue({at.day, at.month, at.year, at.hour, at.minute, at.second, eighths * EighthOfSecond});
    }

    ImportChannels ReadChannels() const
    {
        const int count = PlausibleCount(std::int64_t{m_basic.measuredChannels} + m_basic.mathChannels);
        ImportChannels channels;
        ForEachItem(ENTRY_OF(m_library, _DllDXPgetChDataInfo2), m_file, count,
                    [&](const DxpChannel& info, int index) { channels.push_back(DescribeChannel(info, index)); });
        ExpectInFile(std::ssize(channels) == count, "a channel cannot be read");
        return channels;
    }

    void ReadBatch() const
    {
        DxpBatch batch{};
        ENTRY_OF(m_library, _DllDXPgetBatchInfo)(m_file, &batch);
        m_notes.AddBatchLines(TextOf(batch.name), batch.lotNumber);
        const auto addComment = [&](const DxpNote& comment, int index) {
            QString line = BatchNotes::Numbered(text::Comment, index) + ':';
            if (const QString words = TextOf(comment.text); !words.isEmpty())
                line += Format("\t(%s) %s", FormatDateTime(TimeOf(comment.time)), words);
            m_notes.Lines() += line;
        };
        ForEachItem(ENTRY_OF(m_library, _DllDXPgetBatchComment), m_file, PlausibleCount(batch.commentCount),
                    addComment);
    }

    void ReadSignatures() const
    {
        std::int32_t count = 0;
        ENTRY_OF(m_library, _DllDXPgetSigninInf)(m_file);
        ENTRY_OF(m_library, _DllDXPgetSigninSts)(m_file, &count);
        for (int index = 0; index < PlausibleCount(count); ++index) {
            DxpSignature signature{.status = -1};
            ENTRY_OF(m_library, _DllDXPgetEachSigninInf)(m_file, index);
            ENTRY_OF(m_library, _DllDXPgetEachSigninSts)(m_file, index, &signature);
            const bool isSigned = signature.status >= 0;
            m_notes.Lines() += "----------";
            m_notes.AddLine(BatchNotes::Numbered(text::SignatureLabel, index),
                            isSigned ? FormatDateTime(signature.time) : QString());
            m_notes.AddLine(text::UserColumn, isSigned ? TextOf(signature.user) : QString());
            m_notes.AddLine(text::StatusColumn, signature.status == Accepted      ? LoadResourceText(text::Accepted)
                                                : signature.status == NotAccepted ? LoadResourceText(text::NotAccepted)
                                                                                  : QString());
            m_notes.AddLine(text::Comment, TextOf(signature.comment));
        }
    }

    void ReadScans()
    {
        const auto getSample = ENTRY_OF(m_library, _DllDXPgetMeasData);
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        for (int sample = 0; sample < m_basic.sampleCount; ++sample) {
            for (int series = 0; series < std::ssize(cells); ++series) {
                const ImportChannelInfo& channel = m_target.Channels()[series];
                std::int32_t raw = 0;
                cells[series] = getSample(m_file, series, sample, &raw) != 0 ? MakeCell(0, true)
                                : channel.sampleType                         ? DivideSample(raw, channel.divisor)
                                                     : DivideSample(static_cast<std::int16_t>(raw), channel.divisor);
            }
            if (!m_target.AddScan(m_start + sample * m_interval, sample + 1))
                return;
        }
    }

    /// One that began before this file and outlasts it is that of an earlier and of a later file.
    void AddAlarm(const DxpAlarm& alarm)
    {
        const TimeValue start = TimeOf(alarm.start, alarm.startEighths);
        const bool hasEnded = alarm.endFlag >= 0;
        if (alarm.type == 0 || (start < m_start && !hasEnded))
            return;
        m_target.AddAlarm({alarm.channel, alarm.levelBits, AlarmTypeOf(alarm.type)}, start > 0 ? start : m_start,
                          hasEnded ? TimeOf(alarm.end, alarm.endEighths) : 0);
    }

    const ImportJob& m_job;
    const FileLibrary& m_library;
    const DxpHandle m_file;
    DxpBasicInfo m_basic = {};
    RecorderProject m_target;
    const BatchNotes m_notes;
    TimeValue m_start = 0;
    double m_interval = 0;
};

ImportResult Import(const ImportJob& job)
{
    const FileLibrary library("DllDXPFileAccess", text::DxpLibraryMissing);
    const auto close = ENTRY_OF(library, _DllDXPcloseReadFile);
    const QByteArray path = QFile::encodeName(NativePathOf(job.source));
    DxpHandle file = 0;
    const int result = ENTRY_OF(library, _DllDXPopenReadFile)(path.constData(), &file);
    if (result != 0) {
        WriteTrace(QString::number(result), "DXP file open error");
        throw ImportRefusal{result == DxpCorrupt ? text::DataFileCorrupt : text::ImportError};
    }
    const auto closer = qScopeGuard([&] { close(file); });
    if (ENTRY_OF(library, _DllDXPgetCrcStatus)(file) == DxpCorrupt)
        throw ImportRefusal{text::DataFileCorrupt};
    return DxpImport(job, library, file).Run();
}

} // namespace

ImportResult ImportDXP(const QString& source, const QString& target, ImportOptions options)
{
    constexpr ImporterRules Rules{.name = "ImportDXP", .errorMessage = text::ImportError, .acceptsNoScans = true};
    return RunImporter({Rules, source, target, options}, Import);
}
