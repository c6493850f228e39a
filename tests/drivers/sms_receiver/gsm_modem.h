#pragma once

#include "common/time/time_value.h"
#include "support/child_process.h"

#include <QList>

#include <utility>

/// Makes messages with an encoder that is not ours.
class MessageEncoder {
public:
    QByteArray Encode(const QString& sender, const QString& text, TimeValue time)
    {
        const TimeFields fields = SplitTimeValue(time);
        const QStringList line{sender,
                               text,
                               QString::number(fields.year),
                               QString::number(fields.month),
                               QString::number(fields.day),
                               QString::number(fields.hour),
                               QString::number(fields.minute),
                               QString::number(fields.second)};
        m_python.Process().write(line.join('|').toUtf8() + '\n');
        return m_python.ReadLine();
    }

private:
    ChildProcess m_python{ChildProcess::Python, {"-u", "-c", R"(
import datetime, gammu, sys
for line in sys.stdin:
    sender, text, *time = line.rstrip('\n').split('|')
    time = datetime.datetime(*map(int, time))
    message = {'SMSC': {'Number': '+491710760000'}, 'Number': sender, 'Text': text, 'DateTime': time,
               'SMSCDateTime': time, 'Coding': 'Default_No_Compression', 'Class': -1, 'Type': 'Deliver',
               'State': 'UnRead', 'Folder': 0, 'Location': 0, 'InboxFolder': 1, 'DeliveryStatus': 0,
               'ReplyViaSameSMSC': 0, 'MessageReference': 0, 'RejectDuplicates': 0, 'ReplaceMessage': 0,
               'Memory': 'SM', 'Name': '', 'UDH': {'Type': 'NoUDH', 'Text': b''}}
    print(gammu.EncodePDU(message, 'Deliver').hex().upper())
)"}};
};

/// A GSM modem that keeps received messages.
class GsmModem {
public:
    struct Message {
        QByteArray pdu;
        bool read = false;
    };

    QList<Message> messages;
    QByteArray simState = "OK";
    QByteArray comesMeanwhile; ///< Arrives between the list and the deletion.
    QByteArray comesAtStart;   ///< Arrives once all messages have been deleted.
    QByteArrayList unknown;

    QByteArray Answer(const QByteArray& line)
    {
        const QByteArray command = line.trimmed();
        const QByteArray echo = m_echoes ? line : QByteArray();
        return echo + Obey(command);
    }

private:
    QByteArray Obey(const QByteArray& command)
    {
        if (command == "ATE0") {
            m_echoes = false;
            return "\r\nOK\r\n";
        }
        if (command == "AT+CMGF=0")
            return "\r\n" + simState + "\r\n";
        if (command == "AT+CMGL=4") {
            QByteArray list = "\r\n";
            for (qsizetype i = 0; i < messages.size(); ++i) {
                list += "+CMGL: " + QByteArray::number(i + 1) + ",0,,30\r\n" + messages[i].pdu + "\r\n";
                messages[i].read = true;
            }
            // Some report by themselves how much they have sent.
            list += "^DSFLOWRPT:" + QByteArray::number(++m_reports).rightJustified(8, '0') + ",00000000,00000000\r\n";
            list += "\r\nOK\r\n";
            if (!comesMeanwhile.isEmpty()) {
                messages.append({std::exchange(comesMeanwhile, {})});
                list += "\r\n+CMTI: \"SM\",1\r\n\r\n^RSSI:18\r\n";
            }
            return list;
        }
        if (command == "AT+CMGD=0,3" || command == "AT+CMGD=0,4") {
            messages.removeIf([&](const Message& message) { return message.read || command.endsWith('4'); });
            if (command.endsWith('4') && !comesAtStart.isEmpty())
                messages.append({comesAtStart});
            return "\r\nOK\r\n";
        }
        unknown += command;
        return "\r\nERROR\r\n";
    }

    bool m_echoes = true;
    int m_reports = 0;
};
