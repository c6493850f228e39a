#include "common/files/crc_trailer.h"
#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "drivers/smart_dac/setup/setup_file.h"

#include <QLocale>

#include <cmath>
#include <map>

namespace {

using enum SmartDacDirection;

constexpr double MicroamperesPerMilliampere = 1000;
constexpr int FirstReflashRelay = 4;
constexpr int HoldBit = 2;

/// By their keys: the fields that tell which setting a line is.
using SetupLines = std::map<QByteArray, QByteArray>;

/// Alarm levels have a third field of that kind.
QByteArray KeyOf(QByteArrayView line)
{
    const bool isLevel = line.startsWith("SAlarm") || line.startsWith("SAlmHys");
    qsizetype end = -1;
    for (int comma = 0; comma < (isLevel ? 3 : 2); ++comma) {
        end = line.indexOf(',', end + 1);
        if (end < 0)
            return {};
    }
    return line.first(end + 1).toByteArray();
}

const char* OnOff(bool on)
{
    return on ? "On" : "Off";
}

/// With all the digits that the number has.
QByteArray Number(double value)
{
    constexpr double LargestWhole = 1e15;
    if (value == std::round(value) && std::abs(value) < LargestWhole)
        return QByteArray::number(static_cast<qint64>(value));
    return QByteArray::number(value, 'g', QLocale::FloatingPointShortest);
}

QByteArray Quoted(const QString& text)
{
    return '\'' + BlankControlChars(text).toUtf8() + '\'';
}

QByteArray Microamperes(double milliamperes)
{
    return Number(std::round(milliamperes * MicroamperesPerMilliampere));
}

const char* KeywordOf(SmartDacModuleKind kind)
{
    switch (kind) {
    case SmartDacModuleKind::DigitalInput:
    case SmartDacModuleKind::DigitalInputOutput:
        return "SRangeDI";
    case SmartDacModuleKind::Current:
        return "SRangeAICurrent";
    case SmartDacModuleKind::Pulse:
        return "SRangePulse";
    default:
        return "SRangeAI";
    }
}

void AddScale(const SmartDacSetupChannelInfo& channel, SmartDacModuleKind kind, std::string_view mode,
              QByteArrayList& fields)
{
    if (channel.calculation == SmartDacCalculation::Delta)
        fields += FormatBytes("%04d", channel.referenceChannel);
    if (!HasSmartDacScale(channel.calculation))
        return;
    fields << QByteArray::number(channel.decimals) << Number(channel.scaleMin) << Number(channel.scaleMax)
           << Quoted(channel.unit);
    const bool isSqrt = channel.calculation == SmartDacCalculation::Sqrt;
    const bool hasLowCut = kind == SmartDacModuleKind::Current || IsSmartDacUniversalInput(kind);
    if (hasLowCut && (isSqrt || (mode == "GS" && channel.calculation == SmartDacCalculation::Scale)))
        fields << OnOff(channel.lowCut) << QByteArray::number(channel.lowCutValue);
    if (hasLowCut && isSqrt)
        fields << (channel.lowCutLinear ? "Linear" : "Zero");
}

QByteArrayList InputFields(const SmartDacSetupChannelInfo& channel, SmartDacModuleKind kind)
{
    const SmartDacMode& mode = SmartDacModes(kind)[channel.mode];
    QByteArrayList fields{KeywordOf(kind), FormatBytes("%04d", channel.number), mode.name};
    if (channel.mode == 0)
        return fields;
    fields << mode.ranges[channel.range].name;
    if (kind == SmartDacModuleKind::Pulse)
        fields << OnOff(channel.filter);
    fields << SmartDacCalculationName(channel.calculation) << Number(channel.spanMin) << Number(channel.spanMax);
    if (HasSmartDacBias(kind, channel))
        fields << Number(channel.bias);
    AddScale(channel, kind, mode.name, fields);
    return fields;
}

QByteArrayList RelayFields(const SmartDacSetupChannelInfo& channel)
{
    constexpr std::array ReflashTimes{"500ms", "1s", "2s"};
    QByteArrayList fields{"SRangeDO",
                          FormatBytes("%04d", channel.number),
                          SmartDacModes({}, DigitalOutput)[channel.mode].name,
                          Number(channel.spanMin),
                          Number(channel.spanMax),
                          Quoted(channel.unit)};
    const int reflash = channel.range - FirstReflashRelay;
    const bool deenergizes = reflash < 0 ? channel.range % 2 != 0 : reflash >= std::ssize(ReflashTimes);
    fields << (deenergizes ? "De_Energize" : "Energize");
    if (!IsSmartDacAlarmRelay(channel))
        return fields;
    if (reflash >= 0)
        fields << "Reflash" << ReflashTimes.at(reflash % ReflashTimes.size());
    else
        fields << (channel.relayAnd ? "And" : "Or") << (channel.range & HoldBit ? "Hold" : "Nonhold");
    fields << (channel.relayNormal ? "Normal" : "Reset");
    return fields;
}

QByteArrayList AnalogOutputFields(const SmartDacSetupChannelInfo& channel)
{
    const SmartDacMode& mode = SmartDacModes({}, AnalogOutput)[channel.mode];
    QByteArrayList fields{"SRangeAO", FormatBytes("%04d", channel.number), mode.name};
    if (channel.mode == 0)
        return fields;
    fields << mode.ranges[channel.range].name << Microamperes(channel.spanMin) << Microamperes(channel.spanMax)
           << Microamperes(channel.preset);
    if (IsSmartDacTransmission(channel))
        fields << ToCodePage(channel.source)
               << FormatBytes(channel.source == "Input" ? "%04d" : "%03d", channel.referenceChannel);
    return fields;
}

class LineCollector {
public:
    void Add(const QByteArrayList& fields)
    {
        const QByteArray line = fields.join(',');
        m_lines[KeyOf(line + ',')] = line;
    }

