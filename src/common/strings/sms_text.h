#pragma once

// Texts of short messages. Any thread.

#include "common/time/time_value.h"

#include <QByteArrayView>
#include <QString>

struct SmsMessageInfo {
    QString serviceCentre;
    QString sender;
    TimeValue time = 0;
    QString text;
};

/// Gives the German letters their codes in the GSM default alphabet; the degree sign becomes '?'.
[[nodiscard]] QString ToGsmAlphabet(QString text);

/// Decodes a received 7-bit message from its hexadecimal form. A short one gives the fields that it holds.
SmsMessageInfo DecodeSmsPdu(QByteArrayView pdu);
