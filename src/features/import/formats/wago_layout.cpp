#include "features/import/formats/wago_layout.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "engine/project/import/imported_project.h"
#include "features/import/shared/import_job.h"
#include "features/import/shared/source_file.h"

namespace {

constexpr QByteArrayView BinaryMark = "W\x02";
constexpr int SerialNumberSize = 12, UnusedAfterSerialNumber = 6;
constexpr int BitsPerByte = 8;

// Versions in tenths.
constexpr int FirstWithSecondPowerGroup = 17;
constexpr int FirstWithAlarmsAndUnits = 20; ///< From here on the second power group is ordered by phase, too.
constexpr int FirstImpossibleVersion = 1000;

constexpr int PhasesPerModule = 3;
constexpr int DefaultDecimals = 2;
constexpr double CounterHigh = 70000, SwitchHigh = 2;

struct PowerQuantity {
    const char* name;
    const char* unit;
    float minSpan;
};
using PowerGroup = std::array<PowerQuantity, 4>;
constexpr PowerGroup FirstPowerGroup{{{"U%d", "V", 20}, {"I%d", "A", 5}, {"P%d", "W", 100}, {"E%d", "kWh", 0}}};
constexpr PowerGroup SecondPowerGroup{{{"RP%d", "VAR", 0}, {"AP%d", "VA", 0}, {"F%d", "Hz", 5}, {"CP%d", "", 0.2f}}};

constexpr std::array TemperatureModules{450, 451, 458, 460, 461, 463, 464, 469, 498};
constexpr std::array CurrentModules{452, 453, 454, 455, 465, 466, 471, 472, 474, 480, 482, 492};

/// The upper bits of a unit's id.
enum class UnitList {
    Analog = 0,
    SecondPower = 0x2000,
    FirstPower = 0x4000,
    AlarmBits = 0x6000,
    Digital = 0x8000,
    Counters = 0xC000,
};

struct WAGOUnitInfo {
    UnitList list;
    int key;
    QString text;
};

WAGOUnitInfo ReadUnit(ByteReader& bytes)
{
    using enum UnitList;
    constexpr int KeyBits = 0x1FFF;
    constexpr std::array Lists{SecondPower, FirstPower, AlarmBits, Digital, Counters};
    const int id = bytes.Get<std::uint16_t>();
    const auto list = static_cast<UnitList>(id & ~KeyBits);
    return {std::ranges::count(Lists, list) ? list : Analog, id & KeyBits,
            DecodeDeviceText(bytes.GetBytes(bytes.Get<std::uint8_t>()))};
}

/// The range is a start, which the values may widen.
ImportChannelInfo DescribeModule(int module)
{
    if (std::ranges::count(TemperatureModules, module))
        return {.unit = "°C", .decimals = 1};
    if (std::ranges::count(CurrentModules, module))
        return {.unit = "mA", .decimals = 3, .minValue = 0, .maxValue = 20};
    return {.unit = "V", .decimals = 3, .minValue = -10, .maxValue = 10};
}

class BinaryHeader {
public:
    explicit BinaryHeader(QByteArrayView header)
    {
        ByteReader bytes(header.sliced(BinaryMark.size()));
        m_layout.serialNumber = DecodeDeviceText(bytes.GetBytes(SerialNumberSize));
        bytes.Skip(UnusedAfterSerialNumber);
        int analogCount = 0;
        for (int* const field :
             {&analogCount, &m_layout.digitalCount, &m_markerCount, &m_powerModules, &m_layout.scanLength})
            *field = bytes.Get<std::uint16_t>();
        m_modules.resize(analogCount);
        std::ranges::generate(m_modules, [&] { return bytes.Get<std::uint16_t>(); });
        ExpectInFile(bytes.IsOk(), "the header is cut short");
        // The oldest headers end here.
        m_counterCount = bytes.Get<std::uint16_t>();
        m_version = bytes.Get<std::uint16_t>();
        if (m_version >= FirstWithAlarmsAndUnits && m_version < FirstImpossibleVersion)
            ReadAlarmsAndUnits(bytes);
    }