    /// `keyword` ends the names of its lines: "IO" or "Math".
    void AddAlarms(const QByteArray& keyword, const QByteArray& channel, const SmartDacAlarms& alarms, double factor,
                   bool on)
    {
        for (int level = 0; level < SmartDacAlarmLevelCount; ++level) {
            const SmartDacAlarmInfo& alarm = alarms[level];
            const bool isSet = alarm.kind != SmartDacAlarmKind::Off;
            QByteArrayList fields{"SAlarm" + keyword, channel, QByteArray::number(level + 1), OnOff(isSet && on)};
            if (isSet && on)
                fields << SmartDacAlarmKindName(alarm.kind) << Scaled(alarm.value, factor) << OnOff(alarm.detection)
                       << RelayFieldsOf(alarm.relay);
            Add(fields);
            if (isSet)
                Add({"SAlmHys" + keyword, channel, QByteArray::number(level + 1), Scaled(alarm.hysteresis, factor)});
        }
    }

    void AddDelay(const QByteArray& keyword, const QByteArray& channel, int seconds)
    {
        Add({"SAlmDly" + keyword, channel, QByteArray::number(seconds / 3600), QByteArray::number(seconds % 3600 / 60),
             QByteArray::number(seconds % 60)});
    }

    SetupLines Take() { return std::move(m_lines); }

private:
    /// Only a channel without decimals of its own keeps a fraction.
    static QByteArray Scaled(double value, double factor)
    {
        return Number(factor == 1 ? value : std::round(value * factor));
    }

    /// "DO,0201"
    static QByteArray RelayFieldsOf(const QString& relay)
    {
        constexpr int KindLength = 2;
        QByteArray fields = ToCodePage(relay);
        if (fields.size() > KindLength && IsAsciiDigit(fields[KindLength]))
            fields.insert(KindLength, ',');
        return fields;
    }

