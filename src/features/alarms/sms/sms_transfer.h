#pragma once

#include "engine/hooks/sms_sender.h"
#include "engine/settings/program/base_config_info.h"

/// The sending of one SMS, with its tries. It holds the modem for as long as it lives. One thread at a time.
class SmsTransfer {
public:
    explicit SmsTransfer(SmsSettings settings) : m_settings(std::move(settings)) {}
    virtual ~SmsTransfer() = default;

    /// One step, which waits for no answer. Empty until the SMS is sent or has finally failed.
    virtual std::optional<SmsOutcome> Advance(const AlarmActionInfo& action) = 0;

protected:
    const SmsSettings& Setup() const { return m_settings; }
    void RestartStepTime();
    double SecondsInStep() const;

    bool IsTryDue() const;
    /// Gives the failure back when no try is left; otherwise begins the wait for the next.
    std::optional<SmsOutcome> FailTry(SmsOutcome failure);
    void CountTriesAnew() { m_failedTries = 0; }

private:
    SmsSettings m_settings;
    int m_failedTries = 0;
    // On the steady clock.
    double m_stepStart = 0;
    double m_nextTry = 0;
};

/// The number of an entry "number;minutes", without what could end a command or a field.
QByteArray SmsEntryNumber(const QString& entry);
/// The first entry behind `index` that is not empty.
std::optional<int> FindNextSmsNumber(const AlarmActionInfo& action, int index);
