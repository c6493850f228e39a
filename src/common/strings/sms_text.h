#pragma once

// Texts of short messages. Any thread.

#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>

struct SmsMessageInfo {
    QString serviceCentre;
    QString sender;
    TimeValue time = 0;
    QString text;
};

/// The text in the codes of the GSM default alphabet, one for each letter. What that lacks, or a modem takes for a
/// command, becomes a letter that is like it, or '?'.
QByteArray ToGsmAlphabet(const QString& text);

/// Decodes a received 7-bit message from its hexadecimal form. A short one gives the fields that it holds.
SmsMessageInfo DecodeSmsPdu(QByteArrayView pdu);