    SetupLines m_lines;
};

void AddChannel(LineCollector& lines, SmartDacModuleKind kind, const SmartDacSetupChannelInfo& channel)
{
    const QByteArray number = FormatBytes("%04d", channel.number);
    if (channel.direction == DigitalOutput && !channel.isForeign)
        lines.Add(RelayFields(channel));
    else if (channel.direction == AnalogOutput && !channel.isForeign)
        lines.Add(AnalogOutputFields(channel));
    else if (IsSmartDacInputModule(kind) && !channel.isForeign)
        lines.Add(InputFields(channel, kind));
    if (!IsSmartDacInputModule(kind))
        return;
    lines.AddAlarms("IO", number, channel.alarms, 1, true);
    lines.AddDelay("IO", number, channel.alarmDelay);
    lines.Add({"STagIO", number, Quoted(channel.tag), Quoted(channel.tagNumber)});
    if (channel.movingAverage != 0)
        lines.Add({"SMoveAve", number, OnOff(channel.movingAverage >= 2),
                   QByteArray::number(std::max(channel.movingAverage, 2))});
    if (channel.burnout >= 0)
        lines.Add({"SBurnOut", number, std::array{"Off", "Up", "Down"}.at(channel.burnout)});
}

void AddMathChannel(LineCollector& lines, const SmartDacMathChannelInfo& channel)
{
    const QByteArray number = FormatBytes("%03d", channel.number);
    const double factor = PowerOfTenInt(channel.decimals);
    QByteArrayList fields{"SRangeMath", number, OnOff(channel.on)};
    if (channel.on)
        fields << "Normal" << Quoted(channel.expression) << QByteArray::number(channel.decimals)
               << Number(std::round(channel.spanMin * factor)) << Number(std::round(channel.spanMax * factor))
               << Quoted(channel.unit);
    lines.Add(fields);
    lines.AddAlarms("Math", number, channel.alarms, factor, channel.on);
    lines.AddDelay("Math", number, channel.alarmDelay);
}

SetupLines ComposeLines(const SmartDacSetupInfo& setup)
{
    LineCollector lines;
    for (const SmartDacSetupModuleInfo& module : setup.modules) {
        for (const SmartDacSetupChannelInfo& channel : module.channels)
            AddChannel(lines, module.kind, channel);
    }
    for (const SmartDacMathChannelInfo& channel : setup.mathChannels)
        AddMathChannel(lines, channel);
    for (std::size_t constant = 0; constant < setup.constants.size(); ++constant)
        lines.Add({"SKConst", QByteArray::number(constant + 1), Number(setup.constants[constant])});
    return lines.Take();
}

} // namespace

QByteArray UpdatedSmartDacSetup(const SmartDacSetupInfo& setup)
{
    // A line that says the same as before stays as the recorder wrote it.
    const SetupLines before = ComposeLines(StoredSmartDacSetup(setup));
    SetupLines edited = ComposeLines(setup);
    std::erase_if(edited, [&before](const auto& entry) {
        const auto old = before.find(entry.first);
        return old != before.end() && old->second == entry.second;
    });

    QByteArray updated;
    updated.reserve(setup.text.size());
    for (QByteArrayView rest = setup.text; !rest.isEmpty();) {
        const qsizetype length = std::min<qsizetype>(std::ranges::find(rest, '\n') - rest.begin() + 1, rest.size());
        const QByteArrayView line = rest.first(length);
        if (const auto edit = edited.find(KeyOf(line)); edit != edited.end())
            updated.append(edited.extract(edit).mapped()).append("\r\n");
        else
            updated.append(line);
        rest = rest.sliced(length);
    }
    return updated;
}

bool SmartDacSaveSetupFile(const QString& path, SmartDacSetupInfo& setup)
{
    QByteArray text = UpdatedSmartDacSetup(setup);
    StripCrcTrailerFromBuffer(text);
    setup.text = text;
    return WriteFileWithCrc(path, text, true);
}
