#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "drivers/mx_mw/mw/mw_setup_file.h"
#include "drivers/mx_mw/mw/mw_setup_words.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/code_page.h"

#include <map>

namespace {

constexpr int MostDecimals = 4;

/// What the field begins with. A damaged one gives a number that can still be added and subtracted.
int NumberIn(const QByteArray& field)
{
    constexpr int Most = 1'000'000'000;
    return std::clamp(LeadingInt(field), -Most, Most);
}

struct InputWord {
    const char* word;
    MXMode modes[3]; ///< Their ranges are looked through one after another.
};
constexpr InputWord InputWords[] = {
    {"VOLT", {MXMode::Volt}},
    {"DI", {MXMode::DigitalInput}},
    {"TC", {MXMode::Thermocouple}},
    {"RRJC", {MXMode::RemoteJunction}},
    {"RTD", {MXMode::Rtd1, MXMode::Rtd2, MXMode::RtdExtended}},
    {"OHM", {MXMode::Ohm}},
    {"PULSE", {MXMode::Pulse}},
};

std::optional<MXModeAndRange> FindRange(QByteArrayView input, QByteArrayView word)
{
    const auto* const found =
        std::ranges::find_if(InputWords, [input](const InputWord& entry) { return input == entry.word; });
    if (found == std::end(InputWords))
        return std::nullopt;
    for (const MXMode mode : found->modes) {
        if (mode == MXMode::Skip)
            break;
        const std::span ranges = MXRanges(mode);
        const auto range = std::ranges::find_if(ranges, [word](const MXRange& entry) { return word == entry.name; });
        if (range != ranges.end())
            return MXModeAndRange{mode, static_cast<int>(range - ranges.begin())};
    }
    return std::nullopt;
}

/// That which "SOA012" or "SKK07" names. The unit may leave some out.
template <class Entry>
Entry* EntryAt(std::vector<Entry>& entries, QByteArrayView head)
{
    constexpr int KeyLength = 3;
    constexpr int MostEntries = 300;
    int number = 0;
    if (!NumberScanner(head.sliced(KeyLength)).Read(number) || number < 1 || number > MostEntries)
        return nullptr;
    entries.resize(std::max<std::size_t>(entries.size(), number));
    return &entries[number - 1];
}

MXChannelKind KindOf(MXMode mode)
{
    switch (mode) {
    case MXMode::DigitalInput:
        return MXChannelKind::DigitalInput;
    case MXMode::Pulse:
        return MXChannelKind::Pulse;
    case MXMode::RemoteJunction:
        return MXChannelKind::RemoteJunction;
    default:
        return MXChannelKind::Input;
    }
}

class Parser {
public:
    explicit Parser(MXSetupData& setup) : m_setup(setup) {}

    void TakeLine(const QByteArray& line);

private:
    using Fields = QByteArrayList;

    MXSetupChannelInfo* Find(int channel);
    void TakeInput(int channel, const Fields& fields, const QByteArray& line);
    void TakeRelay(int channel, const Fields& fields, const QByteArray& line);
    void TakeAnalogOutput(int channel, const Fields& fields, const QByteArray& line);
    static void TakeAlarm(MXSetupChannelInfo& channel, const Fields& fields);
    void TakeMathChannel(const Fields& fields);

