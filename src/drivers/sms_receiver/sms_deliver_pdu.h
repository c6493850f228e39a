#pragma once

#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>

#include <optional>

/// A received short message, as a modem in PDU mode lists it.
struct SMSDeliverPdu {
    QString serviceCentre;
    QString sender;
    TimeValue time = 0;    ///< When the service centre got it, by that one's clock.
    TimeValue utcTime = 0; ///< The same without its time zone, which summer time changes.
    QString text;          ///< Without the letters that the alphabet of short messages has in other places than ASCII.

    /// Nothing for digits that are cut short or say something impossible, nor for a message in another alphabet.
    static std::optional<SMSDeliverPdu> Decode(QByteArrayView hexadecimal);
};
