#pragma once

// The dialogue that prepares an instrument for its scans. It waits, so it belongs to a dialog, a start or a job.

#include "drivers/cards/card_family.h"

#include <stop_token>

/// Commands go out with CR LF and into the trace. A driver with a transport of its own replaces the first two.
class CardSetup {
public:
    /// The device is open and selected. With `stop`, waits end early.
    explicit CardSetup(int deviceIndex, std::stop_token stop = {}) : index(deviceIndex), m_stop(std::move(stop)) {}
    virtual ~CardSetup() = default;

    virtual void Send(const QByteArray& command);
    /// One line, without its end; nothing after the time-out.
    virtual std::optional<QByteArray> ReadLine(int longest = 200);
    std::optional<QByteArray> Ask(const QByteArray& query, int longest = 200);
    /// False when it was stopped.
    bool Wait(double seconds);
    bool IsStopped() const { return m_stop.stop_requested(); }

    /// Sets up all measured channels, with `statusQuery` after each. False when one of those gets no answer.
    bool SetUpChannels(const CardFamily& family, std::span<const Card> cards, const QByteArray& unit,
                       const QByteArray& statusQuery);
    /// Some channel integrates so long that the instrument needs more time for everything.
    bool HasSlowChannel() const { return m_hasSlowChannel; }

    const int index;

protected:
    virtual void TakeStatus(const QByteArray& /*reply*/) {}

private:
    const std::stop_token m_stop;
    bool m_hasSlowChannel = false;
};