    MXSetupData& m_setup;
};

MXSetupChannelInfo* Parser::Find(int channel)
{
    const auto found = std::ranges::find(m_setup.channels, channel, &MXSetupChannelInfo::channel);
    return found == m_setup.channels.end() ? nullptr : &*found;
}

void Parser::TakeLine(const QByteArray& line)
{
    const Fields fields = line.split(',');
    const QByteArray& head = fields[0];
    if (head.startsWith("SOA") && fields.size() > 1)
        return TakeMathChannel(fields);
    if (head.startsWith("SKK") && fields.size() > 1) {
        if (float* const constant = EntryAt(m_setup.constants, head))
            *constant = static_cast<float>(LeadingDouble(fields[1]));
        return;
    }
    int number = 0;
    const QByteArray key = head.left(2);
    if (fields.size() < 2 || !NumberScanner(QByteArrayView(head).sliced(key.size())).Read(number) ||
        !MXIsChannelNumber(number))
        return;
    if (key == "SR" || key == "XD" || key == "AO") {
        if (Find(number))
            return;
        const MXModuleKind module = m_setup.ModuleOfChannel(number);
        if (key == "SR")
            TakeInput(number, fields, line);
        else if (key == "XD" && module == MXModuleKind::DigitalOutputs)
            TakeRelay(number, fields, line);
        else if (key == "AO" && module == MXModuleKind::AnalogOutputs)
            TakeAnalogOutput(number, fields, line);
        return;
    }
    MXSetupChannelInfo* const channel = Find(number);
    if (!channel)
        return;
    if (key == "SA") {
        TakeAlarm(*channel, fields);
    } else if (key == "VA") {
        const int level = NumberIn(fields[1]) - 1;
        if (level >= 0 && level < MXAlarmLevelCount)
            channel->alarms[level].release = channel->alarms[level].value - NumberIn(fields.value(2));
    } else if (key == "BD") {
        channel->alarmDelay = NumberIn(fields[1]);
    } else if (key == "XJ") {
        channel->externalJunction = !fields[1].startsWith("INT");
        channel->junctionVoltage = channel->externalJunction ? NumberIn(fields.value(2)) : 0;
    } else if (key == "XB") {
        channel->burnout = std::max(mw::FindWord(mw::BurnoutWords, fields[1]), 0);
    } else if (key == "SF") {
        channel->filter = std::max(mw::FindWord(mw::FilterWords, fields[1]), 0);
    } else if (key == "ST") {
        channel->tag = FromCodePage(line.mid(line.indexOf(',') + 1)).trimmed();
    }
}

/// "SR001,VOLT,2V,-20000,20000,SCALE,0,1000,1,bar"
void Parser::TakeInput(int number, const Fields& fields, const QByteArray& line)
{
    MXSetupChannelInfo& channel = m_setup.channels.emplace_back();
    channel.channel = number;
    if (fields[1] == "SKIP")
        return;
    channel.active = true;
    const std::optional<MXModeAndRange> range = FindRange(fields[1], fields.value(2));
    if (!range) {
        channel.foreignLine = line;
        return;
    }
    channel.range = MXRangeCode(m_setup.ModuleOfChannel(number), range->mode, range->range);
    channel.kind = KindOf(range->mode);
    channel.spanLow = NumberIn(fields.value(3));
    channel.spanHigh = NumberIn(fields.value(4));
    const QByteArray extra = fields.value(5).trimmed();
    if (channel.kind == MXChannelKind::RemoteJunction) {
        channel.reference = std::clamp(NumberIn(extra), 1, MXLastChannel);
    } else if (extra == "DELTA") {
        channel.kind = MXChannelKind::Difference;
        channel.reference = std::clamp(NumberIn(fields.value(6)), 1, MXLastChannel);
    } else if (extra == "SCALE") {
        channel.isScaled = true;
        channel.scaleLow = NumberIn(fields.value(6));
        channel.scaleHigh = NumberIn(fields.value(7));
        channel.scaleDecimals = std::clamp(NumberIn(fields.value(8)), 0, MostDecimals);
        channel.unit = FromCodePage(fields.value(9));
    }
}

/// "XD021,ALARM,DE_EN,ON,..."
void Parser::TakeRelay(int number, const Fields& fields, const QByteArray& line)
{
    MXSetupChannelInfo& channel = m_setup.channels.emplace_back();
    channel.channel = number;
    if (fields[1] == "SKIP")
        return;
    channel.active = true;
    const int kind = mw::FindWord(mw::RelayWords, fields[1]);
    if (kind < 0) {
        channel.foreignLine = line;
        return;
    }
    channel.kind = static_cast<MXChannelKind>(static_cast<int>(MXChannelKind::AlarmRelay) + kind);
    channel.deEnergize = fields.value(2).startsWith("DE_E");
    if (channel.kind == MXChannelKind::AlarmRelay) {
        channel.hold = fields.value(3) == "ON";
        channel.alarmText = FromCodePage(fields.mid(4).join(','));
    }
}

/// "AO051,AO,TRANS,20mA,4000,20000,0,1"
void Parser::TakeAnalogOutput(int number, const Fields& fields, const QByteArray& line)
{
    MXSetupChannelInfo channel;
    channel.channel = number;
    channel.active = fields[1] != "SKIP";
    if (channel.active && fields.value(2) != "COM" && fields.value(2) != "TRANS") {
        channel.foreignLine = line;
    } else if (channel.active) {
        const bool isProgram = fields.value(2) == "COM";
        channel.kind = isProgram ? MXChannelKind::ProgramOutput : MXChannelKind::TransmittingOutput;
        channel.range = MXRangeCode(MXModuleKind::AnalogOutputs, isProgram ? MXMode::Program : MXMode::Transmit,
                                    fields.value(3).startsWith("20m") ? 1 : 0);
        channel.spanLow = NumberIn(fields.value(4));
        channel.spanHigh = NumberIn(fields.value(5));
        channel.preset = NumberIn(fields.value(6));
        channel.reference = std::clamp(NumberIn(fields.value(7)), 1, MXLastChannel);
    }
    const auto next = std::ranges::find_if(
        m_setup.channels, [number](const MXSetupChannelInfo& other) { return other.channel > number; });
    m_setup.channels.insert(next, channel);
}

/// "SA001,1,H,1500,21"
void Parser::TakeAlarm(MXSetupChannelInfo& channel, const Fields& fields)
{
    const int level = NumberIn(fields[1]) - 1;
    if (level < 0 || level >= MXAlarmLevelCount)
        return;
    MXSetupAlarm& alarm = channel.alarms[level];
    alarm = {.type = std::max(mw::FindWord(mw::AlarmWords, fields.value(2)), 0)};
    if (alarm.type == 0)
        return;
    alarm.value = alarm.release = NumberIn(fields.value(3));
    if (const int relay = NumberIn(fields.value(4)); MXIsChannelNumber(relay))
        alarm.relays.push_back(relay);
}

/// "SOA001,ON,MAX(01,02)+K01,0,1000,1,bar": the expression may have commas.
void Parser::TakeMathChannel(const Fields& fields)
{
    constexpr int FieldsBehindExpression = 4;
    MXMathChannelInfo* const entry = EntryAt(m_setup.mathChannels, fields[0]);
    if (!entry)
        return;
    MXMathChannelInfo& channel = *entry = {};
    const qsizetype end = fields.size() - FieldsBehindExpression;
    if (fields[1] != "ON" || end < 3) {
        channel.decimals = 1;
        return;
    }
    channel.on = true;
    channel.expression = FromCodePage(fields.mid(2, end - 2).join(','));
    channel.decimals = std::clamp(NumberIn(fields[end + 2]), 0, MostDecimals);
    const double factor = PowerOfTenInt(channel.decimals);
    channel.spanLow = NumberIn(fields[end]) / factor;
    channel.spanHigh = NumberIn(fields[end + 1]) / factor;
    channel.unit = FromCodePage(fields[end + 3]);
}

} // namespace

