#pragma once

#include "support/vxi11_server.h"

#include <QRegularExpression>

#include <bit>
#include <map>

/// A power meter with a choice of items, played from the description of its commands. It shares no code with the
/// driver, and notes what it does not know.
class PowerMeter {
public:
    QByteArray identification = "YOKOGAWA,760203,91K225898,F2.01";
    QByteArray options = "C7,G5,B5";
    bool littleEndian = false;
    bool sendsHeaders = true;
    /// Of the length in front of the values.
    int lengthDigits = 6;
    /// Of a WT1600, which lists its harmonics in place of the normal items.
    bool analysesHarmonics = false;
    QByteArrayList normalItems = {"URMS,1", "NONE", "IRMS,SIGM", "P,2"};
    QByteArrayList listItems = {"U,1", "NONE", "I,2"};
    std::vector<float> values = {230.5f, 0, 1.25f, 9.91e37f};
    /// Replaces the answers to requests for values.
    std::optional<QByteArray> forcedValues;

    QByteArrayList received; ///< All but queries.
    QByteArrayList unknown;
    std::mutex mutex;

    /// Answers one message without its line end. Only queries have an answer.
    QByteArray Answer(const QByteArray& message)
    {
        const std::scoped_lock lock(mutex);
        const QByteArray text = message.trimmed();
        const QByteArray command = text.toUpper();
        const std::map<QByteArray, QByteArray> texts = {
            {"*IDN?", identification}, {"*OPT?", options},           {":STATUS:ERROR?", "0,\"No error\""},
            {":STATUS:ERR?", "0"},     {":SYSTEM:SERIAL?", "91K22"}, {":HARMONICS:ORDER?", "1,3"}};
        if (texts.contains(command))
            return texts.at(command) + "\n";
        if (command == ":NUM?")
            return List(":NUMERIC:FORMAT FLOAT;NORMAL:NUMBER ", normalItems, m_normalCount, "");
        if (command == ":NUMERIC:LIST?")
            return List(":NUMERIC:LIST:NUMBER ", listItems, m_listCount, "ORDER 3;SELECT ALL;");
        if (command == ":HARM:STAT?")
            return ":HARMONICS:STATE " + QByteArray::number(analysesHarmonics) + "\n";
        if (command == ":NUMERIC:HARMONICS?" && analysesHarmonics)
            return List(":NUMERIC:HARMONICS:NUMBER ", listItems, m_listCount, "");
        if (command == ":NUMERIC:HARMONICS:NUMBER?")
            return ":NUMERIC:HARMONICS:NUMBER " + QByteArray::number(m_listCount) + "\n";
        if (command == ":NUM:HARM:VAL?" && analysesHarmonics)
            return forcedValues.value_or(Block(m_listCount, 1));
        if (command == "NUM:VAL?")
            return forcedValues.value_or(Block(m_normalCount, 1));
        if (command == ":NUM:LIST:VAL?")
            return forcedValues.value_or(Block(m_listCount, 2 + m_order));
        if (command == ":NUM:NUM?" || command == ":NUMERIC:NORMAL:NUMBER?")
            return ":NUMERIC:NORMAL:NUMBER " + QByteArray::number(m_normalCount) + "\n";
        if (command == ":NUMERIC:LIST:NUMBER?")
            return ":NUMERIC:LIST:NUMBER " + QByteArray::number(m_listCount) + "\n";
        Take(text, command);
        return {};
    }

    /// After this it sends its values as texts, until it is told otherwise.
    void SwitchOffAndOn()
    {
        const std::scoped_lock lock(mutex);
        m_sendsFloats = false;
    }

