#include "common/numbers/numeric.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/settings/project_settings.h"
#include "features/import/libraries/advanced_file.h"
#include "features/import/libraries/api/fx1k_file_access.h"
#include "features/import/libraries/library_formats.h"
#include "features/import/shared/batch_notes.h"
#include "features/import/texts.h"

namespace {

constexpr std::uint32_t HasSingleValues = 0x1, HasPairs = 0x2;
constexpr int ShortSamples = 0, LongSamples = 1;
constexpr std::array ExponentInputs{4, 5};
constexpr double ExponentScale = 1000;

class Fx1000Import {
public:
    explicit Fx1000Import(const ImportJob& job)
        : m_job(job), m_file(job, "DllFX1K", text::Fx1000LibraryMissing), m_library(m_file.Library()),
          m_connection(m_file.Require<RecorderFileConnection>("GetCnctInfo")),
          m_common(m_file.Require<RecorderFileCommon>("GetCommonInfo")),
          m_samples(m_file.Require<RecorderFileSamples>("GetSampleDataInfo")), m_clock(0, m_common.followsSummerTime),
          m_target(job, m_file.Describe(DeviceType::FX1000, m_connection))
    {
    }

    ImportResult Run()
    {
        m_target.SetInterval(m_samples.intervalMilliseconds / MillisecondsInSecond);
        m_target.Begin(ReadChannels(), m_samples.sampleCount);
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes({TimeOf(m_clock, m_connection.first), TimeOf(m_clock, m_connection.last)});
        ReadScans();

        BatchNotes(m_target.Project()).AddFileHeader(TextOf(m_common.fileHeader));
        if (RecorderFileBatch batch{};
            ENTRY_OF(m_library, DllFX1KGetBatchInfo)(m_file.Handle(), &batch) == 0 && batch.isBatch) {
            const int descriptions = ENTRY_OF(m_library, DllFX1KGetBatchDescriptionNum)(m_file.Handle());
            m_file.ReadBatch(m_target, m_clock, PlausibleCount(std::max(descriptions, 0)));
        }
        ReadGroups();
        m_file.ReadAlarmsAndMessages(m_target, m_clock, m_samples.alarmCount);
        return m_target.Finish();
    }

private:
    ImportChannels ReadChannels()
    {
        const int count = PlausibleCount(m_file.Require<std::int32_t>("GetChannelNumInfo"));
        ImportChannels channels;
        for (int index = 0; index < std::min(count, m_samples.channelCount); ++index) {
            RecorderFileChannel info{};
            if (ENTRY_OF(m_library, DllFX1KGetChannelInfo)(m_file.Handle(), index, &info) != 0)
                throw ImportRefusal{};
            channels.push_back(AdvancedFile::DescribeChannel(info, index));
            m_isExponent.push_back(std::ranges::count(ExponentInputs, info.inputType) > 0);
        }
        return channels;
    }

    /// Leaves the buffer empty for a series that the file does not have.
    void ReadSeries(int cell, int first, int count, YDataBuffer& buffer)
    {
        const int channel = cell / m_target.ValuesPerChannel();
        const int position = cell % m_target.ValuesPerChannel();
        const bool exists = m_connection.kindBits & HasSingleValues ? position == 0 : m_connection.kindBits & HasPairs;
        const auto read = [&](auto entry, auto& values) {
            values.resize(count);
            if (entry(m_file.Handle(), channel, first, position, count, values.data()) != 0)
                throw ImportRefusal{};
        };
        if (const int type = m_target.Channels()[cell].sampleType; exists && type == ShortSamples)
            read(ENTRY_OF(m_library, DllFX1KGetShortData), buffer.shorts);
        else if (exists && type == LongSamples)
            read(ENTRY_OF(m_library, DllFX1KGetLongData), buffer.longs);
    }

    ScanChannelInfo Decode(int cell, const YDataBuffer& buffer, int index)
    {
        const ImportChannelInfo& channel = m_target.Channels()[cell];
        const auto decode = [&](auto raw) {
            const float value = m_isExponent[cell / m_target.ValuesPerChannel()]
                                    ? static_cast<float>(PowerOfTen(raw / ExponentScale))
                                    : static_cast<float>(raw) / channel.divisor;
            return DecodeAdvancedSample(channel, raw, value);
        };
        return !buffer.shorts.empty()  ? decode(buffer.shorts[index])
               : !buffer.longs.empty() ? decode(buffer.longs[index])
                                       : EmptyCell;
    }

    void ReadScans()
    {
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        const TimeValue start = TimeOf(m_clock, m_connection.first);
        const double interval = m_target.Settings().interval.seconds;
        const int perRead = SamplesPerRead(cells.size());
        std::vector<YDataBuffer> buffers(cells.size());
        for (int sample = 0; sample < m_samples.sampleCount; ++sample) {
            for (int cell = 0; cell < std::ssize(cells); ++cell) {
                if (sample % perRead == 0)
                    ReadSeries(cell, sample, std::min(perRead, m_samples.sampleCount - sample), buffers[cell]);
                cells[cell] = Decode(cell, buffers[cell], sample % perRead);
            }
            if (!m_target.AddScan(start + sample * interval, sample + 1))
                return;
        }
    }

    /// Every group has the same number of places, any of which may be empty.
    void ReadGroups()
    {
        UseNormalGroupWidth(m_target);
        std::int32_t count = 0;
        std::int32_t places = 0;
        if (ENTRY_OF(m_library, DllFX1KGetGroupNumInfo)(m_file.Handle(), &count, &places) != 0)
            return;
        const auto getMember = ENTRY_OF(m_library, DllFX1KGetGroupChInfo);
        const auto addGroup = [&](const RecorderFileGroup& group, int index) {
            std::vector<int> members;
            for (int place = 0; group.isShown && place < PlausibleCount(places); ++place) {
                if (int channel = -1;
                    getMember(m_file.Handle(), index, place, &channel) == 0 && m_target.HasChannel(channel))
                    members.push_back(channel);
            }
            if (!members.empty())
                m_target.AddGroup(TextOf(group.name), members);
        };
        ForEachItem(ENTRY_OF(m_library, DllFX1KGetGroupInfo), m_file.Handle(), PlausibleCount(count), addGroup);
    }

    const ImportJob& m_job;
    const AdvancedFile m_file;
    const FileLibrary& m_library;
    const RecorderFileConnection m_connection;
    const RecorderFileCommon m_common;
    const RecorderFileSamples m_samples;
    const RecorderClock m_clock;
    RecorderProject m_target;
    std::vector<bool> m_isExponent; ///< by the recorder's channel
};

} // namespace

ImportResult ImportFX1000File(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportFX1000File"}, source, target, options},
                       [](const ImportJob& job) { return Fx1000Import(job).Run(); });
}
