#include "common/log/log.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/settings/project_settings.h"
#include "features/import/libraries/advanced_file.h"
#include "features/import/libraries/api/dxadv_file_access.h"
#include "features/import/libraries/library_formats.h"
#include "features/import/shared/batch_notes.h"
#include "features/import/texts.h"

namespace {

constexpr int BatchDescriptionCount = 8;

DeviceType ModelOf(const RecorderFileConnection& connection)
{
    constexpr std::uint32_t ModelBits = 0x0F000000, Dx2000 = 0x0B000000;
    return (connection.kindBits & ModelBits) == Dx2000 ? DeviceType::DX2000 : DeviceType::DX1000;
}

class DxAdvancedImport {
public:
    explicit DxAdvancedImport(const ImportJob& job)
        : m_job(job), m_file(job, "DllDXADV", text::DxAdvancedLibraryMissing), m_library(m_file.Library()),
          m_getSample(ENTRY_OF(m_library, DllDXADVGetLongData)),
          m_connection(m_file.Require<RecorderFileConnection>("GetCnctInfo")),
          m_target(job, m_file.Describe(ModelOf(m_connection), m_connection))
    {
    }

    ImportResult Run()
    {
        RecorderFileBatch batch{};
        ENTRY_OF(m_library, DllDXADVGetChannelNumInfo)(m_file.Handle());
        ENTRY_OF(m_library, DllDXADVGetBatchInfo)(m_file.Handle(), &batch);
        m_samples = m_file.Require<RecorderFileSamples>("GetSampleDataInfo");
        const auto common = m_file.Require<RecorderFileCommon>("GetCommonInfo");
        m_clock = RecorderClock::ForUtc(common.followsSummerTime);
        m_target.SetInterval(m_samples.intervalMilliseconds / MillisecondsInSecond);
        m_target.Begin(ReadChannels(), m_samples.sampleCount);
        if (m_job.IsHeaderOnly()) {
            return m_target.FinishWithTimes(
                {TimeOfSample(0, m_connection.first), TimeOfSample(m_samples.sampleCount - 1, m_connection.last)});
        }
        ReadScans();

        const BatchNotes notes(m_target.Project());
        notes.AddFileHeader(TextOf(common.fileHeader));
        if (!TextOf(batch.startUser).isEmpty())
            notes.SetStartUser(TextOf(batch.startUser));
        if (!TextOf(batch.stopUser).isEmpty())
            notes.SetStopUser(TextOf(batch.stopUser));
        m_file.ReadBatch(m_target, m_clock, BatchDescriptionCount);
        ReadGroups();
        m_file.ReadAlarmsAndMessages(m_target, m_clock, m_samples.alarmCount);
        return m_target.Finish();
    }

private:
    struct Reading {
        std::int32_t raw = 0;
        RecorderFileTime time = {};
    };

    ImportChannels ReadChannels() const
    {
        ImportChannels channels;
        for (int index = 0; index < PlausibleCount(m_samples.channelCount); ++index) {
            RecorderFileChannel info{};
            ExpectInFile(ENTRY_OF(m_library, DllDXADVGetChannelInfo)(m_file.Handle(), index, &info) == 0,
                         "a channel cannot be read");
            ENTRY_OF(m_library, DllDXADVGetTag)(m_file.Handle(), index, &info);
            channels.push_back(AdvancedFile::DescribeChannel(info, index));
        }
        return channels;
    }

    std::optional<Reading> Read(int channel, int sample, int position)
    {
        try {
            if (Reading reading;
                m_getSample(m_file.Handle(), channel, sample, position, &reading.raw, &reading.time) == 0)
                return reading;
        } catch (...) {
            // Like any other failure.
        }
        if (!std::exchange(m_hasLoggedFailure, true))
            WriteLogLine(m_job.rules.name);
        return std::nullopt;
    }

    TimeValue TimeOfSample(int sample, RecorderFileTime fallback)
    {
        return TimeOf(m_clock, Read(0, sample, 0).value_or(Reading{.time = fallback}).time);
    }

    static ScanChannelInfo Decode(const ImportChannelInfo& channel, std::int32_t raw)
    {
        if (channel.sampleType != 0)
            return DecodeAdvancedSample(channel, raw, static_cast<float>(raw) / channel.divisor);
        const auto word = static_cast<std::int16_t>(raw);
        return DecodeAdvancedSample(channel, word, word / channel.divisor);
    }

    /// A scan has the time of its first channel; without that, it follows the scan before.
    void ReadScans()
    {
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        const int values = m_target.ValuesPerChannel();
        const double interval = m_target.Settings().interval.seconds;
        TimeValue time = TimeOf(m_clock, m_connection.first);
        for (int sample = 0; sample < m_samples.sampleCount; ++sample, time += interval) {
            for (int cell = 0; cell < std::ssize(cells); ++cell) {
                const std::optional<Reading> reading = Read(cell / values, sample, cell % values);
                cells[cell] = reading ? Decode(m_target.Channels()[cell], reading->raw) : MakeCell(0, true);
                if (reading && cell < values)
                    time = TimeOf(m_clock, reading->time);
            }
            if (!m_target.AddScan(time, sample + 1))
                return;
        }
    }

    void ReadGroups()
    {
        UseNormalGroupWidth(m_target);
        std::int32_t count = 0;
        ENTRY_OF(m_library, DllDXADVGetGroupNumInfo)(m_file.Handle(), &count);
        const auto getMember = ENTRY_OF(m_library, DllDXADVGetGroupChInfo);
        ForEachItem(ENTRY_OF(m_library, DllDXADVGetGroupInfo), m_file.Handle(), PlausibleCount(count),
                    [&](const RecorderFileGroup& group, int index) {
                        if (group.isShown)
                            AddLibraryGroup(m_target, TextOf(group.name), getMember, m_file.Handle(), index,
                                            group.memberCount);
                    });
    }

    const ImportJob& m_job;
    const AdvancedFile m_file;
    const FileLibrary& m_library;
    decltype(&DllDXADVGetLongData) const m_getSample;
    const RecorderFileConnection m_connection;
    RecorderProject m_target;
    RecorderFileSamples m_samples = {};
    RecorderClock m_clock{0, false};
    bool m_hasLoggedFailure = false;
};

} // namespace

ImportResult ImportDXAFile(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportDXAFile"}, source, target, options},
                       [](const ImportJob& job) { return DxAdvancedImport(job).Run(); });
}
