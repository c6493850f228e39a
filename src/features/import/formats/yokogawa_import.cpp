// The files of the HR, LR, UR, DR, DC and OR recorders, which keep their scans as a ring.

#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/texts.h"
#include "features/import/formats/device_formats.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"
#include "features/import/texts.h"

#include <cmath>

namespace {

using Byte = std::uint8_t;

/// The header counts places and sizes in blocks.
constexpr int BlockSize = 64;

namespace header {
constexpr NumberAt<std::int16_t> ChannelCount{10}, ScanHeader{12}, Table{14}, EntrySize{16}, Extension{18}, Data{20};
}

namespace scan_header {
constexpr NumberAt<std::int32_t> ScanCount{4}, RingStart{8}, TriggerPosition{12}, Period{20};
constexpr NumberAt<std::int16_t> RecordLength{16}, Frequency{20};
constexpr NumberAt<std::int8_t> Exponent{19};
constexpr NumberAt<Byte> IntervalKind{18}, Second{25}, Minute{26}, Hour{27}, Day{28}, Month{29};
constexpr NumberAt<std::uint16_t> Year{30};
constexpr int GivesPeriod = 1, GivesFrequency = 2;
} // namespace scan_header

namespace entry {
constexpr NumberAt<std::int16_t> Position{0};
constexpr NumberAt<Byte> Type{2}, ScalingKind{7};
constexpr NumberAt<std::int8_t> Decimals{3};
constexpr int Constants = 8, ConstantsSize = 20;
constexpr TextAt Unit{28, 6}, Name{56, 8};
constexpr int TypeBits = 0x3F, BitType = 0, FirstLongType = 5, LastLongType = 7;
} // namespace entry

namespace or1400 {
constexpr int Start = 6, Size = 36;
constexpr NumberAt<Byte> InputKind{0}, RangeCode{1}, IsScaled{14};
constexpr NumberAt<std::int16_t> SpanHigh{6}, SpanLow{8};
constexpr NumberAt<float> Factor{16}, Offset{20};
constexpr TextAt Unit{24, 6};
constexpr int VoltageInput = 1, LogicInput = 4, LastInputKind = 7;
constexpr std::array<double, 20> Ranges{50,  100, 200, 500,  1,    2,     5,     10,    20,     50,
                                        100, 200, 500, 0.02, 0.01, 0.005, 0.002, 0.001, 0.0005, 0.0002};
} // namespace or1400

namespace or100 {
constexpr NumberAt<Byte> IsScaled{7};
constexpr NumberAt<float> Factor{8}, Offset{12};
constexpr TextAt Unit{16, 6};
} // namespace or100

constexpr int BitsPerByte = 8;

/// How a channel's value comes out of a scan record.
class ValueReader {
public:
    ValueReader(const FileBlock& block, int recordLength)
        : m_position(block[entry::Position]), m_kind(static_cast<Scaling>(block[entry::ScalingKind]))
    {
        const int type = block[entry::Type] & entry::TypeBits;
        m_width = type == entry::BitType                                        ? 0
                  : type >= entry::FirstLongType && type <= entry::LastLongType ? sizeof(std::int32_t)
                                                                                : sizeof(std::int16_t);
        const int end = m_width == 0 ? m_position / BitsPerByte + 1 : m_position + m_width;
        ExpectInFile(m_position >= 0 && end <= recordLength, "a value lies outside the scan record");

        ByteReader constants(block.View(entry::Constants, entry::ConstantsSize));
        const auto next = [&] {
            return m_kind == Scaling::Floats ? constants.Get<float>()
                                             : static_cast<float>(constants.Get<std::int32_t>());
        };
        m_numerator = next();
        m_denominator = next();
        m_added = next();
        if (m_kind == Scaling::TwoSteps)
            std::ranges::generate(m_points, [&] { return constants.Get<std::int16_t>(); });
        else
            m_shift = m_kind == Scaling::Floats ? double{constants.Get<float>()} : constants.Get<std::int32_t>();
    }

    void SetLinearScaling(float factor, float offset)
    {
        m_factor = factor;
        m_offset = offset;
    }

    float Linear(float value) const { return value * m_factor + m_offset; }

    ScanChannelInfo Read(const char* record, float divisor) const
    {
        const std::int32_t raw = m_width == 0 ? record[m_position / BitsPerByte] >> m_position % BitsPerByte & 1
                                 : m_width == sizeof(std::int16_t) ? LoadLe<std::int16_t>(record + m_position)
                                                                   : LoadLe<std::int32_t>(record + m_position);
        const bool isReserved = m_width == sizeof(std::int16_t) && IsReservedSample(static_cast<std::int16_t>(raw));
        return MakeCell(Linear(Scaled(raw) / divisor), isReserved);
    }

private:
    enum class Scaling {
        Integers = 1,
        OtherIntegers = 2,
        Floats = 3,
        TwoSteps = 4
    };

