#include "support/ke3706_instrument.h"

#include <QRegularExpression>

namespace {

const std::map<int, int> InputsOfCard = {{3720, 60}, {3721, 42}, {3722, 96}, {3723, 60}, {3724, 60}};
constexpr int FirstCurrentInput = 41;
constexpr int Relays = 32;

/// The values that each attribute of the multimeter takes.
const std::map<QString, QString> Attributes = {
    {"func", "\"(dcvolts|acvolts|twowireohms|fourwireohms|temperature|frequency|period|dccurrent|accurrent)\""},
    {"autorange", "[01]"},
    {"range", "1e-05|0\\.0001|0\\.001|0\\.01|0\\.1|1|3|10|100|300|1000|10000|100000|1e\\+0[678]"},
    {"nplc", "0\\.002|0\\.005|0\\.01|0\\.02|0\\.05|0\\.1|0\\.2|0\\.5|1|2|5|10|12"},
    {"detectorbandwidth", "3|30|300"},
    {"offsetcompensation", "[01]"},
    {"drycircuit", "[01]"},
    {"transducer", "[1-4]"},
    {"threertd", "[0-5]"},
    {"fourrtd", "[0-5]"},
    {"thermocouple", "[0-7]"},
    {"thermistor", "2200|5000|10000"},
    {"units", "[234]"},
    {"threshold", "0|1|2|5|10|20|50|100|300"},
    {"aperture", "0\\.01|0\\.02|0\\.05|0\\.1|0\\.2|0\\.25"},
    {"rtdalpha", "[-+.e0-9]+"},
    {"rtdbeta", "[-+.e0-9]+"},
    {"rtddelta", "[-+.e0-9]+"},
    {"rtdzero", "[-+.e0-9]+"},
};

} // namespace

void KE3706Instrument::Serve()
{
    peer.Serve([this](const QByteArray& line) { return Answer(line.trimmed()); });
}

KE3706Instrument::State KE3706Instrument::TakeState()
{
    const std::scoped_lock lock(m_mutex);
    State state = m_state;
    m_state.log.clear();
    return state;
}

QByteArray KE3706Instrument::Answer(const QByteArray& line)
{
    const std::scoped_lock lock(m_mutex);
    m_state.log += line;
    const std::optional<QByteArray> answer = Execute(QString::fromLatin1(line));
    if (!answer)
        m_state.refused += line;
    if (!answer || answer->isEmpty())
        return {};
    if (!inSingleBytes)
        return *answer + lineEnd;
    for (const char byte : *answer + lineEnd)
        peer.Write(QByteArray(1, byte));
    return {};
}

/// Nothing for a command that the instrument does not take.
std::optional<QByteArray> KE3706Instrument::Execute(const QString& command)
{
    const QByteArray done = "";
    QRegularExpressionMatch match;
    const auto is = [&](const char* pattern) {
        match = QRegularExpression(QRegularExpression::anchoredPattern(pattern)).match(command);
        return match.hasMatch();
    };
    const auto take = [&](bool accepted) { return accepted ? std::optional(done) : std::nullopt; };
    if (is("\\*IDN\\?"))
        return identification;
    if (is("reset\\(\\)")) {
        ++m_state.resets;
        m_attributes.clear();
        m_configurations.clear();
        m_scan.clear();
        m_buffered.clear();
        m_capacity = 0;
        m_isBinary = false;
        m_state.closedRelays.clear();
        return done;
    }
    if (is("print\\((.*)\\)"))
        return Print(match.captured(1));
    if (is("beeper\\.enable = 0|localnode\\.prompts=0|digio\\.writeprotect = 0"))
        return done;
    if (is("dmm\\.configure\\.set\\(\"(\\w+)\"\\)"))
        return m_configurations[match.captured(1)] = {m_attributes["func"], UnitNow()}, done;
    if (is("zelkbuffer = dmm\\.makebuffer\\((\\d+)\\)"))
        return take((m_capacity = match.captured(1).toInt()) > 0);
    if (is("dmm\\.(\\w+) *= *(.*)"))
        return take(SetAttribute(match.captured(1), match.captured(2)));
    if (is("channel\\.setdelay\\(\"(.*)\",[.0-9]+\\)"))
        return take(!ChannelsOf(match.captured(1)).empty());
    if (is("scan\\.(create|add)\\(\"(.*)\",\"(\\w+)\"\\)"))
        return take((match.captured(1) == "create") == m_scan.empty() &&
                    AddToScan(match.captured(2), match.captured(3)));
    if (is("format\\.data = ([12])"))
        return m_isBinary = match.captured(1) == "2", done;
    if (is("scan\\.execute\\(zelkbuffer\\)"))
        return take(m_capacity >= std::ssize(m_scan) && !(m_buffered = m_scan).empty());
    if (is("printbuffer\\(1,(\\d+),zelkbuffer\\.(readings|units)\\)"))
        return PrintBuffer(match.captured(1).toInt(), match.captured(2));
    if (is(":SENSE:TOT:(TYPE (RRESET|READ)|EDGE (FALLING|RISING)),\\(@125\\)"))
        return done;
    if (is("SENSE:TOT:DATA\\? \\(@125\\)"))
        return answersCounter ? QByteArray::number(counter) : done;
    if (is("SENS:DIG:DATA:(\\w+)\\? \\(@(\\d+)\\)"))
        return AskPort(match.captured(1), match.captured(2).toInt());
    if (is("digio\\.writeport\\((\\d+)\\)"))
        return take((m_state.port = match.captured(1).toInt()) < 1 << 14);
    if (is("channel\\.(close|open)\\(\"(.*)\"\\)"))
        return take(SwitchRelays(match.captured(2), match.captured(1) == "close"));
    return std::nullopt;
}

