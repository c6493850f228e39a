#include "support/scpi_instrument.h"

#include <algorithm>

namespace {

QByteArray Number(double value)
{
    return QByteArray::number(value, 'E', 6).prepend(value < 0 ? "" : "+");
}

} // namespace

void ScpiInstrument::Serve(Peer& peer)
{
    peer.Serve([this, &peer](const QByteArray& line) {
        const std::scoped_lock lock(mutex);
        const QByteArray reply = Answer(line.trimmed());
        if (!inSingleBytes)
            return reply;
        for (const char byte : reply)
            peer.Write(QByteArray(1, byte));
        return QByteArray();
    });
}

QByteArray ScpiInstrument::Respond(const QByteArray& message)
{
    const std::scoped_lock lock(mutex);
    QByteArray replies;
    for (const QByteArray& line : message.split('\n'))
        replies += Answer(line.trimmed());
    return replies;
}

QByteArrayList ScpiInstrument::TakeRefused()
{
    const std::scoped_lock lock(mutex);
    return std::exchange(m_refused, {});
}

int ScpiInstrument::CountOf(const QByteArray& start)
{
    const std::scoped_lock lock(mutex);
    return static_cast<int>(
        std::ranges::count_if(m_received, [&](const auto& line) { return line.startsWith(start); }));
}

void ScpiInstrument::Know(const QString& pattern, Handler handler)
{
    m_commands.emplace_back(QRegularExpression(QRegularExpression::anchoredPattern(":?" + pattern),
                                               QRegularExpression::CaseInsensitiveOption),
                            std::move(handler));
}

void ScpiInstrument::Accept(const QString& pattern)
{
    Know(pattern, [](const Words&) { return QByteArray(); });
}

std::vector<int> ScpiInstrument::ChannelsOf(const QString& list)
{
    std::vector<int> channels;
    for (const QString& item : QString(list).remove('@').split(',', Qt::SkipEmptyParts)) {
        const QStringList ends = item.split(':');
        for (int channel = ends.front().toInt(); channel <= ends.back().toInt(); ++channel)
            channels.push_back(channel);
    }
    return channels;
}

QByteArray ScpiInstrument::ValueOf(int channel) const
{
    const auto set = values.find(channel);
    return Number(set == values.end() ? channel : set->second);
}

QByteArray ScpiInstrument::Answer(const QByteArray& line)
{
    if (line.isEmpty())
        return {};
    m_received += line;
    QByteArrayList replies;
    for (const QString& command : QString::fromLatin1(line).split(";:")) {
        const auto known =
            std::ranges::find_if(m_commands, [&](const auto& entry) { return entry.first.match(command).hasMatch(); });
        m_refuses = known == m_commands.end();
        const QByteArray reply =
            m_refuses ? QByteArray() : known->second(known->first.match(command).capturedTexts().mid(1));
        if (m_refuses) {
            m_refused += line;
            NoteError();
        } else if (!reply.isEmpty()) {
            replies += reply;
        }
    }
    return replies.isEmpty() || unanswered.contains(line) ? QByteArray() : replies.join(';') + lineEnd;
}

// The switch unit

