#include "common/files/crc_trailer.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "drivers/mx_mw/mw/mw_setup_file.h"
#include "drivers/mx_mw/mw/mw_setup_words.h"
#include "platform/code_page.h"

#include <cmath>
#include <map>

namespace {

using SetupLines = std::map<QByteArray, QByteArray>;

/// What a line sets: "SR1", "SA1,2". Empty for one that cannot be edited.
QByteArray KeyOf(QByteArrayView line)
{
    static constexpr std::array Words{"SOA", "SKK", "SR", "XD", "AO", "SA", "BD", "VA", "ST", "XJ", "XB", "SF"};
    const auto word = std::ranges::find_if(Words, [line](const char* entry) { return line.startsWith(entry); });
    if (word == Words.end())
        return {};
    NumberScanner scanner(line.sliced(qstrlen(*word)));
    int number = 0;
    if (!scanner.Read(number) || !scanner.Skip(','))
        return {};
    const QByteArray key = *word + QByteArray::number(number);
    int level = 0;
    const bool hasLevel = key.startsWith("SA") || key.startsWith("VA");
    return hasLevel && scanner.Read(level) ? key + ',' + QByteArray::number(level) : key;
}

/// A comma would begin the next field.
QByteArray Field(const QString& text)
{
    return ToCodePage(BlankControlChars(QString(text).replace(',', ' ')));
}

QByteArray Line(const QString& text)
{
    return ToCodePage(BlankControlChars(text));
}

const char* InputWord(MXMode mode)
{
    switch (mode) {
    case MXMode::DigitalInput:
        return "DI";
    case MXMode::Thermocouple:
        return "TC";
    case MXMode::RemoteJunction:
        return "RRJC";
    case MXMode::Rtd1:
    case MXMode::Rtd2:
    case MXMode::RtdExtended:
        return "RTD";
    case MXMode::Ohm:
        return "OHM";
    case MXMode::Pulse:
        return "PULSE";
    default:
        return "VOLT";
    }
}

class LineCollector {
public:
    void Add(const QByteArray& line) { m_lines[KeyOf(line)] = line; }
    SetupLines Take() { return std::move(m_lines); }

private:
    SetupLines m_lines;
};

QByteArray InputLine(const MXSetupChannelInfo& channel)
{
    const auto [mode, range] = MXDecodeRange(channel.range, channel.kind);
    if (!channel.active || mode == MXMode::Skip)
        return FormatBytes("SR%03d,SKIP", channel.channel);
    const QByteArray line = FormatBytes("SR%03d,%s,%s,%d,%d", channel.channel, InputWord(mode),
                                        MXRangeOf(mode, range).name, channel.spanLow, channel.spanHigh);
    if (mode == MXMode::RemoteJunction)
        return line + FormatBytes(",%02d", channel.reference);
    if (MXIsDifference(channel.kind))
        return line + FormatBytes(",DELTA,%02d", channel.reference);
    if (channel.isScaled)
        return line + FormatBytes(",SCALE,%d,%d,%d,", channel.scaleLow, channel.scaleHigh, channel.scaleDecimals) +
               Field(channel.unit);
    return line + ",OFF";
}

QByteArray RelayLine(const MXSetupChannelInfo& channel)
{
    const int kind = static_cast<int>(channel.kind) - static_cast<int>(MXChannelKind::AlarmRelay);
    if (!channel.active || kind < 0 || kind >= std::ssize(mw::RelayWords))
        return FormatBytes("XD%03d,SKIP", channel.channel);
    QByteArray line = FormatBytes("XD%03d,%s", channel.channel, mw::RelayWords[kind]);
    if (channel.kind == MXChannelKind::AlarmRelay || channel.kind == MXChannelKind::ProgramRelay)
        line += channel.deEnergize ? ",DE_EN" : ",ENERG";
    if (channel.kind == MXChannelKind::AlarmRelay)
        line += (channel.hold ? ",ON," : ",OFF,") + Line(channel.alarmText);
    return line;
}

QByteArray AnalogOutputLine(const MXSetupChannelInfo& channel)
{
    if (!channel.active)
        return FormatBytes("AO%03d,SKIP", channel.channel);
    const bool isTransmission = channel.kind == MXChannelKind::TransmittingOutput;
    const bool isCurrent = MXDecodeRange(channel.range, channel.kind).range == 1;
    const QByteArray line = FormatBytes("AO%03d,AO,%s,%s,%d,%d,%d", channel.channel, isTransmission ? "TRANS" : "COM",
                                        isCurrent ? "20mA" : "10V", channel.spanLow, channel.spanHigh, channel.preset);
    return isTransmission ? line + FormatBytes(",%d", channel.reference) : line;
}

void AddAlarms(LineCollector& lines, const MXSetupChannelInfo& channel)
{
    for (int level = 0; level < MXAlarmLevelCount; ++level) {
        const MXSetupAlarm& alarm = channel.alarms[level];
        QByteArray line = FormatBytes("SA%03d,%d,%s", channel.channel, level + 1, mw::AlarmWords.at(alarm.type));
        if (alarm.type != 0)
            line += FormatBytes(",%d,", alarm.value) +
                    (alarm.relays.empty() ? "OFF" : QByteArray::number(alarm.relays.front()));
        lines.Add(line);
        lines.Add(FormatBytes("VA%03d,%d,%d", channel.channel, level + 1, TruncateToInt(alarm.Hysteresis())));
    }
    lines.Add(FormatBytes("BD%03d,%d", channel.channel, channel.alarmDelay));
}

void AddInput(LineCollector& lines, const MXSetupChannelInfo& channel, MXModuleKind module)
{
    lines.Add(InputLine(channel));
    AddAlarms(lines, channel);
    const int number = channel.channel;
    const bool isDigital = module == MXModuleKind::DigitalInputs5V || module == MXModuleKind::DigitalInputs24V;
    if (module == MXModuleKind::Universal4 || module == MXModuleKind::Universal10 || module == MXModuleKind::Vtd) {
        lines.Add(channel.externalJunction ? FormatBytes("XJ%03d,EXT,%d", number, channel.junctionVoltage)
                                           : FormatBytes("XJ%03d,INT", number));
        if (channel.active)
            lines.Add(FormatBytes("XB%03d,%s", number, mw::BurnoutWords.at(channel.burnout)));
    }
    if (channel.active && !isDigital)
        lines.Add(FormatBytes("SF%03d,%s", number, mw::FilterWords.at(channel.filter)));
}

SetupLines ComposeLines(const MXSetupData& setup)
{
    LineCollector lines;
    for (const MXSetupChannelInfo& channel : setup.channels) {
        const MXModuleKind module = setup.ModuleOfChannel(channel.channel);
        lines.Add(FormatBytes("ST%03d,", channel.channel) + Line(channel.tag));
        if (!channel.foreignLine.isEmpty())
            lines.Add(channel.foreignLine);
        else if (module == MXModuleKind::DigitalOutputs)
            lines.Add(RelayLine(channel));
        else if (module == MXModuleKind::AnalogOutputs)
            lines.Add(AnalogOutputLine(channel));
        else if (MXIsInputModule(module))
            AddInput(lines, channel, module);
    }
    int number = 0;
    for (const MXMathChannelInfo& channel : setup.mathChannels) {
        const double factor = PowerOfTenInt(channel.decimals);
        lines.Add(channel.on ? FormatBytes("SOA%03d,ON,", ++number) + Line(channel.expression) +
                                   FormatBytes(",%d,%d,%d,", TruncateToInt(std::round(channel.spanLow * factor)),
                                               TruncateToInt(std::round(channel.spanHigh * factor)), channel.decimals) +
                                   Field(channel.unit)
                             : FormatBytes("SOA%03d,OFF", ++number));
    }
    number = 0;
    for (const float constant : setup.constants)
        lines.Add(FormatBytes("SKK%02d,%g", ++number, constant));
    return lines.Take();
}

} // namespace

