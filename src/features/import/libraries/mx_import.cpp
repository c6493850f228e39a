#include "common/files/paths.h"
#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/log.h"
#include "drivers/mx_mw/mx/texts.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/texts.h"
#include "engine/project/import/imported_project.h"
#include "engine/settings/files/texts.h"
#include "features/import/libraries/api/mx_file_access.h"
#include "features/import/libraries/file_library.h"
#include "features/import/libraries/library_formats.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/texts.h"

#include <QFile>
#include <QScopeGuard>

#include <list>

namespace {

constexpr int MxTraceCategory = 73;
constexpr int SamplesPerBlock = 100;

/// The high byte of a sample's status word. The low one has a bit for each alarm level.
enum class DataStatus {
    Valid = 0,
    Overflow = 1,
    Underflow = 2,
    Skipped = 3,
    Unset = 4,
    Lost = 6,
};

struct Sample {
    DataStatus status = DataStatus::Lost;
    int alarmBits = 0;
    float raw = 0;
};

/// Of one channel, by level. A start of 0: there is no alarm.
struct MXAlarmInfo {
    std::array<TimeValue, RecorderAlarmLevels> start = {};
    std::array<TimeValue, RecorderAlarmLevels> lastSeen = {};
};

struct Fifo {
    int index = 0;
    double intervalMilliseconds = 0;
    std::int64_t sampleCount = 0;
    double start = 0; ///< UTC, one interval before the first sample
    ImportChannels channels;

    double Interval() const { return intervalMilliseconds / MillisecondsInSecond; }
};

void Trace(const char* step)
{
    TraceCategory(MxTraceCategory, step);
}

ValueStatus StatusOfSample(DataStatus status)
{
    switch (status) {
    case DataStatus::Valid:
        return ValueStatus::Valid;
    case DataStatus::Overflow:
        return ValueStatus::Overflow;
    case DataStatus::Underflow:
        return ValueStatus::Underflow;
    case DataStatus::Skipped:
    case DataStatus::Unset:
    case DataStatus::Lost:
        return ValueStatus::NoData;
    }
    return ValueStatus::Error;
}

QString DecodeUnitName(std::uint64_t packed)
{
    constexpr int Length = 9, CharacterBits = 7, CharacterMask = 0x7F;
    QByteArray name;
    for (int left = Length - 1; left >= 0; --left)
        name += static_cast<char>(packed >> left * CharacterBits & CharacterMask);
    return DecodeDeviceText(name);
}

QString NameOfChannel(int code, DeviceType type)
{
    constexpr int CodesPerUnit = 1000, FirstMathCode = 100;
    const int number = code % CodesPerUnit + 1;
    if (number <= FirstMathCode)
        return Format("%02d", number);
    return type == DeviceType::MW100 ? Format("A%03d", number - FirstMathCode)
                                     : Format("A%02d", number % FirstMathCode);
}

/// The samples tell only whether an alarm is on.
void FollowAlarms(RecorderProject& target, int channel, int alarmBits, TimeValue time, MXAlarmInfo& alarms)
{
    for (int level = 0; level < RecorderAlarmLevels; ++level) {
        const RecorderAlarm alarm{channel, 1 << level};
        TimeValue& start = alarms.start[level];
        if (alarmBits & alarm.levelBits) {
            alarms.lastSeen[level] = time;
            if (start == 0)
                target.AddAlarm(alarm, start = time);
        } else if (start != 0) {
            target.AddAlarm(alarm, std::exchange(start, 0), alarms.lastSeen[level]);
        }
    }
}

class MxImport {
public:
    MxImport(const ImportJob& job, const FileLibrary& library, CDllMxFileAccess* file)
        : m_job(job), m_library(library), m_file(file)
    {
    }

