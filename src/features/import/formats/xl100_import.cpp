// The recordings of the XL100 logger: analog, pulse, logic and calculation channels.

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/texts.h"
#include "features/import/formats/device_formats.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"
#include "features/import/texts.h"

namespace {

using Int = std::int32_t;

namespace header {
constexpr int IdentificationSize = 48;
constexpr TextAt Version{32, 16};
constexpr double LastOldVersion = 1.025;
constexpr NumberAt<Int> IntervalCode{5588}, AnalogCount{11124};
constexpr NumberAt<std::uint16_t> RecordLength{11128};
/// Ends with the start time, in both layouts.
constexpr int OldSize = 11147, NewSize = 11700, TimeSize = 16;
constexpr NumberAt<std::uint8_t> OldHasTrailer{11082};
constexpr int OldSizeWithoutRecords = 12947, OldTrailerSize = 1962;
constexpr NumberAt<std::uint32_t> NewRecordCount{11136};
} // namespace header

constexpr TextAt Tag{0, 9}, CustomUnit{80, 7};

namespace input {
constexpr int AnalogStart = 48, PulseStart = 2352, Size = 96;
constexpr NumberAt<Int> Type{12}, Range{16}, IsScaled{48}, UnitGroup{72}, UnitIndex{76};
constexpr NumberAt<double> Low{24}, High{32}, ScaledLow{56}, ScaledHigh{64};
constexpr NumberAt<std::int16_t> Colour{40}, DecimalsCode{52};
constexpr int Off = 0, Voltage = 1, Thermocouple = 2, Resistance = 3;
constexpr int MillivoltRanges = 2;
} // namespace input

namespace logic {
constexpr int Start = 2440, Size = 24, Count = 2;
constexpr NumberAt<Int> IsOff{12};
constexpr NumberAt<std::int16_t> Colour{16};
constexpr double ShownHigh = 5;
} // namespace logic

namespace calculation {
constexpr int Start = 5728, Size = 88, Count = 32;
constexpr NumberAt<Int> Formula{12}, UnitGroup{68}, UnitIndex{72};
constexpr NumberAt<double> Low{40}, High{48};
constexpr NumberAt<std::int16_t> DecimalsCode{56}, Colour{60};
constexpr double FirstErrorValue = 9e37;
} // namespace calculation

/// Their values take room in a record, and are not imported.
namespace further {
constexpr int Start = 8564, Size = 80, Count = 32, ValueSize = 4;
}

/// A decimals code counts down from here.
constexpr int MostDecimals = 4;

constexpr std::array<double, 15> Intervals{0.1, 0.2, 0.5, 1, 2, 5, 10, 20, 30, 60, 300, 600, 1200, 1800, 3600};
constexpr std::array<Color, 16> Palette{0x000080, 0x008000, 0x800000, 0xFF0000, 0x008080, 0x4080FF, 0x05E1C8, 0x808000,
                                        0x800080, 0xC0C0C0, 0x00FF00, 0xFCD10A, 0xEE1737, 0x00FFFF, 0x58AD8F, 0xD500D5};

// By input type and range.
const QList<QList<int>> AnalogDecimals{{}, {2, 1, 4, 3, 3, 2, 3}, {0, 0, 0, 1, 1, 1, 1, 1, 0, 1, 1}, {1, 1}};
const QList<QList<int>> PulseDecimals{{}, {}, {3, 2, 4, 3, 2}, {0, 2, 2, 2}};
const QList<QStringList> PulseUnits{{}, {}, {"kc", "kc", "Mc", "Mc", "Mc"}, {"rpm", "Krpm", "Krpm", "Krpm"}};

constexpr int PressureGroup = 8; ///< Its units count from 1.
constexpr std::array UnitGroups{
    "mm cm m Km",
    "mm2 cm2 m2 Km2",
    "mm3 cm3 m3 ml l Kl",
    "mm/s mm/min mm/h cm/s cm/min cm/h m/s m/min m/h Km/s Km/min Km/h",
    "m/s2",
    "mHz Hz KHz rpm rph",
    "mg g Kg t N",
    "mW W KW J Wh Ws",
    "Pa KPa MPa N/m2 bar",
    "m3/s m3/min m3/h t/min t/h l/s l/min l/h kg/s kg/min kg/h kl/s kl/min kl/h ml/s ml/min ml/h g/s g/min g/h",
    "°C K",
    "mV V KV MV mA A KA KA",
    "mW W KW MW mvar var Kvar Mvar mVA VA KVA MVA",
    "Wh KWh MWh varh Kvarh Mvarh",
};

QString ChosenUnit(const FileBlock& block, int group, qsizetype index)
{
    if (group < 0 || group >= std::ssize(UnitGroups))
        return block[CustomUnit];
    return QString::fromUtf8(UnitGroups[group]).split(u' ').value(group == PressureGroup ? index - 1 : index);
}

QString AnalogUnit(int type, int range)
{
    if (type == input::Voltage)
        return range < input::MillivoltRanges ? "mV" : "V";
    return type == input::Thermocouple || type == input::Resistance ? "°C" : "";
}

Color ColourOf(std::int16_t index)
{
    return Palette[static_cast<std::uint16_t>(index) % Palette.size()];
}

/// Where and how a record holds a channel's value.
struct ValueSource {
    enum class Kind {
        Analog,
        Pulse,
        Logic,
        Calculation
    };

