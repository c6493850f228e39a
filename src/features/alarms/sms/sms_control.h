#pragma once

#include "engine/devices/modem/modem_call.h"
#include "features/alarms/sms/sms_chains.h"
#include "features/alarms/sms/sms_reading.h"
#include "features/alarms/sms/sms_transfer.h"

#include <memory>

/// The SMS sender. The modem serves one SMS at a time, and between them the reading of replies once a minute.
/// `Init` and `Shutdown`: any thread. The rest: the alarm action thread.
class SMSControl final : public SmsSender {
public:
    bool Init(bool showErrors) override;
    /// Does nothing while a project runs.
    void Shutdown() override;
    std::optional<SmsOutcome> HandleAlarmAction(AlarmActionInfo& action, int queueIndex) override;
    bool Poll() override;
    std::vector<SmsFollowUp> FollowUps() override { return m_chains.PendingSteps(); }
    void ResumeFollowUps(const std::vector<SmsFollowUp>& steps) override { m_chains.Resume(steps); }

private:
    static bool ReceivesReplies();
    bool IsReadingDue() const;
    std::optional<SmsOutcome> Advance(AlarmActionInfo& action);
    /// Null when the service centre is to be dialled and no modem is set up.
    std::unique_ptr<SmsTransfer> BeginTransfer(AlarmActionInfo& action);

    std::unique_ptr<SmsTransfer> m_transfer;
    std::optional<SmsReading> m_reading;
    std::optional<double> m_lastReading; ///< on the steady clock
    SmsChains m_chains;
};
