// Files before version 5.9 keep their channels as binary records. They are only ever read.

#include "engine/project/file/sections/sections.h"

#include "common/numbers/number_text.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/sections/stored_decimals.h"
#include "platform/code_page.h"

#include <cmath>
#include <span>

namespace {

/// Where the fields lie in a channel record, and the room of its texts.
struct ChannelRecord {
    static constexpr int Size = 151;
    static constexpr int ColorIndex = 0;
    static constexpr int DeviceType = 1;
    static constexpr int InputNumber = 2;
    static constexpr int DisplayLow = 4;
    static constexpr int DisplayHigh = 12;
    static constexpr int LowerLimit = 20;
    static constexpr int UpperColorIndex = 24;
    static constexpr int UpperLimit = 25;
    static constexpr int LowerColorIndex = 29;
    static constexpr int Unit = 30;
    static constexpr int Divisor = 48;
    static constexpr int Decimals = 56;
    static constexpr int Options = 57;
    static constexpr int Comment = 71;
    static constexpr int CommentRoom = 30;
    static constexpr int Tag = 101;
    static constexpr int TagRoom = 20;
    static constexpr int Specifier = 131;
    static constexpr int Marker = 132;
    static constexpr int Display = 133;
    static constexpr int InputName = 137;
};

struct FormulaRecord {
    static constexpr int Size = 80;
    static constexpr int ChannelColor = 51;
    static constexpr int LowerColor = 55;
    static constexpr int UpperColor = 59;
};

constexpr int AlarmRecordSize = 245;
// An alarm record holds two runs of levels.
constexpr int FirstLevelRun = 5;
constexpr int SecondLevelRun = 2;

constexpr int LowerLevel = 0;
constexpr int UpperLevel = 1;
constexpr float NoLimit = 1e30f;
constexpr std::uint32_t OldestChannelOptions = 10;
constexpr int LastEventSymbol = 9;

Color ColorOfIndex(std::uint32_t index)
{
    constexpr std::array<Color, 16> Colors = {0x000000, 0x800000, 0x008000, 0x808000, 0x000080, 0x800080,
                                              0x008080, 0xC0C0C0, 0x808080, 0xFF0000, 0x00FF00, 0xFFFF00,
                                              0x0000FF, 0xFF00FF, 0x00FFFF, 0xFFFFFF};
    return Colors[index % Colors.size()];
}

template <class T = std::uint8_t>
T FieldAt(QByteArrayView record, int offset)
{
    return LoadLe<T>(record.data() + offset);
}

QString TextAt(QByteArrayView record, int offset, int room)
{
    return ByteReader(record.sliced(offset)).GetText(room);
}

void ConvertLimit(Channel& channel, int level, AlarmType type, float limit)
{
    if (!(std::abs(limit) < NoLimit))
        return;
    channel.settings.levels[level].enabled = true;
    channel.settings.levels[level].type = type;
    channel.settings.levels[level].valueText = FloatToString(limit);
}

/// The oldest files chose between text, graphic and both.
Flags<DisplayFlag> ConvertDisplayChoice(int choice)
{
    constexpr int TextOnly = 1;
    constexpr int GraphicOnly = 2;
    constexpr int Everywhere = 7;
    const bool both = choice == 0 || choice == Everywhere;
    Flags<DisplayFlag> display{DisplayFlag::Standard, DisplayFlag::Export};
    display.Assign(DisplayFlag::Text, both || choice == TextOnly);
    display.Assign(DisplayFlag::Graphic, both || choice == GraphicOnly);
    return display;
}

void ConvertChannelRecord(QByteArrayView record, Channel& channel, double fileVersion)
{
    using At = ChannelRecord;
    ChannelSettings& settings = channel.settings;
    settings.deviceType = static_cast<DeviceType>(FieldAt(record, At::DeviceType));
    settings.specifier = FieldAt(record, At::Specifier);
    settings.displayLow = FieldAt<double>(record, At::DisplayLow);
    settings.displayHigh = FieldAt<double>(record, At::DisplayHigh);
    if (const auto divisor = FieldAt<double>(record, At::Divisor); divisor != 0)
        settings.divisor = divisor;
    SetStoredDecimals(settings, FieldAt(record, At::Decimals));
    settings.options = Flags<ChannelOption>::FromRaw(
        fileVersion < FileVersion::FirstWithChannelOptions ? OldestChannelOptions : FieldAt(record, At::Options));
    settings.marker = FieldAt(record, At::Marker);
    settings.display = Flags<DisplayFlag>::FromRaw(FieldAt(record, At::Display));
    settings.unit = TextAt(record, At::Unit, MaxUnitLength);
    settings.comment = TextAt(record, At::Comment, At::CommentRoom);
    settings.tag = TextAt(record, At::Tag, At::TagRoom);
    settings.inputName = fileVersion < FileVersion::FirstWithInputNames
                             ? QString::number(FieldAt<std::uint16_t>(record, At::InputNumber))
                             : TextAt(record, At::InputName, MaxInputNameLength);

    if (fileVersion < FileVersion::AlarmRecords) {
        ConvertLimit(channel, LowerLevel, ALARM_TYPE_L, FieldAt<float>(record, At::LowerLimit));
        ConvertLimit(channel, UpperLevel, ALARM_TYPE_H, FieldAt<float>(record, At::UpperLimit));
    }
    if (fileVersion < FileVersion::FirstWithTrueColors) {
        settings.color = ColorOfIndex(FieldAt(record, At::ColorIndex));
        settings.levels[LowerLevel].colour = ColorOfIndex(FieldAt(record, At::LowerColorIndex));
        settings.levels[UpperLevel].colour = ColorOfIndex(FieldAt(record, At::UpperColorIndex));
        settings.display = ConvertDisplayChoice(FieldAt(record, At::Display));
    }
}

void ConvertFormulaRecord(QByteArrayView record, Channel& channel, double fileVersion)
{
    using At = FormulaRecord;
    const bool hasColors = fileVersion >= FileVersion::FirstWithTrueColors;
    ChannelSettings& settings = channel.settings;
    settings.formula = TextAt(record, 0, hasColors ? At::ChannelColor : At::Size);
    if (!hasColors)
        return;
    settings.color = FieldAt<Color>(record, At::ChannelColor);
    settings.levels[LowerLevel].colour = FieldAt<Color>(record, At::LowerColor);
    settings.levels[UpperLevel].colour = FieldAt<Color>(record, At::UpperColor);
}

/// Each field is stored for all levels of the run before the next field begins.
void ConvertLevelRun(ByteReader& reader, std::span<AlarmLevelSettings> levels)
{
    for (AlarmLevelSettings& level : levels)
        level.enabled = reader.Get<std::uint8_t>() != 0;
    for (AlarmLevelSettings& level : levels)
        level.type = static_cast<AlarmType>(reader.Get<std::uint8_t>());
    for (AlarmLevelSettings& level : levels)
        level.valueText = FloatToString(reader.Get<float>());
    for (AlarmLevelSettings& level : levels)
        level.colour = reader.Get<Color>();
    for (AlarmLevelSettings& level : levels)
        level.flags.Store(Flags<AlarmLevelFlag>::FromRaw(reader.Get<std::uint8_t>()));
    for (AlarmLevelSettings& level : levels) {
        for (int& action : level.actions)
            action = reader.Get<std::uint16_t>();
    }
    for (AlarmLevelSettings& level : levels)
        level.hysteresis = reader.Get<float>();
    for (AlarmLevelSettings& level : levels)
        level.delayText = QString::number(reader.Get<std::int32_t>());
}

void ConvertAlarmRecord(QByteArrayView record, Channel& channel, double)
{
    ByteReader reader(record);
    const std::span levels(channel.settings.levels);
    ConvertLevelRun(reader, levels.first(FirstLevelRun));
    ConvertLevelRun(reader, levels.subspan(FirstLevelRun, SecondLevelRun));
}

/// The channels for which the file has no whole record keep their defaults.
void ConvertRecords(QByteArrayView& bytes, CProject& project, int size,
                    void (*convert)(QByteArrayView, Channel&, double))
{
    for (Channel& channel : project.channels) {
        if (bytes.size() < size) {
            bytes = {};
            return;
        }
        convert(bytes.first(size), channel, project.settings.fileVersion);
        bytes = bytes.sliced(size);
    }
}

/// Two short lines stand before the formula records and before the alarm records.
void SkipHeading(QByteArrayView& bytes)
{
    constexpr qsizetype LongestLine = 13;
    for (int line = 0; line < 2; ++line) {
        const QByteArrayView room = bytes.first(std::min(bytes.size(), LongestLine));
        const qsizetype end = room.indexOf('\n');
        bytes = bytes.sliced(end < 0 ? room.size() : end + 1);
    }
}

void ReadOldEvent(QByteArrayView line, CProject& project)
{
    const bool hasColorIndex = project.settings.fileVersion < FileVersion::FirstWithTrueColors;
    NumberScanner scanner(line);
    int number = 0;
    ChannelEventInfo event;
    if (scanner.ReadList(',', number, event.time) != 2 || !scanner.Skip(','))
        return;
    Channel* channel = project.channels.Find(number);
    if (!channel)
        return;

    QByteArrayView text = scanner.Rest();
    if (const qsizetype end = text.indexOf(hasColorIndex ? ',' : TextEndMark); end >= 0) {
        NumberScanner numbers(text.sliced(end + 1));
        numbers.Skip(',');
        if (numbers.ReadList(',', event.symbol, event.color) == 2 && hasColorIndex)
            event.color = ColorOfIndex(event.color);
        text.truncate(end);
    }
    event.text = FromCodePage(text);
    if (event.symbol < 0 || event.symbol > LastEventSymbol)
        event.symbol = 0;
    AddChannelEvent(*channel, event);
}

} // namespace

QByteArrayView ReadOldChannelRecords(QByteArrayView bytes, CProject& project)
{
    ConvertRecords(bytes, project, ChannelRecord::Size, ConvertChannelRecord);
    if (project.settings.fileVersion > FileVersion::LastWithoutFormulas) {
        SkipHeading(bytes);
        ConvertRecords(bytes, project, FormulaRecord::Size, ConvertFormulaRecord);
    }
    if (project.settings.fileVersion > FileVersion::AlarmRecords) {
        SkipHeading(bytes);
        ConvertRecords(bytes, project, AlarmRecordSize, ConvertAlarmRecord);
    }
    return bytes;
}

void ReadOldChannelEvents(const SectionReader& rest, CProject& project)
{
    auto in = rest.Find(ProjectKey::OldTags);
    if (!in)
        in = rest.Find(ProjectKey::OldEvents);
    while (in && !in->AtEnd() && !in->StartsWithNoCase(ProjectKey::OldTagsEnd) &&
           !in->StartsWithNoCase(ProjectKey::OldEventsEnd))
        ReadOldEvent(in->Line(), project);
}