    ImportResult Run()
    {
        ReadHeaders();
        const auto mayBeMade = [this](const Fifo& fifo) {
            return fifo.channels.empty() || ConfirmFurtherTarget(JobOf(fifo, true).target, m_job.options);
        };
        if (m_fifos.size() > 1 && !std::ranges::all_of(m_fifos, mayBeMade))
            throw ImportRefusal{};
        // All are read before the first is stored, so that a failure leaves none.
        std::list<RecorderProject> targets;
        for (const Fifo& fifo : m_fifos) {
            if (fifo.channels.empty())
                continue;
            RecorderProject& target = targets.emplace_back(JobOf(fifo, targets.empty()), m_unit);
            target.SetInterval(fifo.Interval());
            target.Begin(fifo.channels, 0);
            if (m_job.IsHeaderOnly()) {
                const TimeValue start = m_clock.At(fifo.start);
                return target.FinishWithTimes({start, start + static_cast<double>(fifo.sampleCount) * fifo.Interval()});
            }
            ReadScans(fifo, target);
        }
        // The first comes last, since it may become a document.
        ImportResult project;
        for (; !targets.empty(); targets.pop_back()) {
            Trace("MX Import 6");
            project = targets.back().Finish();
        }
        return project;
    }

private:
    void ReadHeaders()
    {
        MXFileUnitHeaderR0100 unit{};
        std::int32_t model = 0;
        std::int32_t channelCount = 0;
        Trace("MX Import 3");
        if (ENTRY_OF(m_library, GetMxFileUnitDataHeader)(m_file, &unit) != 0 || unit.fifoCount == 0)
            throw ImportRefusal{};
        ExpectInFile(ENTRY_OF(m_library, GetMxFileHeader)(m_file, &model, &channelCount) == 0, "no header");
        m_unit = {model == MxModelMW100 ? DeviceType::MW100 : DeviceType::MX100, DecodeUnitName(unit.name)};
        Trace("MX Import 4");

        for (int index = 0; index < PlausibleCount(unit.fifoCount); ++index)
            m_fifos.push_back(ReadFifo(index, PlausibleCount(channelCount)));
        ENTRY_OF(m_library, GetMXFileMaxFifoDataNum)(m_file);
        ForEachItem(ENTRY_OF(m_library, GetMxFileChannelInfo), m_file, channelCount,
                    [&](const MXFileChannelR0102& info, int) { DescribeChannel(info); });
        Trace("MX Import 5");
    }

    Fifo ReadFifo(int index, int channelsOfFile)
    {
        MXFileFifoHeaderR0102 header{};
        if (ENTRY_OF(m_library, GetMxFileFifoHeader)(m_file, index, &header) != 0 || header.startSeconds == 0)
            throw ImportRefusal{};
        m_channelsInFifos += PlausibleCount(header.channelCount);
        ExpectInFile(m_channelsInFifos <= channelsOfFile, "the FIFOs have more channels than the file");
        return {.index = index,
                .intervalMilliseconds = 1.0 * header.intervalFactors[0] * header.intervalFactors[1],
                .sampleCount = static_cast<std::int32_t>(header.lastSample - header.firstSample + 1),
                .start = header.startSeconds + header.startMilliseconds / MillisecondsInSecond,
                .channels = ImportChannels(header.channelCount)};
    }

    void DescribeChannel(const MXFileChannelR0102& info)
    {
        ImportChannelInfo& channel = m_fifos.at(info.fifo).channels.at(info.indexInFifo);
        channel = {.unit = TextOf(info.unit),
                   .channelName = NameOfChannel(info.code, m_unit.type),
                   .tagName = TextOf(info.tag),
                   .comment = TextOf(info.comment),
                   .sampleType = info.sampleType};
        SetDecimals(channel, info.decimals);
        SetExactRange(channel, info.spanLow, info.spanHigh);
    }

    /// Only the first project may stay open.
    ImportJob JobOf(const Fifo& fifo, bool isFirst) const
    {
        ImportJob job = m_job;
        job.options.Set(IMPORT_NO_PROGRESS);
        if (!isFirst)
            job.options.Set(IMPORT_HIDDEN_PROJECT);
        if (m_fifos.size() == 1 || job.target.isEmpty())
            return job;
        job.target =
            RemoveFileExtension(job.target) +
            (fifo.Interval() >= 1 ? Format("_%lds", fifo.Interval()) : Format("_%ldms", fifo.intervalMilliseconds));
        const auto sharesName = [&](const Fifo& other) {
            return other.index < fifo.index && std::floor(other.Interval()) == std::floor(fifo.Interval()) &&
                   (fifo.Interval() >= 1 || other.intervalMilliseconds == fifo.intervalMilliseconds);
        };
        if (std::ranges::any_of(m_fifos, sharesName))
            job.target += Format("_%d", fifo.index + 1);
        job.target += ProjectFileExtension;
        return job;
    }