    Kind kind;
    int position;
    int bit = 0;
    float slope = 1;
    float offset = 0;

    ScanChannelInfo Read(const char* record, float divisor) const
    {
        if (kind == Kind::Logic)
            return MakeCell(static_cast<float>(record[position] >> bit & 1));
        if (kind == Kind::Calculation) {
            const auto value = LoadLe<float>(record + position);
            return MakeCell(value, value > calculation::FirstErrorValue);
        }
        const auto raw = LoadLe<std::int16_t>(record + position);
        const bool isError = kind == Kind::Pulse ? raw == -1 : raw == INT16_MAX || raw == INT16_MIN;
        return MakeCell(raw / divisor * slope + offset, isError);
    }
};

class Xl100Import {
public:
    explicit Xl100Import(const ImportJob& job)
        : m_job(job), m_file(job.source), m_isNew(HasNewLayout()), m_header(m_file.Block(0, HeaderSize())),
          m_target(job, {.type = DeviceType::XL100, .display = ImportDisplayType::Waveform, .hasColours = true})
    {
    }

    ImportResult Run()
    {
        const std::int64_t count = RecordCount();
        if (count <= 0)
            throw ImportRefusal{text::NoImportData};
        const std::size_t code = static_cast<std::uint32_t>(m_header[header::IntervalCode]);
        ExpectInFile(code < Intervals.size(), "unknown interval");
        const TimeValue start = StartTime();
        const auto timeOf = [&](std::int64_t scan) { return start + static_cast<double>(scan) * Intervals[code]; };
        m_target.DescribeTrigger(start, 0, start);
        m_target.SetInterval(Intervals[code]);

        DescribeChannels();
        m_target.Begin(m_channels, static_cast<double>(count));
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes({start, timeOf(count - 1)});

        RecordStream records(m_file, HeaderSize(), m_header[header::RecordLength], count);
        for (std::int64_t scan = 0; const char* const record = records.Next(); ++scan) {
            for (std::size_t index = 0; index < m_sources.size(); ++index)
                m_target.Cells()[index] = m_sources[index].Read(record, m_channels[index].divisor);
            if (!m_target.AddScan(timeOf(scan), static_cast<double>(scan + 1)))
                break;
        }
        return m_target.Finish();
    }

private:
    using Kind = ValueSource::Kind;

    bool HasNewLayout() const
    {
        const QString version = m_file.Block(0, header::IdentificationSize)[header::Version];
        return static_cast<float>(LeadingDouble(version)) > header::LastOldVersion;
    }

    int HeaderSize() const { return m_isNew ? header::NewSize : header::OldSize; }

    std::int64_t RecordCount() const
    {
        if (m_isNew)
            return m_header[header::NewRecordCount];
        const int trailer = m_header[header::OldHasTrailer] ? header::OldTrailerSize : 0;
        return m_file.CountRecords(header::OldSizeWithoutRecords + trailer, m_header[header::RecordLength]);
    }

    TimeValue StartTime() const
    {
        ByteReader words(m_header.View(HeaderSize() - header::TimeSize, header::TimeSize));
        TimeFields at;
        for (int weekday = 0;
             int* const field : {&at.year, &at.month, &weekday, &at.day, &at.hour, &at.minute, &at.second})
            *field = words.Get<std::uint16_t>();
        at.fraction = words.Get<std::uint16_t>() / MillisecondsInSecond;
        return RequireTime(at);
    }

