#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "drivers/smart_dac/setup/setup_file.h"
#include "drivers/smart_dac/texts.h"
#include "engine/devices/config/setup_file.h"
#include "engine/settings/startup/startup_settings.h"

#include <map>

namespace {

using enum SmartDacDirection;

constexpr char ModuleTableKey[] = "#MT,";
constexpr double MicroamperesPerMilliampere = 1000;
constexpr int FirstReflashRelay = 4;
constexpr int MostDecimals = 9;

/// A line's fields, the keyword being number 0. Missing ones are empty.
class SetupLine {
public:
    explicit SetupLine(QByteArrayView line)
    {
        qsizetype start = 0;
        bool quoted = false;
        for (qsizetype at = 0; at < line.size(); ++at) {
            const bool endsField = at + 1 == line.size() || line[at + 1] == ',';
            if (line[at] == '\'')
                quoted = quoted ? !endsField : at == start;
            else if (line[at] == ',' && !quoted) {
                m_fields += line.sliced(start, at - start).toByteArray();
                start = at + 1;
            }
        }
        m_fields += line.sliced(start).toByteArray();
    }

    qsizetype Count() const { return m_fields.size(); }
    QByteArray Word(int field) const { return m_fields.value(field).trimmed(); }
    int Int(int field) const { return LeadingInt(Word(field)); }
    double Number(int field) const { return LeadingDouble(Word(field)); }
    bool Is(int field, const char* word) const { return Word(field).compare(word, Qt::CaseInsensitive) == 0; }
    bool Has(const char* word) const { return m_fields.contains(word); }
    QString Text(int field) const
    {
        QByteArray text = m_fields.value(field);
        if (text.size() >= 2 && text.startsWith('\'') && text.endsWith('\''))
            text = text.sliced(1, text.size() - 2);
        return QString::fromUtf8(text);
    }

private:
    QByteArrayList m_fields;
};

/// "H", "M", "S" in three fields.
int SecondsFrom(const SetupLine& line, int field)
{
    constexpr int MostUnits = 999;
    const auto number = [&](int at) { return std::clamp(line.Int(at), 0, MostUnits); };
    return number(field) * 3600 + number(field + 1) * 60 + number(field + 2);
}

void ReadMode(const SetupLine& line, std::span<const SmartDacMode> modes, SmartDacSetupChannelInfo& channel)
{
    channel.mode = FindSmartDacEntry(modes, line.Word(2));
    channel.isForeign = channel.mode < 0;
    channel.mode = std::max(channel.mode, 0);
}

void ReadRange(const SetupLine& line, std::span<const SmartDacMode> modes, SmartDacSetupChannelInfo& channel)
{
    const int range = FindSmartDacEntry(modes[channel.mode].ranges, line.Word(3));
    channel.isForeign |= range < 0;
    channel.range = std::max(range, 0);
}

void ReadScale(const SetupLine& line, int field, SmartDacSetupChannelInfo& channel)
{
    if (channel.calculation == SmartDacCalculation::Delta)
        channel.referenceChannel = std::max(line.Int(field), 1);
    if (!HasSmartDacScale(channel.calculation))
        return;
    channel.decimals = std::clamp(line.Int(field), 0, MostDecimals);
    channel.scaleMin = line.Number(field + 1);
    channel.scaleMax = line.Number(field + 2);
    channel.unit = line.Text(field + 3);
    channel.lowCut = line.Is(field + 4, "On");
    channel.lowCutValue = line.Int(field + 5);
    channel.lowCutLinear = line.Is(field + 6, "Linear");
}

void ReadInput(const SetupLine& line, SmartDacModuleKind kind, SmartDacSetupChannelInfo& channel)
{
    const std::span modes = SmartDacModes(kind);
    if (modes.empty())
        return;
    ReadMode(line, modes, channel);
    if (channel.isForeign || channel.mode == 0)
        return;
    ReadRange(line, modes, channel);
    // A pulse input has its filter before the calculation.
    const bool isPulse = kind == SmartDacModuleKind::Pulse;
    channel.filter = isPulse && line.Is(4, "On");
    int field = isPulse ? 5 : 4;
    const auto calculation = FindSmartDacCalculation(line.Word(field++));
    channel.isForeign |= !calculation;
    channel.calculation = calculation.value_or(SmartDacCalculation::Off);
    channel.spanMin = line.Number(field++);
    channel.spanMax = line.Number(field++);
    if (HasSmartDacBias(kind, channel))
        channel.bias = line.Number(field++);
    ReadScale(line, field, channel);
}

void ReadRelay(const SetupLine& line, SmartDacSetupChannelInfo& channel)
{
    channel.direction = DigitalOutput;
    ReadMode(line, SmartDacModes({}, DigitalOutput), channel);
    channel.spanMin = line.Number(3);
    channel.spanMax = line.Number(4);
    channel.unit = line.Text(5);
    const int deenergize = line.Has("De_Energize");
    channel.range = deenergize;
    channel.relayAnd = line.Has("And");
    channel.relayNormal = line.Has("Normal");
    if (line.Has("Reflash")) {
        const int time = line.Has("500ms") ? 0 : line.Has("1s") ? 1 : 2;
        channel.range = FirstReflashRelay + deenergize * 3 + time;
    } else if (channel.mode == 0 && line.Has("Hold")) {
        channel.range += 2;
    }
}

void ReadAnalogOutput(const SetupLine& line, SmartDacSetupChannelInfo& channel)
{
    channel.direction = AnalogOutput;
    const std::span modes = SmartDacModes({}, AnalogOutput);
    ReadMode(line, modes, channel);
    if (channel.isForeign || channel.mode == 0)
        return;
    ReadRange(line, modes, channel);
    channel.spanMin = line.Number(4) / MicroamperesPerMilliampere;
    channel.spanMax = line.Number(5) / MicroamperesPerMilliampere;
    channel.preset = line.Number(6) / MicroamperesPerMilliampere;
    channel.source = FromCodePage(line.Word(7));
    channel.referenceChannel = line.Int(8);
}

/// Null for a level that does not exist.
SmartDacAlarmInfo* LevelOf(SmartDacAlarms& alarms, const SetupLine& line)
{
    const int level = line.Int(2);
    return level >= 1 && level <= SmartDacAlarmLevelCount ? &alarms[level - 1] : nullptr;
}

void ReadAlarm(const SetupLine& line, SmartDacAlarms& alarms, double factor)
{
    SmartDacAlarmInfo* const alarm = LevelOf(alarms, line);
    if (!alarm)
        return;
    alarm->relay = "Off";
    alarm->kind = SmartDacAlarmKind::Off;
    if (line.Is(3, "Off"))
        return;
    for (const SmartDacAlarmKind kind : SmartDacAlarmKindTable(false)) {
        if (line.Word(4) == SmartDacAlarmKindName(kind))
            alarm->kind = kind;
    }
    alarm->value = line.Number(5) / factor;
    alarm->detection = line.Word(6) == "On";
    if (!line.Is(7, "Off"))
        alarm->relay = FromCodePage(line.Word(7) + line.Word(8));
}

void ReadHysteresis(const SetupLine& line, SmartDacAlarms& alarms, double factor)
{
    if (SmartDacAlarmInfo* const alarm = LevelOf(alarms, line))
        alarm->hysteresis = line.Number(3) / factor;
}

void ReadMathChannel(const SetupLine& line, SmartDacSetupInfo& setup)
{
    SmartDacMathChannelInfo& channel = setup.mathChannels.emplace_back();
    channel.number = line.Int(1);
    channel.on = line.Is(2, "On");
    if (!channel.on) {
        channel.decimals = 1;
        return;
    }
    channel.expression = line.Text(4);
    channel.decimals = std::clamp(line.Int(5), 0, MostDecimals);
    channel.spanMin = line.Number(6) / PowerOfTenInt(channel.decimals);
    channel.spanMax = line.Number(7) / PowerOfTenInt(channel.decimals);
    channel.unit = line.Text(8);
}

void ReadRangeLine(const SetupLine& line, SmartDacSetupInfo& setup)
{
    SmartDacSetupModuleInfo* const module = setup.FindModule(line.Int(1));
    if (!module)
        return;
    SmartDacSetupChannelInfo channel;
    channel.number = line.Int(1);
    if (line.Word(0) == "SRangeDO") {
        ReadRelay(line, channel);
    } else if (line.Word(0) == "SRangeAO") {
        ReadAnalogOutput(line, channel);
    } else {
        ReadInput(line, module->kind, channel);
    }
    module->channels.push_back(std::move(channel));
}

using ChannelReader = void (*)(const SetupLine&, SmartDacSetupChannelInfo&);
using MathReader = void (*)(const SetupLine&, SmartDacMathChannelInfo&);

const std::map<QByteArray, ChannelReader>& ChannelReaders()
{
    using Channel = SmartDacSetupChannelInfo;
    static const std::map<QByteArray, ChannelReader> readers{
        {"SMoveAve",
         [](auto& line, Channel& channel) { channel.movingAverage = line.Word(2) == "On" ? line.Int(3) : 1; }},
        {"SBurnOut",
         [](auto& line, Channel& channel) {
             const QByteArray word = line.Word(2);
             channel.burnout = word == "Off" ? 0 : word == "Up" ? 1 : word == "Down" ? 2 : Channel::NoBurnout;
         }},
        {"SAlarmIO", [](auto& line, Channel& channel) { ReadAlarm(line, channel.alarms, 1); }},
        {"SAlmHysIO", [](auto& line, Channel& channel) { ReadHysteresis(line, channel.alarms, 1); }},
        {"SAlmDlyIO", [](auto& line, Channel& channel) { channel.alarmDelay = SecondsFrom(line, 2); }},
        {"STagIO",
         [](auto& line, Channel& channel) {
             channel.tag = line.Text(2);
             channel.tagNumber = line.Text(3);
         }},
    };
    return readers;
}

const std::map<QByteArray, MathReader>& MathReaders()
{
    using Channel = SmartDacMathChannelInfo;
    static const std::map<QByteArray, MathReader> readers{
        {"SAlarmMath",
         [](auto& line, Channel& channel) { ReadAlarm(line, channel.alarms, PowerOfTenInt(channel.decimals)); }},
        {"SAlmHysMath",
         [](auto& line, Channel& channel) { ReadHysteresis(line, channel.alarms, PowerOfTenInt(channel.decimals)); }},
        {"SAlmDlyMath", [](auto& line, Channel& channel) { channel.alarmDelay = SecondsFrom(line, 2); }},
    };
    return readers;
}

void ReadLine(QByteArrayView text, SmartDacSetupInfo& setup)
{
    static const QByteArrayList rangeKeywords{"SRangeAI", "SRangeAICurrent", "SRangePulse",
                                              "SRangeDI", "SRangeDO",        "SRangeAO"};
    const QByteArray keyword = text.first(std::ranges::find(text, ',') - text.begin()).toByteArray();
    if (!keyword.startsWith('S'))
        return;
    const SetupLine line(text);
    if (rangeKeywords.contains(keyword)) {
        ReadRangeLine(line, setup);
    } else if (keyword == "SRangeMath") {
        ReadMathChannel(line, setup);
    } else if (keyword == "SKConst") {
        setup.constants.push_back(line.Number(2));
    } else if (keyword.startsWith("SRangeCom")) {
        ++setup.communicationChannels;
    } else if (const auto reader = ChannelReaders().find(keyword); reader != ChannelReaders().end()) {
        if (SmartDacSetupChannelInfo* const channel = setup.FindChannel(line.Int(1)))
            reader->second(line, *channel);
    } else if (const auto mathReader = MathReaders().find(keyword); mathReader != MathReaders().end()) {
        const auto channel = std::ranges::find(setup.mathChannels, line.Int(1), &SmartDacMathChannelInfo::number);
        if (channel != setup.mathChannels.end())
            mathReader->second(line, *channel);
    }
}

std::vector<SmartDacSetupModuleInfo> ReadModuleTable(QByteArrayView local)
{
    std::vector<SmartDacSetupModuleInfo> modules;
    const qsizetype table = local.indexOf(ModuleTableKey);
    if (table < 0)
        return modules;
    NumberScanner scanner(local.sliced(table + qstrlen(ModuleTableKey)));
    int count = 0;
    scanner.Read(count);
    for (SmartDacSetupModuleInfo module;
         std::ssize(modules) < count && scanner.Skip(',') && scanner.ReadHex(module.unit) && scanner.Skip(':') &&
         scanner.ReadHex(module.slot) && scanner.Skip(':') && scanner.ReadHex(module.kind);)
        modules.push_back(module);
    return modules;
}

} // namespace

