#pragma once

#include "engine/devices/modem/modem_call.h"
#include "engine/devices/ports/xcom.h"
#include "features/alarms/sms/sms_transfer.h"

/// Dials the SMS service centre and submits the message by UCP or TAP.
class LineTransfer final : public SmsTransfer {
public:
    /// Without a modem the SMS fails at once.
    LineTransfer(SmsSettings settings, std::optional<int> modemId)
        : SmsTransfer(std::move(settings)), m_modemId(modemId)
    {
    }
    ~LineTransfer() override { CloseConnection(); }

    std::optional<SmsOutcome> Advance(const AlarmActionInfo& action) override;

private:
    enum class Step {
        Dial,
        AwaitCall,
        TapPrompt,
        TapGoAhead,
        Send,
        Answer,
        UcpNotification
    };

    std::optional<SmsOutcome> Dial();
    std::optional<SmsOutcome> AwaitCall();
    std::optional<SmsOutcome> LogOn();
    void SendToServiceCenter(const AlarmActionInfo& action);
    std::optional<SmsOutcome> AwaitAnswer(const AlarmActionInfo& action);
    std::optional<SmsOutcome> TakeTapAnswer();
    std::optional<SmsOutcome> TakeUcpAnswer();
    std::optional<SmsOutcome> TakeUcpNotification(const AlarmActionInfo& action);

    /// Reads what has arrived. False when the call has ended or the step has taken too long.
    bool Receive(double limitSeconds);
    void Send(const QByteArray& bytes, Step next);
    std::optional<SmsOutcome> AbortTry(SmsOutcome failure = {});
    void CloseConnection();

    std::optional<int> m_modemId;
    Step m_step = Step::Dial;
    int m_numberIndex = 0;
    QByteArray m_replyBuffer;
    std::atomic<CallState> m_lineStatus = CallState::Dialing; ///< set by the call's thread
    std::unique_ptr<ModemCall> m_call;
    XCom m_line;
};