    WagoLayout Describe()
    {
        using enum UnitList;
        for (int number = 1; const int module : m_modules) {
            Add(DescribeModule(module), Format("AI%d", number), Analog, number);
            ++number;
        }
        AddPowerGroup(FirstPowerGroup, FirstPower, true);
        if (m_version >= FirstWithSecondPowerGroup)
            AddPowerGroup(SecondPowerGroup, SecondPower, m_version >= FirstWithAlarmsAndUnits);
        for (int number = 1; number <= m_markerCount; ++number)
            Add({.decimals = DefaultDecimals}, Format("M%d", number));
        for (int number = 1; number <= m_counterCount; ++number)
            Add({.exactRange = true, .maxValue = CounterHigh}, Format("CI%d", number), Counters, number);
        m_layout.numericCount = static_cast<int>(m_layout.channels.size());
        for (int number = 1; number <= m_layout.digitalCount; ++number)
            Add({.hasRange = true, .exactRange = true, .maxValue = SwitchHigh}, Format("DI%d", number), Digital,
                number);
        for (const int number : m_alarmNumbers) {
            Add({.decimals = DefaultDecimals, .exactRange = true, .maxValue = SwitchHigh}, Format("A%03d", number),
                AlarmBits, number);
        }
        const std::size_t needed = WagoFirstValueOffset +
                                   (m_layout.numericCount + m_alarmNumbers.size()) * sizeof(float) +
                                   (m_layout.digitalCount + BitsPerByte - 1) / BitsPerByte;
        ExpectInFile(std::cmp_less_equal(needed, m_layout.scanLength), "the channels do not fit a scan");
        return m_layout;
    }

private:
    void ReadAlarmsAndUnits(ByteReader& bytes)
    {
        const std::size_t alarmCount = bytes.Get<std::uint16_t>();
        const QByteArrayView mask = bytes.GetBytes(bytes.Get<std::uint16_t>());
        for (int bit = 0; bit < mask.size() * BitsPerByte && m_alarmNumbers.size() < alarmCount; ++bit) {
            if (mask[bit / BitsPerByte] >> bit % BitsPerByte & 1)
                m_alarmNumbers.push_back(bit + 1);
        }
        for (int left = bytes.Get<std::uint16_t>(); left > 0 && bytes.IsOk(); --left)
            m_units.push_back(ReadUnit(bytes));
        ExpectInFile(bytes.IsOk(), "the header is cut short");
    }

    void AddPowerGroup(const PowerGroup& group, UnitList list, bool byPhase)
    {
        const int phases = m_powerModules * PhasesPerModule;
        const int kinds = static_cast<int>(group.size());
        for (int index = 0; index < phases * kinds; ++index) {
            const PowerQuantity& quantity = group[byPhase ? index % kinds : index / phases];
            Add({.unit = quantity.unit, .decimals = DefaultDecimals, .minSpan = quantity.minSpan},
                Format(quantity.name, (byPhase ? index / kinds : index % phases) + 1), list, index + 1);
        }
    }

    void Add(ImportChannelInfo channel, const QString& name, std::optional<UnitList> list = {}, int key = 0)
    {
        ExpectInFile(m_layout.channels.size() < MaxImportChannels, "too many channels");
        channel.channelName = channel.tagName = name;
        const auto unit = std::ranges::find_if(
            m_units, [&](const WAGOUnitInfo& each) { return each.key == key && each.list == list; });
        if (unit != m_units.end())
            channel.unit = unit->text;
        m_layout.channels.push_back(std::move(channel));
    }

    WagoLayout m_layout;
    std::vector<int> m_modules;
    int m_markerCount = 0;
    int m_powerModules = 0;
    int m_counterCount = 0;
    int m_version = 0;
    std::vector<int> m_alarmNumbers;
    std::vector<WAGOUnitInfo> m_units;
};

/// The rest of the line behind so many semicolons after the key.
QString TextAfter(QByteArrayView header, QByteArrayView key, int semicolons)
{
    qsizetype at = header.indexOf(key);
    for (; at >= 0 && semicolons > 0; --semicolons)
        at = header.indexOf(';', at + 1);
    ExpectInFile(at >= 0, "the header lacks a key");
    return DecodeDeviceText(header.sliced(at + 1));
}

WagoLayout ParseTextHeader(QByteArrayView header)
{
    constexpr int ColumnsBeforeValues = 3;
    WagoLayout layout{.serialNumber = TextAfter(header, "Serial:", 1)};
    const int count = LeadingInt(TextAfter(header, "Channels:", 1));
    const QStringList units = TextAfter(header, "Units:", ColumnsBeforeValues).split(u';');
    ExpectInFile(count >= 0 && count <= units.size(), "the header lacks units");
    for (const QString& unit : units.first(count)) {
        ImportChannelInfo& channel = layout.channels.emplace_back();
        if (unit == "BOOL") {
            channel.channelName = Format("DI%d", ++layout.digitalCount);
        } else {
            channel.channelName = Format("AI%d", ++layout.numericCount);
            channel.unit = unit;
            channel.decimals = unit.startsWith(u'°') ? 1 : DefaultDecimals;
        }
        channel.tagName = channel.channelName;
    }
    return layout;
}

} // namespace

WagoLayout ParseWagoHeader(QByteArrayView header)
{
    return header.startsWith(BinaryMark) ? BinaryHeader(header).Describe() : ParseTextHeader(header);
}