std::optional<QByteArray> KE3706Instrument::Print(const QString& what) const
{
    if (what == "localnode.linefreq")
        return "5.00000e+01";
    const auto slot = QRegularExpression("^slot\\[([1-6])\\]\\.idn$").match(what);
    if (!slot.hasMatch())
        return std::nullopt;
    const auto card = cards.find(slot.captured(1).toInt());
    return card == cards.end() ? "Empty Slot" : QByteArray::number(card->second) + ",Card,02.00a,1234567";
}

std::optional<QByteArray> KE3706Instrument::AskPort(const QString& size, int port) const
{
    const std::map<QString, int> bits = {{"DWORD", 32}, {"WORD", 16}, {"BYTE", 8}};
    const int shift = (port - 111) * 8;
    if (!bits.contains(size) || shift < 0 || shift + bits.at(size) > 32)
        return std::nullopt;
    const quint64 mask = (quint64{1} << bits.at(size)) - 1;
    return "#H" + QByteArray::number(digitalInputs >> shift & mask, 16).toUpper();
}

std::optional<QByteArray> KE3706Instrument::PrintBuffer(int count, const QString& what) const
{
    if (count < 1 || count > std::ssize(m_buffered) || m_isBinary != (what == "readings"))
        return std::nullopt;
    QByteArray readings = "#0";
    QByteArrayList units;
    for (const ScanStep& step : std::span(m_buffered).first(count)) {
        const auto value = values.find(step.channel);
        const float reading = value == values.end() ? static_cast<float>(step.channel) : value->second;
        readings.append(reinterpret_cast<const char*>(&reading), sizeof reading);
        units += step.unit;
    }
    return m_isBinary ? readings : units.join(", ");
}

bool KE3706Instrument::SetAttribute(const QString& name, QString value)
{
    if (name == "refjunction")
        return value == "dmm.REF_JUNCTION_EXTERNAL";
    const auto known = Attributes.find(name);
    if (known == Attributes.end() ||
        !QRegularExpression(QRegularExpression::anchoredPattern(known->second)).match(value).hasMatch())
        return false;
    m_attributes[name] = value.remove('"');
    return true;
}

QByteArray KE3706Instrument::UnitNow() const
{
    const std::map<QString, QByteArray> units = {
        {"dcvolts", "Volts DC"},  {"acvolts", "Volts AC"},  {"twowireohms", "Ohms"},
        {"fourwireohms", "Ohms"}, {"frequency", "Hertz"},   {"period", "Seconds"},
        {"dccurrent", "Amps DC"}, {"accurrent", "Amps AC"}, {"temperature", "Celsius"}};
    const QString function = m_attributes.at("func");
    if (function != "temperature")
        return units.at(function);
    const QString unit = m_attributes.at("units");
    return unit == "4" ? "Fahrenheit" : unit == "3" ? "Kelvin" : "Celsius";
}

/// Empty when one of them does not exist.
std::vector<int> KE3706Instrument::ChannelsOf(const QString& list) const
{
    std::vector<int> channels;
    for (const QString& item : list.split(',')) {
        const int first = item.section(':', 0, 0).toInt();
        const int last = item.section(':', -1).toInt();
        for (int channel = first; channel <= last && first / 1000 == last / 1000; ++channel) {
            if (!IsInput(channel))
                return {};
            channels.push_back(channel);
        }
    }
    return channels;
}

bool KE3706Instrument::IsInput(int channel) const
{
    const auto card = cards.find(channel / 1000);
    const auto inputs = card == cards.end() ? InputsOfCard.end() : InputsOfCard.find(card->second);
    return inputs != InputsOfCard.end() && channel % 1000 >= 1 && channel % 1000 <= inputs->second;
}

bool KE3706Instrument::AddToScan(const QString& channels, const QString& configuration)
{
    const auto known = m_configurations.find(configuration);
    const std::vector<int> numbers = ChannelsOf(channels);
    if (known == m_configurations.end() || numbers.empty())
        return false;
    const auto& [function, unit] = known->second;
    for (const int channel : numbers) {
        const bool isCurrentInput = cards.at(channel / 1000) == 3721 && channel % 1000 >= FirstCurrentInput;
        if (function.endsWith("current") != isCurrentInput)
            return false;
        m_scan.push_back({channel, unit});
    }
    return true;
}

bool KE3706Instrument::SwitchRelays(const QString& list, bool close)
{
    for (const QString& item : list.split(',')) {
        for (int relay = item.section(':', 0, 0).toInt(); relay <= item.section(':', -1).toInt(); ++relay) {
            const auto card = cards.find(relay / 1000);
            if (card == cards.end() || card->second != 3740 || relay % 1000 < 1 || relay % 1000 > Relays)
                return false;
            if (close)
                m_state.closedRelays.insert(relay);
            else
                m_state.closedRelays.erase(relay);
        }
    }
    return list.size() <= 120;
}