    /// Samples that cannot be read stay lost.
    void ReadBlock(const Fifo& fifo, int channel, std::int64_t first, std::span<Sample> samples) const
    {
        std::ranges::fill(samples, Sample());
        const int type = fifo.channels[channel].sampleType;
        if (type != MxShortSamples && type != MxLongSamples)
            return;
        const int size = sizeof(std::uint16_t) + (type == MxShortSamples ? sizeof(std::int16_t) : sizeof(std::int32_t));
        const int count = static_cast<int>(std::min<std::int64_t>(SamplesPerBlock, fifo.sampleCount - first));
        QByteArray block(count * size, '\0');
        if (ENTRY_OF(m_library, GetMxFileFifoDataByIndex)(m_file, fifo.index, channel, block.data(), count, size,
                                                          first) != 0)
            return;
        for (ByteReader bytes(block); Sample & sample : samples.first(count)) {
            sample.alarmBits = bytes.Get<std::uint8_t>();
            sample.status = static_cast<DataStatus>(bytes.Get<std::uint8_t>());
            sample.raw =
                static_cast<float>(type == MxShortSamples ? bytes.Get<std::int16_t>() : bytes.Get<std::int32_t>());
        }
    }

    void ReadScans(const Fifo& fifo, RecorderProject& target) const
    {
        std::optional<BusyWindow> progress;
        if (!m_job.options.Has(IMPORT_NO_PROGRESS))
            progress.emplace(text::ImportCaption, static_cast<double>(fifo.sampleCount), BusyFlag::NoCancel);
        std::vector<std::array<Sample, SamplesPerBlock>> blocks(fifo.channels.size());
        std::vector<MXAlarmInfo> alarms(fifo.channels.size());
        for (std::int64_t scan = 0; scan < fifo.sampleCount; ++scan) {
            const auto done = static_cast<double>(scan + 1);
            const TimeValue time = m_clock.At(fifo.start + done * fifo.Interval());
            for (int channel = 0; channel < std::ssize(blocks); ++channel) {
                if (scan % SamplesPerBlock == 0)
                    ReadBlock(fifo, channel, scan, blocks[channel]);
                const Sample& sample = blocks[channel][scan % SamplesPerBlock];
                target.Cells()[channel] = ScanChannelInfo::WithStatus(StatusOfSample(sample.status),
                                                                      sample.raw / fifo.channels[channel].divisor);
                if (sample.status == DataStatus::Valid)
                    FollowAlarms(target, channel, sample.alarmBits, time, alarms[channel]);
            }
            target.AddScan(time, done);
            if (progress)
                progress->Update(done);
        }
    }

    const ImportJob& m_job;
    const FileLibrary& m_library;
    CDllMxFileAccess* const m_file;
    const RecorderClock m_clock = RecorderClock::ForUtc(true);
    RecorderDescription m_unit;
    std::vector<Fifo> m_fifos;
    int m_channelsInFifos = 0;
};

ImportResult Import(const ImportJob& job)
{
    Trace("MX Import 1");
    const FileLibrary library("DLLMXFILEACCESS", text::MxLibraryMissing);
    const auto close = ENTRY_OF(library, closeMxFile);
    Trace("MX Import 2");
    CDllMxFileAccess* file = nullptr;
    if (ENTRY_OF(library, openReadFileInfo)(QFile::encodeName(NativePathOf(job.source)).constData(), &file) != 0)
        throw ImportRefusal{text::CannotOpenFile};
    const auto closer = qScopeGuard([&] { close(file); });
    return MxImport(job, library, file).Run();
}

} // namespace

ImportResult ImportMXFile(const QString& source, const QString& target, ImportOptions options)
{
    constexpr ImporterRules Rules{
        .name = "ImportMXFile", .errorMessage = text::InvalidFileFormat, .acceptsNoScans = true};
    return RunImporter({Rules, source, target, options}, Import);
}