SwitchUnit::SwitchUnit()
{
    identification = "HEWLETT-PACKARD,34970A,0,13-2-2";
    Know("\\*IDN\\?", [this](const Words&) { return identification; });
    Know("\\*RST", [this](const Words&) {
        m_functions.clear();
        m_scanList.clear();
        m_format = {{"CHAN", false}, {"TIME", false}, {"UNIT", true}, {"ALARM", false}};
        return QByteArray();
    });
    Know("SYST:CTYP\\? (\\d)00", [this](const Words& w) {
        const auto card = cards.find(w[0].toInt());
        return "HEWLETT-PACKARD," + (card == cards.end() ? QByteArray("0") : card->second) + ",0,2.3";
    });
    Know("STAT:QUES\\?", [](const Words&) { return QByteArray("+0"); });
    for (const char* command :
         {"SYSTEM:LOCAL", "ABORT", "TRIG:COUNT 1", "TRIG:SOUR IMM", "FORMat:READing:TIME:TYPE ABS"})
        Accept(command);

    const auto choose = [this](const Words& w) {
        for (const int channel : ChannelsOf(w.back())) {
            if (!HasInput(channel))
                Refuse();
            m_functions[channel] = w.front().toUpper();
        }
        return QByteArray();
    };
    Know(
        "SENSe?:FUNC(?::ON)? [\"'](VOLT|VOLT:AC|RESISTANCE|FRESISTANCE|TEMP|FREQ|CURRENT:DC|CURRENT:AC)[\"'],\\((@[\\d,:]+)\\)",
        choose);
    Know("CONF:(TEMP) (?:F?RTD, 85|(?:THER|FTH), (?:2252|5000|10000)),\\((@[\\d,:]+)\\)", choose);
    Know("SENSe?:TEMP:TRAN:TC:TYPE ([BEJKNRST]),\\(@(\\d+)\\)", [this](const Words& w) {
        if (!m_functions.contains(w[1].toInt()))
            Refuse();
        m_thermocouples[w[1].toInt()] = w[0];
        return QByteArray();
    });
    const QString cycles = "(?:0\\.00[126]|0\\.0[26]|0\\.2|1|2|10|20|100|200)";
    const QString number = "(?: [\\d.e+-]+|:AUTO ON)";
    for (const QString& setting :
         {"(?:VOLT:[AD]C|F?RESISTANCE|CURRENT:DC):RANGE?" + number, "CURRENT:AC:RANG" + number,
          "(?:VOLT:DC|F?RESISTANCE|CURRENT:DC|TEMP):NPLC " + cycles, QString("(?:VOLT|CURRENT):AC:BAND (?:3|20|200)"),
          QString("F?RESISTANCE:OCOM (?:ON|OFF)"), QString("TEMPerature:TRANsducer:RTD:RESistance:REFerence 10{2,3}"),
          QString("TEMP:TRAN:FRTD:RES 10{2,3}"), QString("FREQ:VOLT:RANGE (?:0\\.1|1|10|100|750)"),
          QString("FREQ:APER (?:1 ms|10 ms|100 ms|1 s)")})
        Know("SENSe?:" + setting + ",\\((@\\d+)\\)", [this](const Words& w) {
            if (!m_functions.contains(ChannelsOf(w[0]).front()))
                Refuse();
            return QByteArray();
        });

    Know("CONF\\? \\((@[\\d,:]+)\\)", [this](const Words& w) {
        QByteArrayList configurations;
        for (const int channel : ChannelsOf(w[0])) {
            const QString kind = m_functions[channel] == "TEMP" ? "TEMP TC," + m_thermocouples[channel] + ",+1.0E+00"
                                                                : m_functions[channel] + ' ' + voltageRange;
            configurations += '"' + kind.toLatin1() + ",+1.0E-06\"";
        }
        return configurations.join(',');
    });

    Know("ROUT:SCAN \\((@[\\d,:]*)\\)", [this](const Words& w) {
        m_scanList = ChannelsOf(w[0]);
        return QByteArray();
    });
    Know("ROUT:SCAN:SIZE\\?", [this](const Words&) { return QByteArray::number(m_scanList.size()).prepend('+'); });
    Know("FORM(?:at)?:READ(?:ing)?:(CHAN|TIME|UNIT|ALARM) (ON|OFF)", [this](const Words& w) {
        m_format[w[0].toUpper()] = w[1].toUpper() == "ON";
        return QByteArray();
    });
    Know("INIT", [this](const Words&) {
        m_lastScan = Scan();
        return QByteArray();
    });
    Know("FETCH\\?", [this](const Words&) { return m_format["TIME"] ? memory : m_lastScan; });
    Know("DATA:POINTS\\?", [this](const Words&) { return QByteArray::number(memoryPoints); });

    const auto isMultifunction = [this](int channel) {
        const auto card = cards.find(channel / 100);
        return card != cards.end() && card->second == "34907A";
    };
    Know("DIG:DATA:BYTE\\? \\(@(\\d0[12])\\)", [=, this](const Words& w) {
        if (!isMultifunction(w[0].toInt()))
            Refuse();
        return QByteArray::number(portValue);
    });
    Know("TOT:DATA\\? \\(@(\\d03)\\)", [=, this](const Words& w) {
        if (!isMultifunction(w[0].toInt()))
            Refuse();
        return Number(total);
    });
    Accept("SENS:TOT:TYPE READ,\\(@\\d03\\)");
    Accept("SENS:TOT:START \\(@\\d03\\)");
}

