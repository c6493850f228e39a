#pragma once

#include "features/alarms/sms/gsm_modem.h"
#include "features/alarms/sms/sms_transfer.h"

/// Sends to the action's current number through a GSM modem in text mode.
class GsmTransfer final : public SmsTransfer {
public:
    using SmsTransfer::SmsTransfer;

    std::optional<SmsOutcome> Advance(const AlarmActionInfo& action) override;

private:
    enum class Step {
        Open,
        EchoOff,
        TextMode,
        Prompt,
        Result
    };

    std::optional<SmsOutcome> Open();
    void AwaitEchoOff();
    void AwaitTextMode(const AlarmActionInfo& action);
    std::optional<SmsOutcome> AwaitPrompt(const AlarmActionInfo& action);
    std::optional<SmsOutcome> AwaitResult(const AlarmActionInfo& action);
    std::optional<SmsOutcome> FailOnError(const QByteArray& replies);
    /// The replies so far. What has just come is traced, so that an unexpected answer can be seen.
    const QByteArray& Collect(const char* traceName);
    void Send(const QByteArray& command, Step next);
    std::optional<SmsOutcome> Fail(const QString& resultText = {});

    GsmModem m_modem;
    Step m_step = Step::Open;
    qsizetype m_tracedBytes = 0;
};
