#include "support/m300_instrument.h"

#include <QRegularExpression>

namespace {

const std::map<int, int> InputsOfModule = {{3120, 20}, {3132, 32}, {3164, 64}, {3232, 32}, {3264, 64}};

/// How a channel is set up, without the leading colon. The function comes first.
const QStringList Settings = {
    "SENSe:VOLTage:(AC|DC):RANGe(:AUTO ON| 0\\.2| 2| 20| 200| 300)",
    "SENSe:VOLTage:DC:NPLC N",
    "SENSe:VOLT:AC:BAND (3|20|200)",
    "SENSe:F?RESISTANCE:RANGe(:AUTO ON| 200| 2000| 20000| 200000| 1000000| 10000000| 100000000)",
    "SENSe:F?RESISTANCE:NPLC N",
    "SENSe:F?RESISTANCE:OCOM (ON|OFF)",
    "SENSE:TEMP:TRAN:TYPE (RTD|FRTD|TC|THER)",
    "TEMP:TRAN:F?RTD:TYPE (85|89|91|92)",
    "TEMP:TRAN:F?RTD:OCOM (ON|OFF)",
    "TEMP:TRAN:TC:TYPE [BEJKNRST]",
    "TEMP:TRAN:THER:TYPE (2200|5000|10000)",
    "TEMP:NPLC N",
    "SENS:FREQ:VOLT:RANG (0\\.2|2|20|200|300)",
    "SENS:FREQ:RANGE:LOW (3|20|200)",
};

} // namespace

M300Instrument::State M300Instrument::TakeState()
{
    const std::scoped_lock lock(m_mutex);
    State state = m_state;
    m_state.log.clear();
    return state;
}

QByteArray M300Instrument::Answer(const QByteArray& message)
{
    const std::scoped_lock lock(m_mutex);
    QByteArray answers;
    for (const QByteArray& line : message.split('\n')) {
        const QByteArray command = line.trimmed();
        if (command.isEmpty())
            continue;
        m_state.log += command;
        const std::optional<QByteArray> answer = Execute(QString::fromLatin1(command));
        if (!answer)
            m_state.refused += command;
        else if (!answer->isEmpty())
            answers += *answer + '\n';
    }
    return answers;
}

/// Nothing for a command that the instrument does not take.
std::optional<QByteArray> M300Instrument::Execute(const QString& command)
{
    const QByteArray done = "";
    QRegularExpressionMatch match;
    const auto is = [&](const char* pattern) {
        match = QRegularExpression(QRegularExpression::anchoredPattern(pattern)).match(command);
        return match.hasMatch();
    };
    const auto take = [&](bool accepted) { return accepted ? std::optional(done) : std::nullopt; };
    if (is("\\*IDN\\?"))
        return "RIGOL TECHNOLOGIES,M300,M3T1234,04.02";
    if (is("\\*RST")) {
        ++m_state.resets;
        m_functions.clear();
        m_scan.clear();
        m_format.clear();
        m_isArmed = m_isTriggered = false;
        return done;
    }
    if (is("STAT:QUES\\?"))
        return "0";
    if (is("SYSTEM:CTYPE\\? ([1-5])00")) {
        const auto module = modules.find(match.captured(1).toInt());
        return module == modules.end() ? "RIGOL TECHNOLOGIES,0,0,0"
                                       : "RIGOL TECHNOLOGIES,MC" + QByteArray::number(module->second) + ",M3,01.00";
    }
    if (is("SYSTem:UTILITY:BEEPer:STATe OFF|TRIG:COUN 1|TRIG:SOUR BUS|SYSTEM:LOCAL"))
        return done;
    if (is("SYSTEM:RWLOCK (ON|OFF)"))
        return m_state.isLocked = match.captured(1) == "ON", done;
    if (is("FORMAT:READING:(CHANNEL|TIME|UNIT) (ON|OFF)"))
        return m_format[match.captured(1)] = match.captured(2) == "ON", done;
    if (is("ROUT:SCAN \\(@(.*)\\)"))
        return take(SelectScan(match.captured(1)));
    if (is("INIT"))
        return take(m_isArmed = !m_scan.empty());
    if (is("\\*TRG"))
        return take(m_isTriggered = m_isArmed);
    if (is("FETCH\\?"))
        return m_isTriggered ? std::optional(Fetch()) : std::nullopt;
    if (is("SENSE:TOT:DATA\\? \\(@225\\)"))
        return QByteArray::number(counter);
    return take(SetUp(command));
}

bool M300Instrument::SetUp(QString command)
{
    if (command.startsWith(':'))
        command.remove(0, 1);
    const QRegularExpressionMatch parts = QRegularExpression("^(.*),\\(@(\\d+)\\)$").match(command);
    const int channel = parts.captured(2).toInt();
    if (!IsInput(channel))
        return false;
    const QString setting = parts.captured(1);
    if (const auto function =
            QRegularExpression("^SENSe:FUNCTion '(VOLTage:DC|VOLTage:AC|F?RESISTANCE|TEMP|FREQ)'$").match(setting);
        function.hasMatch()) {
        m_functions[channel] = function.captured(1);
        return true;
    }
    if (!m_functions.contains(channel))
        return false;
    if (const auto unit = QRegularExpression("^UNIT:TEMP ([CFK])$").match(setting); unit.hasMatch()) {
        m_units[channel] = unit.captured(1);
        return m_functions[channel] == "TEMP";
    }
    return std::ranges::any_of(Settings, [&setting](QString pattern) {
        pattern.replace(" N", " (0\\.02|0\\.2|1|2|10|20|100|200)");
        return QRegularExpression(QRegularExpression::anchoredPattern(pattern)).match(setting).hasMatch();
    });
}

bool M300Instrument::SelectScan(const QString& list)
{
    m_scan.clear();
    for (const QString& item : list.split(',')) {
        for (int channel = item.section(':', 0, 0).toInt(); channel <= item.section(':', -1).toInt(); ++channel) {
            if (!IsInput(channel) || !m_functions.contains(channel))
                return false;
            m_scan.push_back(channel);
        }
    }
    return true;
}

QByteArray M300Instrument::Fetch() const
{
    const std::map<QString, QByteArray> units = {
        {"VOLTage:DC", "VDC"}, {"VOLTage:AC", "VAC"}, {"RESISTANCE", "OHM"}, {"FRESISTANCE", "OHM"}, {"FREQ", "HZ"}};
    const auto isOn = [this](const char* element) {
        const auto found = m_format.find(element);
        return found != m_format.end() && found->second;
    };
    QByteArrayList readings;
    for (const int channel : m_scan) {
        const auto value = values.find(channel);
        QByteArray reading = QByteArray::number(value == values.end() ? channel : value->second, 'E', 8);
        const QString& function = m_functions.at(channel);
        if (isOn("UNIT"))
            reading += ' ' + (function == "TEMP" ? m_units.at(channel).toLatin1() : units.at(function));
        if (isOn("CHANNEL"))
            reading += ',' + QByteArray::number(channel);
        readings += reading;
    }
    return readings.join(',');
}

bool M300Instrument::IsInput(int channel) const
{
    const auto module = modules.find(channel / 100);
    const auto inputs = module == modules.end() ? InputsOfModule.end() : InputsOfModule.find(module->second);
    return inputs != InputsOfModule.end() && channel % 100 >= 1 && channel % 100 <= inputs->second;
}