bool SwitchUnit::HasInput(int channel) const
{
    const auto card = cards.find(channel / 100);
    const int inputs = card == cards.end() ? 0 : card->second == "34901A" ? 22 : card->second == "34908A" ? 40 : 0;
    return channel % 100 >= 1 && channel % 100 <= inputs;
}

QByteArray SwitchUnit::Scan() const
{
    static const std::map<QString, QByteArray> units{
        {"VOLT", "VDC"}, {"VOLT:AC", "VAC"}, {"RESISTANCE", "OHM"}, {"FRESISTANCE", "OHM"},
        {"TEMP", "C"},   {"FREQ", "HZ"},     {"CURRENT:DC", "ADC"}, {"CURRENT:AC", "AAC"}};
    QByteArrayList readings;
    for (const int channel : m_scanList) {
        const auto function = m_functions.find(channel);
        QByteArray reading = ValueOf(channel);
        if (m_format.at("UNIT"))
            reading += ' ' + (function == m_functions.end() ? "VDC" : units.at(function->second));
        if (m_format.at("CHAN"))
            reading += ',' + QByteArray::number(channel);
        if (m_format.at("ALARM"))
            reading += ",0";
        readings += reading;
    }
    return readings.join(',');
}

// The multimeter

ScannerMultimeter::ScannerMultimeter()
{
    identification = "KEITHLEY INSTRUMENTS INC.,MODEL 2700,0822752,B02";
    const auto accept = [](const Words&) { return QByteArray(); };
    Know("\\*IDN\\?", [this](const Words&) { return identification; });
    Know("\\*OPT\\?", [this](const Words&) { return cards; });
    Know("\\*RST", [this](const Words&) {
        m_functions.clear();
        m_scanList.clear();
        m_scans = false;
        m_samples = 1;
        closedRelays.clear();
        return QByteArray();
    });
    Know("STAT:QUE\\?", [this](const Words&) {
        return m_errors > 0 ? (--m_errors, QByteArray("-113,\"Undefined header\"")) : QByteArray("0,\"No error\"");
    });
    Know("STAT:QUE:CLEAR", [this](const Words&) { return m_errors = 0, QByteArray(); });
    Know("SYSTEM:FRSWitch\\?", [this](const Words&) { return QByteArray::number(frontInputs); });
    for (const char* command : {"SYSTem:BEEPer OFF",
                                "UNIT:TEMP [CFK]",
                                "TRAC:CLE",
                                "INIT:CONT OFF",
                                "TRIG:SOUR (?:IMM|TIMER)",
                                "TRIG:COUN \\d+",
                                "TRIG:TIMER \\d+",
                                "TRIGGER:DELAY:AUTO (?:ON|OFF)",
                                "TRIGGER:DELAY [\\d.]+",
                                "DISPLAY:ENABLE (?:ON|OFF)",
                                "SYSTEM:(?:LOCAL|RWLOCK)",
                                "SYSTem:TST:TYPE RTCL",
                                "SYSTem:TSTamp:TYPE RTCL",
                                "SYSTem:TIME \\d\\d,\\d\\d,\\d\\d",
                                "SYSTem:DATE \\d{4},\\d\\d,\\d\\d",
                                "ROUT:SCAN:TSO IMM",
                                "INIT",
                                "TRACe:FEED:CONTrol NEXT",
                                "SENSE:(?:VOLT:[AD]C|CURR:[AD]C|F?RES|TEMP):AVER:(?:TCON REP|WIND [\\d.]+)",
                                "TRACe:TST:FORM ABS",
                                "SENS:DIG:DATA:FORMAT HEX,0",
                                "OUTPUT:DIGITAL:STATE [01],\\(@\\d1[1-4]\\)"})
        Accept(command);

    Know("SENSe?:FUNC(?:Tion)? '(VOLTage:[AD]C|F?RESISTANCE|TEMP|FREQ|CURRENT:[AD]C)',\\(@(\\d+)\\)",
         [this](const Words& w) {
             m_functions[w[1].toInt()] = w[0].toUpper();
             return QByteArray();
         });
    const QString cycles = "(?:0\\.00[25]|0\\.0[125]|0\\.[125]|1|2|5|10|20|50)";
    for (const QString& setting :
         {QString("(?:VOLTage:[AD]C|F?RESISTANCE|CURRENT:[AD]C):RANGe(?: [\\d.e+-]+|:AUTO ON)"),
          "(?:VOLTage:[AD]C|F?RESISTANCE|CURRENT:DC|TEMP):NPLC " + cycles,
          QString("(?:VOLT|CURRENT):AC:DET:BAND (?:3|30|300)"), QString("FRESISTANCE:(?:OCOM|DCIR) (?:ON|OFF)"),
          QString("TEMP:TRAN (?:FRTD|TC|THER)"), QString("TEMP:FRTD:TYPE (?:PT100|D100|F100|PT3916|PT385)"),
          QString("TEMP:TC:TYPE [BEJKNRST]"), QString("TEMP:THER (?:2252|5000|10000)"),
          QString("FREQ:THR:VOLT:RANGE (?:0\\.1|1|10|100|750)"), QString("FREQ:APER [\\d.]+"),
          QString("(?:VOLT:[AD]C|CURR:[AD]C|F?RES|TEMP):AVER:STAT ON")})
        Know("SENSe?:" + setting + ",\\(@(\\d+)\\)", [this](const Words& w) {
            if (!m_functions.contains(w[0].toInt()))
                Refuse();
            return QByteArray();
        });
    Accept("SENS:(?:VOLT:[AD]C|CURR:[AD]C|F?RES|TEMP):AVER:COUN \\d+");

    Know("ROUT:SCAN \\((@[\\d,:]+)\\)", [this](const Words& w) {
        m_scanList = ChannelsOf(w[0]);
        return QByteArray();
    });
    Know("ROUT:SCAN:LSEL (INT|NONE)", [this](const Words& w) { return m_scans = w[0] == "INT", QByteArray(); });
    Know("SAMP:COUNT? (\\d+)", [this](const Words& w) { return m_samples = w[0].toInt(), QByteArray(); });
    Know("FORMAT:ELEMENTS ([A-Z,]+)", [this](const Words& w) { return m_elements = w[0].split(','), QByteArray(); });
    Know("READ\\?", [this](const Words&) { return Read(); });

    Know("SENSE:TOT:TYPE (?:RRESET|READ),\\(@\\d25\\)", accept);
    Know("SENSE:TOT:EDGE (?:FALLING|RISING),\\(@\\d25\\)", accept);
    Know("SENSE:TOT:DATA\\? \\(@\\d25\\)", [this](const Words&) { return QByteArray::number(count); });
    Know("SENS:DIG:DATA:DWORD\\? \\(@\\d11\\)",
         [this](const Words&) { return "#H" + QByteArray::number(inputLines, 16); });
    Know("SENS:DIG:DATA:WORD\\? \\(@\\d11\\)",
         [this](const Words&) { return "#H" + QByteArray::number(inputLines & 0xFFFF, 16); });
    Know("SENS:DIG:DATA:BYTE\\? \\(@\\d1([13])\\)",
         [this](const Words& w) { return "#H" + QByteArray::number(inputLines >> (w[0] == "1" ? 0 : 16) & 0xFF, 16); });

    const auto switchRelays = [this](const Words& w) {
        if (m_scans)
            return Refuse(), QByteArray();
        for (const int relay : ChannelsOf(w[1]))
            w[0].toUpper() == "CLOSE" ? void(closedRelays.insert(relay)) : void(closedRelays.erase(relay));
        return QByteArray();
    };
    Know("ROUTE:MULTIPLE:(CLOSE|OPEN) \\((@[\\d,:]+)\\)", switchRelays);
    Know("CALC3:Force:STAT on", accept);
    Know("CALC3:Force:PATT (\\d+)", [this](const Words& w) { return pattern = w[0].toInt(), QByteArray(); });
    Know("OUTP:DIG:WORD (\\d+), \\(@(\\d21)\\)",
         [this](const Words& w) { return ports[w[1].toInt()] = w[0].toUInt(), QByteArray(); });
    Know("OUTPUT:DIGITAL:(?:BYTE|WORD|DWORD) #H([0-9A-F]+),\\(@(\\d1[1-4])\\)",
         [this](const Words& w) { return ports[w[1].toInt()] = w[0].toUInt(nullptr, 16), QByteArray(); });
    Know("OUTP:VOLT ([\\d.-]+),\\(@(\\d2[34])\\)", [this](const Words& w) {
        return ports[w[1].toInt()] = static_cast<std::uint32_t>(w[0].toDouble() * 1000), QByteArray();
    });

    Know("TRACE:FREE\\?", [this](const Words&) { return "100000," + QByteArray::number(buffer.size() * 16); });
    Know("TRACE:POINTS (\\d+)", [this](const Words& w) {
        if (w[0].toInt() > LongestBuffer)
            Refuse();
        else
            m_bufferSize = w[0].toInt();
        return QByteArray();
    });
    Know("TRACE:POINTS\\?", [this](const Words&) { return QByteArray::number(m_bufferSize); });
    Know("TRACE:POINTS:ACTUAL\\?", [this](const Words&) { return QByteArray::number(buffer.size()); });
    Know("TRACe:DATA:SEL\\? (\\d+),(\\d+)", [this](const Words& w) { return Stored(w[0].toInt(), w[1].toInt()); });
    Know("TRACE:TST:TYPE\\?", [](const Words&) { return QByteArray("RTCL"); });
    Know("TRACE:CLEAR", [this](const Words&) { return buffer.clear(), QByteArray(); });
    Know("STATUS:OPER:COND\\?", [](const Words&) { return QByteArray("1024"); });
}

QByteArray ScannerMultimeter::Read() const
{
    QByteArrayList readings;
    const std::vector<int> front{0};
    for (const int channel : frontInputs ? front : m_scanList) {
        if (!frontInputs && (!m_scans || std::ssize(m_scanList) != m_samples))
            return {};
        readings += ValueOf(channel) + (m_elements.contains("UNIT") ? "VDC" : "") + ',' +
                    QByteArray::number(channel).rightJustified(3, '0');
    }
    return readings.join(',');
}

QByteArray ScannerMultimeter::Stored(int first, int number) const
{
    QByteArrayList readings;
    for (int reading = first; reading < std::min<int>(first + number, buffer.size()); ++reading) {
        if (reading >= bufferStops)
            return {};
        const QByteArrayList parts = buffer[reading].split(';');
        readings += m_elements.contains("TST") ? parts.join(',') : parts[0] + ',' + parts[2];
    }
    return readings.join(',');
}
