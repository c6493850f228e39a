// The files of the DX and the CX recorders, which differ in a few header fields.

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/texts.h"
#include "common/time/time_zone.h"
#include "drivers/dx/dx_settings.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/texts.h"
#include "engine/settings/program/settings.h"
#include "features/import/formats/device_formats.h"
#include "features/import/shared/batch_notes.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"
#include "features/import/texts.h"

namespace {

using Byte = std::uint8_t;

/// Year in two digits, month, day, hour, minute, second and eighths.
struct StampAt {
    static constexpr int Size = 7;
    int offset;
};

namespace header {
constexpr int Size = 320;
constexpr NumberAt<Byte> BigEndian{4}, Model{5}, MinMax{6};
constexpr TextAt SerialNumber{12, 16}, Text{28, 32};
constexpr NumberAt<std::uint16_t> TableOffset{76}, TableSize{78};
constexpr NumberAt<std::uint32_t> ScanCount{92}, TimedScan{100};
constexpr NumberAt<Byte> IntervalExponent{105};
constexpr NumberAt<std::int16_t> IntervalMantissa{106};
constexpr StampAt Time{108};
constexpr int FirstYearOfOldCentury = 80;
} // namespace header

namespace dx {
constexpr NumberAt<std::uint16_t> EventOffset{80}, DataOffset{82};
constexpr NumberAt<std::int16_t> ChannelCount{84};
constexpr NumberAt<Byte> InSummerTime{115};
constexpr int GroupCount = 4, GroupMembers = 182, GroupSize = 10, GroupNames = 222, GroupNameSize = 16;
constexpr NumberAt<std::uint16_t> AlarmCount{286}, MessageCount{288}, HasBatch{290};
} // namespace dx

namespace cx {
constexpr NumberAt<std::uint16_t> DataOffset{80};
constexpr NumberAt<std::int16_t> ChannelCount{82};
} // namespace cx

namespace entry {
constexpr int Size = 64;
constexpr NumberAt<std::int32_t> SpanLow{0}, SpanHigh{4};
constexpr NumberAt<std::int16_t> Number{12};
constexpr NumberAt<Byte> Kind{16}, Decimals{19}, Colour{42};
constexpr TextAt Unit{20, 6}, Tag{26, 16};
constexpr int KindBits = 0x7F, LongKind = 6;
} // namespace entry

namespace alarm_record {
constexpr int Size = 28;
constexpr NumberAt<Byte> Channel{0}, Levels{1}, Kind{2}, EndSecond{21};
constexpr StampAt Start{4}, End{16};
constexpr int NotEnded = 0xFF;
} // namespace alarm_record

namespace message {
constexpr int Size = 48;
constexpr TextAt Text{0, 16};
constexpr StampAt Time{16};
} // namespace message

namespace batch {
constexpr int Size = 256;
constexpr TextAt Application{36, 16}, Supervisor{52, 16}, Manager{68, 16}, Name{84, 16};
constexpr NumberAt<std::int16_t> LotNumber{100};
constexpr std::array Comments{TextAt{118, 32}, TextAt{150, 32}, TextAt{182, 32}};
} // namespace batch

constexpr std::array<Color, 16> Palette{0x0000FF, 0x008000, 0xC00000, 0x800080, 0x008080, 0x00C0FF, 0x00FFC0, 0xFF0000,
                                        0xFF00FF, 0x808080, 0x00FF00, 0x808000, 0x400000, 0x00FFFF, 0xC0C0C0, 0x400080};

enum class Family {
    Dx,
    Cx
};

struct ModelCode {
    int code;
    DeviceType type;
    bool alsoInCxFiles;
};

constexpr ModelCode Models[] = {{1, DeviceType::DX200, true},
                                {16, DeviceType::MV100, true},
                                {17, DeviceType::MV200, false},
                                {33, DeviceType::CX2000, true},
                                {64, DeviceType::FX100, false}};

TimeFields FieldsOf(const FileBlock& block, StampAt stamp)
{
    ByteReader bytes(block.View(stamp.offset, StampAt::Size));
    TimeFields at;
    for (int* const field : {&at.year, &at.month, &at.day, &at.hour, &at.minute, &at.second})
        *field = bytes.Get<Byte>();
    at.fraction = bytes.Get<Byte>() * EighthOfSecond;
    return at;
}

TimeValue EventTime(const FileBlock& block, StampAt stamp)
{
    TimeFields at = FieldsOf(block, stamp);
    at.year = ExpandTwoDigitYear(at.year);
    return MakeTimeValue(at);
}

ImportChannelInfo DescribeChannel(const FileBlock& block)
{
    ImportChannelInfo channel{.unit = WithDegreeSign(block[entry::Unit], u'^'),
                              .channelName = QString::number(block[entry::Number] + 1),
                              .tagName = block[entry::Tag],
                              .integerRange = true};
    if (channel.tagName.isEmpty())
        channel.tagName = channel.channelName;
    SetDecimals(channel, block[entry::Decimals]);
    channel.rawMin = TruncateToInt(static_cast<float>(block[entry::SpanLow]) / channel.divisor);
    channel.rawMax = TruncateToInt(static_cast<float>(block[entry::SpanHigh]) / channel.divisor);
    const bool isLong = (block[entry::Kind] & entry::KindBits) == entry::LongKind;
    channel.sampleType = isLong ? sizeof(std::int32_t) : sizeof(std::int16_t);
    channel.colour = Palette[block[entry::Colour] % Palette.size()];
    return channel;
}

/// While it is measured, such a recorder is on summer time also when it knows nothing of it.
bool IsClockSetByProgram(DeviceType type, const QString& serialNumber)
{
    const auto isSet = [&](const DeviceInterfaceData& device) {
        const auto* const settings = dynamic_cast<const DXSettingsInfo*>(device.driverSettings.get());
        return device.type == type && device.serial == serialNumber && settings && settings->administrator;
    };
    return Settings()->devices.autoSetTime && std::ranges::any_of(ConfiguredDevices(), isSet);
}

class DxImport {
public:
    DxImport(const ImportJob& job, Family family)
        : m_job(job), m_isDx(family == Family::Dx), m_file(job.source), m_header(ReadHeader()),
          m_target(job, DescribeRecorder()), m_clock(0, m_isDx)
    {
    }

