#pragma once

#include "engine/hooks/sms_sender.h"

#include <map>
#include <vector>

/// An SMS action with several numbers goes to one after the other, until one of them replies with the chain's code.
/// In a queued action `option` is that code and `outputIndex` the number being served. One thread at a time.
class SmsChains {
public:
    /// Gives a new action its code, if it has a further number.
    void Begin(AlarmActionInfo& action);
    /// Takes the code from an action whose chain has been acknowledged.
    void DropEndedCode(AlarmActionInfo& action) const;
    /// Whether the action is for a further number of a chain that has been acknowledged.
    bool IsOver(const AlarmActionInfo& action) const;
    /// After an SMS has ended. Once one has failed, no later number of its chain waits.
    void QueueNextNumber(AlarmActionInfo action, bool failed);
    /// Hands the steps whose wait is over at that time, on the steady clock, to the alarm action queue.
    void ReleaseSteps(double time);
    bool HasPendingSteps() const { return !m_smsPendingChains.empty(); }
    std::vector<SmsFollowUp> PendingSteps() const;
    /// Takes up the steps of an earlier run of the program, whose codes are still good.
    void Resume(const std::vector<SmsFollowUp>& steps);
    /// Ends the chain whose code the text begins with, if the sender is one of its numbers.
    void Acknowledge(const QString& sender, const QString& text);

private:
    struct PendingStep {
        AlarmActionInfo action;
        double dueTime = 0; ///< on the steady clock
    };

    std::uint16_t m_smsCodeCounter = 1234;
    std::map<int, std::array<QString, SmsNumberCount>> m_numbersByCode;
    std::vector<PendingStep> m_smsPendingChains;
};