QByteArray MWModuleTable(const std::array<MXSetupModule, MXSlotCount>& modules)
{
    QByteArray table = "#MT";
    for (const MXSetupModule& module : modules)
        table += FormatBytes(",%X", module.code);
    return table;
}

QByteArray UpdatedMWSetup(const MXSetupData& setup)
{
    const SetupLines unedited = ComposeLines(ParseMWSetup(MWModuleTable(setup.modules), setup.text));
    SetupLines edited = ComposeLines(setup);
    std::erase_if(edited, [&unedited](const auto& entry) {
        const auto old = unedited.find(entry.first);
        return old != unedited.end() && old->second == entry.second;
    });

    QByteArray updated;
    updated.reserve(setup.text.size());
    for (QByteArrayView rest = setup.text; !rest.isEmpty();) {
        const qsizetype length = std::min<qsizetype>(std::ranges::find(rest, '\n') - rest.begin() + 1, rest.size());
        if (const auto edit = edited.find(KeyOf(rest.first(length))); edit != edited.end())
            updated.append(edited.extract(edit).mapped()).append("\r\n");
        else
            updated.append(rest.first(length));
        rest = rest.sliced(length);
    }
    // A channel that was switched off lacks some of its lines.
    if (!edited.empty() && !updated.endsWith('\n'))
        updated.append("\r\n");
    for (const auto& [key, line] : edited)
        updated.append(line).append("\r\n");
    return updated;
}

bool WriteMWSetupFile(const QString& path, MXSetupData& setup)
{
    setup.text = UpdatedMWSetup(setup);
    return WriteFileWithCrc(path, setup.text, true);
}