    ImportResult Run()
    {
        BatchNotes(m_target.Project()).AddLine(text::FileHeaderLabel, m_header[header::Text]);
        m_interval = Interval();
        m_target.SetInterval(m_interval);
        m_firstTime = HeaderTime() - m_header[header::TimedScan] * m_interval;
        const std::int64_t scanCount = m_header[header::ScanCount];
        m_target.Begin(ReadChannels(), static_cast<double>(scanCount));
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes({TimeOfScan(0), TimeOfScan(scanCount - 1)});

        ReadScans(scanCount);
        // The header of a CX file counts its alarms, but does not say where they are.
        if (m_isDx) {
            ReadEventArea();
            ReadGroups();
        } else if (IsMinMax()) {
            NameCxMaximums();
        }
        return m_target.Finish();
    }

private:
    FileBlock ReadHeader()
    {
        FileBlock block = m_file.Block(0, header::Size);
        m_order = block[header::BigEndian] ? std::endian::big : std::endian::little;
        block.SetOrder(m_order);
        return block;
    }

    bool IsMinMax() const { return m_header[header::MinMax] == 1; }

    RecorderDescription DescribeRecorder() const
    {
        RecorderDescription recorder{DeviceType::DX100, m_header[header::SerialNumber]};
        recorder.hasColours = true;
        for (const ModelCode& model : Models) {
            if (model.code == m_header[header::Model] && (m_isDx || model.alsoInCxFiles))
                recorder.type = model.type;
        }
        if (IsMinMax())
            recorder.minMax = PairLabel::Tag;
        return recorder;
    }

    double Interval() const
    {
        constexpr std::array Prefixes{3, 6, 9, 12};
        const int exponent = m_header[header::IntervalExponent];
        return m_header[header::IntervalMantissa] / (std::ranges::count(Prefixes, exponent) ? PowerOfTen(exponent) : 1);
    }

    /// In standard time.
    TimeValue HeaderTime() const
    {
        TimeFields at = FieldsOf(m_header, header::Time);
        at.year += at.year < header::FirstYearOfOldCentury ? 2000 : 1900;
        const TimeValue time = RequireTime(at);
        if (m_isDx && m_header[dx::InSummerTime])
            return time - ComputeDaylightSavingPeriod(time).bias;
        const RecorderDescription recorder = DescribeRecorder();
        const bool isSet =
            m_isDx && m_job.options.Has(IMPORT_FOR_GAPS) && IsClockSetByProgram(recorder.type, recorder.serialNumber);
        return isSet ? ApplyDaylightSavingShift(time, -1) : time;
    }

    TimeValue TimeOfScan(std::int64_t scan) const
    {
        return m_clock.At(m_firstTime + static_cast<double>(scan) * m_interval);
    }

    ImportChannels ReadChannels() const
    {
        const FileBlock table = m_file.Block(m_header[header::TableOffset], m_header[header::TableSize], m_order);
        ImportChannels channels;
        for (int index = 0; index < m_header[m_isDx ? dx::ChannelCount : cx::ChannelCount]; ++index)
            channels.push_back(DescribeChannel(table.Entry(0, entry::Size, index)));
        return channels;
    }

    void NameCxMaximums()
    {
        const std::span<ImportChannelInfo> channels = m_target.Channels();
        for (std::size_t maximum = 1; maximum < channels.size(); maximum += 2)
            channels[maximum].tagName = Format("Max %s ", channels[maximum].channelName);
    }

