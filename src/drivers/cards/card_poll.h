#pragma once

#include "drivers/cards/card_inputs.h"
#include "drivers/kit/stepped_poll.h"

/// The poll of an instrument whose records hold the inputs of its cards: all readings in one reply, then each totalizer
/// and digital port by its query. A card that does not answer costs only its own values. Measurement thread.
class CardPoll : public SteppedPoll {
public:
    /// An overflow is reported as 9.9E37.
    static constexpr double Overflow = 1e30;

protected:
    using SteppedPoll::SteppedPoll;

    virtual std::span<const Card> CardsOf(const DriverCall& call) const = 0;
    /// How long the instrument took for its trial scan. A longer one since then counts in its place.
    virtual double TrialScanSeconds(const DriverCall& call) const = 0;
    /// For so many readings.
    virtual Request MakeScanRequest(const DriverCall& call, int readings) = 0;
    /// `Taken` when all is there.
    virtual Reply TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record) = 0;

    /// Hands the values of a reply with their channels (`TakeCardReading`) to `store`, with their places in the record.
    /// False when there is none.
    static bool TakeNamedReadings(const DriverCall& call, QByteArrayView line, ScanRecord record,
                                  void (*store)(ScanRecord record, int channel, double value));
    double ScanSeconds(const DriverCall& call) const { return std::max(TrialScanSeconds(call), m_longestScan); }

private:
    Request MakeRequest(const DriverCall& call, int number) final;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) final;

    double m_longestScan = 0; ///< Seconds.
    double m_scanStart = 0;
    int m_readings = 0;
    std::vector<CardQuery> m_queries;
    QByteArray m_command;
};