    /// The recorder computes in whole numbers.
    float Scaled(std::int32_t raw) const
    {
        if (m_kind < Scaling::Integers || m_kind > Scaling::TwoSteps)
            return static_cast<float>(raw);
        const float value = std::trunc(static_cast<float>(raw + m_shift) * m_numerator / m_denominator + m_added);
        if (m_kind != Scaling::TwoSteps)
            return value;
        const auto [fromLow, fromHigh, toLow, toHigh] = m_points;
        return std::trunc(toLow + (value - fromLow) * (toHigh - toLow) / (fromHigh - fromLow));
    }

    int m_position;
    int m_width = 0; ///< bytes; 0 for a bit, whose position counts bits
    Scaling m_kind;
    float m_numerator = 1;
    float m_denominator = 1;
    float m_added = 0;
    double m_shift = 0;
    std::array<float, 4> m_points = {};
    float m_factor = 1;
    float m_offset = 0;
};

bool IsLetterAndDigit(const QString& name, QLatin1String letters)
{
    return name.startsWith(letters) && name.size() > letters.size() && IsAsciiDigit(name[letters.size()].unicode());
}

void ExtendAsOr1400(const FileBlock& block, ImportChannelInfo& channel, ValueReader& reader)
{
    const int input = block[or1400::InputKind];
    channel.digital = channel.channelName.startsWith(u"CHA") ||
                      IsLetterAndDigit(channel.channelName, QLatin1String("CHB")) || input == or1400::LogicInput;
    if (input < or1400::VoltageInput || input > or1400::LastInputKind || input == or1400::LogicInput)
        return;
    if (block[or1400::IsScaled] == 1) {
        reader.SetLinearScaling(block[or1400::Factor], block[or1400::Offset]);
        SetExactRange(channel, reader.Linear(block[or1400::SpanLow] / channel.divisor),
                      reader.Linear(block[or1400::SpanHigh] / channel.divisor));
        channel.unit = block[or1400::Unit];
    } else if (const std::size_t code = block[or1400::RangeCode];
               input == or1400::VoltageInput && code < or1400::Ranges.size()) {
        SetExactRange(channel, -or1400::Ranges[code], or1400::Ranges[code]);
    }
    // Until the first valid value.
    channel.hasRange = false;
}

void ExtendAsOr100(const FileBlock& block, ImportChannelInfo& channel, ValueReader& reader)
{
    channel.digital = IsLetterAndDigit(channel.channelName, QLatin1String("A")) ||
                      IsLetterAndDigit(channel.channelName, QLatin1String("B"));
    if (!block[or100::IsScaled])
        return;
    reader.SetLinearScaling(block[or100::Factor], block[or100::Offset]);
    channel.unit = WithDegreeSign(block[or100::Unit], OldDegreeSign);
}

class RingImport {
public:
    RingImport(const ImportJob& job, DeviceType type)
        : m_job(job), m_type(type), m_file(job.source), m_header(m_file.Block(0, BlockSize)),
          m_scans(m_file.Block(OffsetOf(header::ScanHeader), BlockSize)),
          m_target(job, {.type = type, .display = ImportDisplayType::Waveform})
    {
    }

    ImportResult Run()
    {
        const std::int64_t count = m_scans[scan_header::ScanCount];
        if (count <= 0)
            throw ImportRefusal{text::NoImportData};
        ReadTimeBase();
        m_target.Begin(ReadChannels(), static_cast<double>(count));
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes({m_start, TimeOfScan(count - 1)});

        ReadRing(count);
        for (ImportChannelInfo& channel : m_target.Channels()) {
            if (channel.minValue == channel.maxValue)
                ++channel.maxValue;
        }
        return m_target.Finish();
    }

private:
    std::int64_t OffsetOf(NumberAt<std::int16_t> field) const { return m_header[field] * BlockSize; }
    TimeValue TimeOfScan(std::int64_t scan) const { return m_start + static_cast<double>(scan) * m_interval; }

    TimeValue TriggerTime() const
    {
        using namespace scan_header;
        constexpr int FirstYear = 1970, Century = 100;
        const int year = ExpandTwoDigitYear(m_scans[Year]);
        return RequireTime({m_scans[Day], m_scans[Month], year < FirstYear ? year + Century : year, m_scans[Hour],
                            m_scans[Minute], m_scans[Second]});
    }