    /// In the order of their values in a record.
    void DescribeChannels()
    {
        const int analogCount = m_header[header::AnalogCount];
        ExpectInFile(analogCount <= (input::PulseStart - input::AnalogStart) / input::Size, "too many analog inputs");
        for (int index = 0; index < analogCount; ++index)
            AddInput(m_header.Entry(input::AnalogStart, input::Size, index), Kind::Analog, Format("CH%02d", index + 1));
        AddInput(m_header.Entry(input::PulseStart, input::Size), Kind::Pulse, "Pulse");
        AddLogicChannels();
        for (int index = 0; index < further::Count; ++index) {
            if (m_header[NumberAt<Int>{further::Start + index * further::Size}] > 0)
                m_used += further::ValueSize;
        }
        for (int index = 0; index < calculation::Count; ++index)
            AddCalculation(m_header.Entry(calculation::Start, calculation::Size, index), Format("CA%02d", index + 1));
        ExpectInFile(m_used <= m_header[header::RecordLength], "the channels do not fit a record");
    }

    ImportChannelInfo& AddChannel(const FileBlock& block, const QString& name, ValueSource source, std::int16_t colour)
    {
        m_sources.push_back(source);
        m_channels.push_back({.channelName = name, .tagName = block[Tag], .colour = ColourOf(colour)});
        return m_channels.back();
    }

    void AddInput(const FileBlock& block, Kind kind, const QString& name)
    {
        const int type = block[input::Type];
        const int range = block[input::Range];
        if (type == input::Off)
            return;
        ImportChannelInfo& channel = AddChannel(block, name, {kind, m_used}, block[input::Colour]);
        m_used += sizeof(std::int16_t);
        SetDecimals(channel, (kind == Kind::Pulse ? PulseDecimals : AnalogDecimals).value(type).value(range));
        const double low = block[input::Low];
        const double high = block[input::High];
        if (!block[input::IsScaled]) {
            channel.unit = kind == Kind::Pulse ? PulseUnits.value(type).value(range) : AnalogUnit(type, range);
            SetExactRange(channel, low, high);
            return;
        }
        channel.decimals = MostDecimals - block[input::DecimalsCode];
        channel.unit = ChosenUnit(block, block[input::UnitGroup], block[input::UnitIndex]);
        SetExactRange(channel, block[input::ScaledLow], block[input::ScaledHigh]);
        ValueSource& source = m_sources.back();
        source.slope = static_cast<float>((block[input::ScaledHigh] - block[input::ScaledLow]) / (high - low));
        source.offset = static_cast<float>(block[input::ScaledLow] - low * source.slope);
    }

    /// Both or none; they share a byte.
    void AddLogicChannels()
    {
        if (m_header.Entry(logic::Start, logic::Size)[logic::IsOff])
            return;
        for (int bit = 0; bit < logic::Count; ++bit) {
            const FileBlock block = m_header.Entry(logic::Start, logic::Size, bit);
            SetExactRange(AddChannel(block, Format("L%d", bit + 1), {Kind::Logic, m_used, bit}, block[logic::Colour]),
                          0, logic::ShownHigh);
        }
        ++m_used;
    }

    void AddCalculation(const FileBlock& block, const QString& name)
    {
        if (block[calculation::Formula] < 0)
            return;
        ImportChannelInfo& channel = AddChannel(block, name, {Kind::Calculation, m_used}, block[calculation::Colour]);
        m_used += sizeof(float);
        channel.decimals = MostDecimals - block[calculation::DecimalsCode];
        channel.unit = ChosenUnit(block, block[calculation::UnitGroup], block[calculation::UnitIndex]);
        SetExactRange(channel, block[calculation::Low], block[calculation::High]);
    }

    const ImportJob& m_job;
    const SourceFile m_file;
    const bool m_isNew;
    const FileBlock m_header;
    RecorderProject m_target;
    ImportChannels m_channels;
    std::vector<ValueSource> m_sources;
    int m_used = 0; ///< bytes of a record
};

} // namespace

ImportResult ImportXL100File(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportXL100File", text::ImportError}, source, target, options},
                       [](const ImportJob& job) { return Xl100Import(job).Run(); });
}