    QByteArrayList TakeReceived()
    {
        const std::scoped_lock lock(mutex);
        return std::exchange(received, {});
    }

private:
    void Take(const QByteArray& text, const QByteArray& command)
    {
        static const QRegularExpression known(
            "^(:NUM(ERIC)?:(NORMAL:)?(NUM|NUMBER) (?<normal>\\d+)|:NUM(ERIC)?:(LIST|HARM|HARMONICS):(NUM|NUMBER) (?<list>\\d+)"
            "|:HARMONICS:STAT (ON|OFF)|:NUMERIC:LIST:ORDER (?<order>\\d+)|:NUM:FORM FLOAT|:NUM:(LIST:)?CLEAR ALL|:HARMONICS1?:ORDER 1,\\d+"
            "|COMMUNICATE:(REMOTE|LOCKOUT) (ON|OFF)|:NUM(ERIC)?:(LIST:|HARM:)?ITEM\\d+ .+"
            "|:DISP:(NUM:NORMAL:|NORM:ITEM).+)$");
        const auto match = known.match(QString::fromLatin1(command));
        received += text;
        m_sendsFloats = m_sendsFloats || command == ":NUM:FORM FLOAT";
        if (command.startsWith(":HARMONICS:STAT "))
            analysesHarmonics = command.endsWith("ON");
        if (!match.hasMatch())
            unknown += text;
        for (auto [name, count] : {std::pair("normal", &m_normalCount), {"list", &m_listCount}, {"order", &m_order}}) {
            if (match.hasCaptured(name))
                *count = match.captured(name).toInt();
        }
    }

    QByteArray List(const QByteArray& head, const QByteArrayList& items, int count, const QByteArray& further) const
    {
        QByteArray list = head + QByteArray::number(count) + ";" + further;
        if (!sendsHeaders)
            list =
                further.isEmpty() ? "FLOAT;" + QByteArray::number(count) + ";" : QByteArray::number(count) + ";3;ALL;";
        for (int item = 0; item < count; ++item)
            list += (sendsHeaders ? "ITEM" + QByteArray::number(item + 1) + " " : QByteArray()) +
                    items.value(item, "NONE") + ";";
        list.back() = '\n';
        return list;
    }

    /// Of a list item the total is its number, and each further value is a tenth more.
    QByteArray Block(int items, int width) const
    {
        if (!m_sendsFloats)
            return "230.50E+00,NAN,1.25E+00\n";
        QByteArray data;
        for (int value = 0; value < items * width; ++value) {
            const float number = width > 1                    ? 1 + value / width + value % width * 0.1f
                                 : value < std::ssize(values) ? values[value]
                                                              : 0;
            const auto bits = std::bit_cast<quint32>(number);
            for (int byte = 0; byte < 4; ++byte)
                data += static_cast<char>(bits >> 8 * (littleEndian ? byte : 3 - byte));
        }
        return "#" + QByteArray::number(lengthDigits) +
               QByteArray::number(data.size()).rightJustified(lengthDigits, '0') + data + "\n";
    }

    bool m_sendsFloats = true;
    int m_normalCount = 15;
    int m_listCount = 1;
    int m_order = 100;
};

/// Behind the four-byte heads of its network connection: it asks for a login, and confirms what is no query.
class FramedMeter {
public:
    explicit FramedMeter(PowerMeter& meter) : m_meter(meter)
    {
        peer.greeting = Frame("username");
        Serve();
    }

    void Serve()
    {
        peer.Serve([this](const QByteArray& piece) { return Take(piece); }, "");
    }

    QByteArray password = "secret";
    std::atomic<bool> loggedIn = false;
    TcpPeer peer;

private:
    static QByteArray Frame(const QByteArray& text)
    {
        return QByteArray("\x80\0", 2) + static_cast<char>(text.size() >> 8) + static_cast<char>(text.size()) + text;
    }

    QByteArray Take(const QByteArray& piece)
    {
        if (peer.ConnectionCount() != std::exchange(m_connection, peer.ConnectionCount())) {
            m_input.clear();
            m_texts = 0;
        }
        m_input += piece;
        QByteArray output;
        while (m_input.size() >= 4) {
            const int size = static_cast<unsigned char>(m_input[2]) * 256 + static_cast<unsigned char>(m_input[3]);
            if (m_input.size() < 4 + size)
                break;
            const QByteArray text = m_input.mid(4, size);
            m_input.remove(0, 4 + size);
            if (const int step = m_texts++; step < 2) {
                loggedIn = step == 1 && text == password;
                if (step == 0 || loggedIn)
                    output += Frame("") + Frame(step == 0 ? "password" : "welcome");
            } else {
                output += Frame(m_meter.Answer(text));
            }
        }
        return output;
    }

    PowerMeter& m_meter;
    QByteArray m_input;
    int m_texts = 0;
    int m_connection = 0;
};