    void ReadScans(std::int64_t count)
    {
        const std::span<const ImportChannelInfo> channels = m_target.Channels();
        int length = 0;
        for (const ImportChannelInfo& channel : channels)
            length += channel.sampleType;
        RecordStream records(m_file, m_header[m_isDx ? dx::DataOffset : cx::DataOffset], length, count);
        for (std::int64_t scan = 0; const char* sample = records.Next(); ++scan) {
            for (ScanChannelInfo* cell = m_target.Cells().data(); const ImportChannelInfo& channel : channels) {
                *cell++ = channel.sampleType == sizeof(std::int32_t)
                              ? DivideSample(LoadBe<std::int32_t>(sample), channel.divisor)
                              : DivideSample(LoadBe<std::int16_t>(sample), channel.divisor);
                sample += channel.sampleType;
            }
            if (!m_target.AddScan(TimeOfScan(scan), static_cast<double>(scan + 1)))
                return;
        }
    }

    /// Alarms, messages and the batch follow one another.
    void ReadEventArea()
    {
        std::int64_t offset = m_header[dx::EventOffset];
        const auto readAll = [&](int count, int size, void (DxImport::*add)(const FileBlock&)) {
            RecordStream records(m_file, offset, size, count);
            while (const char* const record = records.Next())
                (this->*add)(FileBlock(QByteArray(record, size), m_order));
            offset += count * size;
        };
        readAll(m_header[dx::AlarmCount], alarm_record::Size, &DxImport::AddAlarm);
        readAll(m_header[dx::MessageCount], message::Size, &DxImport::AddMessage);
        readAll(m_header[dx::HasBatch] != 0, batch::Size, &DxImport::AddBatch);
    }

    void AddAlarm(const FileBlock& record)
    {
        using namespace alarm_record;
        if (record[Kind] == 0)
            return;
        m_target.AddAlarm({record[alarm_record::Channel], record[Levels], record[Kind]}, EventTime(record, Start),
                          record[EndSecond] == NotEnded ? 0 : EventTime(record, End));
    }

    void AddMessage(const FileBlock& record)
    {
        m_target.AddEvent(record[message::Text], EventTime(record, message::Time));
    }

    void AddBatch(const FileBlock& block)
    {
        const BatchNotes notes(m_target.Project());
        for (const auto& [label, field] :
             {std::pair(text::ApplicationLabel, batch::Application),
              std::pair(text::SupervisorLabel, batch::Supervisor), std::pair(text::ManagerLabel, batch::Manager)}) {
            notes.AddLine(label, block[field]);
            if (!block[field].isEmpty())
                notes.AddValueInAnyLanguage(label, block[field]);
        }
        if (block[batch::Name].isEmpty())
            notes.AddBatchLines({}, block[batch::LotNumber]);
        notes.AddBatch(block[batch::Name], block[batch::LotNumber]);
        for (int index = 0; index < std::ssize(batch::Comments); ++index) {
            if (const QString comment = block[batch::Comments[index]]; !comment.isEmpty())
                notes.AddBoth(BatchNotes::Numbered(text::Comment, index), comment);
        }
    }

    /// Groups list channel numbers, not places in the table.
    void ReadGroups()
    {
        const std::span<const ImportChannelInfo> channels = m_target.Channels();
        for (int group = 0; group < dx::GroupCount; ++group) {
            std::vector<int> members;
            for (const char byte : m_header.View(dx::GroupMembers + group * dx::GroupSize, dx::GroupSize)) {
                const int number = static_cast<std::int8_t>(byte) + 1;
                if (number <= 0)
                    break;
                const auto found =
                    std::ranges::find(channels, QString::number(number), &ImportChannelInfo::channelName);
                members.push_back(static_cast<int>(found - channels.begin()) / m_target.ValuesPerChannel());
            }
            if (!members.empty())
                m_target.AddGroup(m_header[TextAt{dx::GroupNames + group * dx::GroupNameSize, dx::GroupNameSize}],
                                  members);
        }
    }

    const ImportJob& m_job;
    const bool m_isDx;
    const SourceFile m_file;
    std::endian m_order = std::endian::little; ///< of all but the samples, which are always big-endian
    const FileBlock m_header;
    RecorderProject m_target;
    const RecorderClock m_clock;
    double m_interval = 0;
    TimeValue m_firstTime = 0;
};

} // namespace

ImportResult ImportDX(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportDX", text::ImportError}, source, target, options},
                       [](const ImportJob& job) { return DxImport(job, Family::Dx).Run(); });
}

ImportResult ImportCX(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportCX", text::ImportError}, source, target, options},
                       [](const ImportJob& job) { return DxImport(job, Family::Cx).Run(); });
}
