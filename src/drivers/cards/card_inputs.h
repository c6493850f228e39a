#pragma once

// The inputs of cards in the scan records of an instrument: readings, totalizers and digital lines.

#include "drivers/cards/card_settings.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/scan_record.h"

/// The channel table, with the kinds of `CardInput::Kind`. A channel counts as skipped until `MarkAsMeasured`.
std::vector<DeviceChannelInfo> MakeCardChannelTable(std::span<const Card> cards);
void MarkAsMeasured(DeviceChannelInfo& channel, const QString& unit);

/// Whether the instrument's scan brings a value for it.
bool IsReading(const DeviceChannelInfo& channel);

/// What is no part of the instrument's scan has a question of its own: each totalizer, and the lines of digital ports.
struct CardQuery {
    static constexpr int LongestAnswer = 80;

    QByteArray command;
    int firstInput = 0;  ///< In the scan record.
    int lines = 0;       ///< 0: a totalizer.
    int counterBits = 0; ///< Of a totalizer.
};

/// For the inputs that the channel table has: the cards may have been changed since it was made.
std::vector<CardQuery> MakeCardQueries(std::span<const Card> cards, const std::vector<DeviceChannelInfo>& table);
/// Without a number in the answer, its inputs keep having no value.
void StoreCardAnswer(const CardQuery& query, QByteArrayView answer, ScanRecord record);

struct CardReading {
    QByteArrayView value; ///< The number, with its unit if the instrument adds that.
    QByteArrayView channel;
};
/// Takes the next one off "1.25E+00 VDC,101,..."; nothing at the end.
std::optional<CardReading> TakeCardReading(QByteArrayView& reply);
