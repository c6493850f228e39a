#pragma once

#include "features/alarms/sms/gsm_modem.h"

#include <deque>

class SmsChains;

/// One look at the GSM modem's received messages: each is logged, may end a chain, and is deleted. It holds the modem
/// for as long as it lives. One thread at a time.
class SmsReading {
public:
    /// False when the modem's port cannot be opened.
    bool Begin(const SmsSettings& settings);
    /// One step, which waits for no answer. True at the end, or when the time is over.
    bool Advance(SmsChains& chains);

private:
    enum class Step {
        TextMode,
        List,
        Delete
    };

    void TakeMessages(const QByteArray& list, SmsChains& chains);

    GsmModem m_modem;
    Step m_step = Step::TextMode;
    double m_start = 0;
    std::deque<int> m_toDelete;
};