    /// A recording that was clocked from outside does not know it.
    double Interval() const
    {
        using namespace scan_header;
        constexpr int LongestInput = 5;
        if (m_scans[IntervalKind] == GivesPeriod)
            return m_scans[Period] / PowerOfTen(m_scans[Exponent]);
        if (m_scans[IntervalKind] == GivesFrequency)
            return 1 / (PowerOfTen(m_scans[Exponent]) * m_scans[Frequency]);
        if (m_job.IsQuiet() || m_job.IsHeaderOnly())
            return 1;
        const InputPrompt prompt{.caption = text::EnterSampleRate, .maxLength = LongestInput, .preset = "1"};
        return LeadingDouble(ShowInputWindow(prompt).value_or(QString()).replace(u',', u'.'));
    }

    void ReadTimeBase()
    {
        const TimeValue trigger = TriggerTime();
        const double position = m_scans[scan_header::TriggerPosition];
        const double interval = Interval();
        m_interval = interval == 0 ? 1 : interval;
        const TimeValue first = trigger - position * m_interval;
        m_target.DescribeTrigger(trigger, std::abs(position), first);
        m_start = m_target.ChooseTimeBase(first, m_interval);
    }

    ImportChannels ReadChannels()
    {
        using enum DeviceType;
        ExpectInFile(m_header[header::EntrySize] > 0, "channel entries without a size");
        const std::int64_t extension = OffsetOf(header::Extension);
        ImportChannels channels;
        for (std::int64_t index = 0; index < m_header[header::ChannelCount]; ++index) {
            const FileBlock block =
                m_file.Block(OffsetOf(header::Table) + index * OffsetOf(header::EntrySize), BlockSize);
            ImportChannelInfo& channel = channels.emplace_back();
            channel.unit = WithDegreeSign(block[entry::Unit], OldDegreeSign);
            channel.channelName = channel.tagName = block[entry::Name];
            SetDecimals(channel, block[entry::Decimals]);
            ValueReader& reader = m_readers.emplace_back(block, m_scans[scan_header::RecordLength]);
            if (m_type == OR1400 || m_type == ORM || m_type == ORP)
                ExtendAsOr1400(m_file.Block(extension + or1400::Start + index * or1400::Size, or1400::Size), channel,
                               reader);
            else if (m_type == OR100 || m_type == OR300)
                ExtendAsOr100(m_file.Block(extension + (index + 1) * BlockSize, BlockSize), channel, reader);
        }
        return channels;
    }

    /// From the oldest scan to the end of the file, then from the start of the data. The scans that a cut file has lost
    /// leave a gap between the two.
    void ReadRing(std::int64_t count)
    {
        const std::int64_t data = OffsetOf(header::Data);
        const std::int64_t length = m_scans[scan_header::RecordLength];
        const std::int64_t oldest = m_scans[scan_header::RingStart];
        const std::int64_t ringSize = std::max(m_file.CountRecords(data, length), count);
        ExpectInFile(oldest >= 0 && oldest <= ringSize, "the ring starts outside the data");

        RecordStream older(m_file, data + oldest * length, length, count);
        const std::int64_t firstNewer = ringSize - oldest;
        RecordStream newer(m_file, data, length, std::min(oldest, count - firstNewer));
        if (ReadScans(older, 0))
            ReadScans(newer, firstNewer);
    }

    /// False when cancelled.
    bool ReadScans(RecordStream& records, std::int64_t first)
    {
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        const bool followsGap = first != m_target.ScanCount();
        for (std::int64_t scan = first; const char* const record = records.Next(); ++scan) {
            for (std::size_t index = 0; index < cells.size(); ++index) {
                ImportChannelInfo& channel = m_target.Channels()[index];
                cells[index] = m_readers[index].Read(record, channel.divisor);
                channel.hasRange |= channel.exactRange && cells[index].IsValid();
            }
            if (!m_target.AddScan(TimeOfScan(scan), static_cast<double>(scan + 1), followsGap && scan == first))
                return false;
        }
        return true;
    }

    const ImportJob& m_job;
    const DeviceType m_type;
    const SourceFile m_file;
    const FileBlock m_header;
    const FileBlock m_scans;
    RecorderProject m_target;
    std::vector<ValueReader> m_readers;
    double m_interval = 1;
    TimeValue m_start = 0;
};

} // namespace

ImportResult ImportYokogawaFile(DeviceType type, const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportYokogawaFile", text::ImportError}, source, target, options},
                       [type](const ImportJob& job) { return RingImport(job, type).Run(); });
}