MXSetupData ParseMWSetup(QByteArrayView local, const QByteArray& text)
{
    MXSetupData setup;
    setup.deviceType = DeviceType::MW100;
    setup.text = text;
    StripCrcTrailerFromBuffer(setup.text);
    const QByteArrayList codes = local.toByteArray().trimmed().split(',');
    for (int slot = 0; slot < MXSlotCount && codes[0] == "#MT"; ++slot) {
        setup.modules[slot].code = codes.value(slot + 1).trimmed().toUInt(nullptr, 16);
        setup.modules[slot].channelCount = MXModuleChannelCount(MXFindModule(setup.modules[slot].code));
    }
    Parser parser(setup);
    for (const QByteArray& line : setup.text.split('\n'))
        parser.TakeLine(line.endsWith('\r') ? line.chopped(1) : line);
    return setup;
}

bool ReadMWSetupFile(const QString& path, DeviceType type, MXSetupData& setup)
{
    if (!Startup()->masterControl && !VerifyFileCrc(path, CrcCheck::Full))
        return false;
    File file = OpenFileShared(path, OpenMode::Read);
    QByteArray local;
    if (!file || ReadDeviceSetupHeader(file, type, &local) != DEV_STATUS_CONTINUE)
        return false;
    file.Close();
    setup = ParseMWSetup(local, ReadFileToBuffer(path));
    setup.deviceType = type;
    return true;
}