SmartDacSetupInfo StoredSmartDacSetup(const SmartDacSetupInfo& setup)
{
    SmartDacSetupInfo stored;
    stored.deviceType = setup.deviceType;
    stored.text = setup.text;
    for (const SmartDacSetupModuleInfo& module : setup.modules)
        stored.modules.push_back({module.unit, module.slot, module.kind});
    for (QByteArrayView rest = stored.text; !rest.isEmpty();) {
        const qsizetype length = std::ranges::find(rest, '\n') - rest.begin();
        QByteArrayView line = rest.first(length);
        while (line.endsWith('\r'))
            line.chop(1);
        ReadLine(line, stored);
        rest = rest.sliced(std::min(length + 1, rest.size()));
    }
    return stored;
}

SmartDacSetupInfo ParseSmartDacSetup(QByteArrayView local, const QByteArray& text)
{
    SmartDacSetupInfo setup;
    setup.modules = ReadModuleTable(local);
    setup.text = text;
    return StoredSmartDacSetup(setup);
}

QByteArray SmartDacModuleTable(const std::vector<SmartDacModuleInfo>& modules)
{
    QByteArray table = ModuleTableKey + QByteArray::number(std::ssize(modules));
    for (const SmartDacModuleInfo& module : modules)
        table += FormatBytes(",%X:%X:%X", module.unit, module.slot, module.kind);
    return table;
}

SmartDacLoadResult SmartDacLoadSetupFile(const QString& path, DeviceType type, SmartDacSetupInfo& setup)
{
    if (!Startup()->masterControl && !VerifyFileCrc(path, CrcCheck::Full))
        return SmartDacLoadResult::Refused;
    File file = OpenFileShared(path, OpenMode::Read);
    QByteArray local;
    if (!file || ReadDeviceSetupHeader(file, type, &local) != DEV_STATUS_CONTINUE)
        return SmartDacLoadResult::Refused;
    file.Close();
    setup = ParseSmartDacSetup(local, ReadFileToBuffer(path));
    setup.deviceType = type;
    if (!setup.modules.empty())
        return SmartDacLoadResult::Loaded;
    ServiceMessage(text::OldSetupNotEditable);
    return SmartDacLoadResult::OldSetup;
}
