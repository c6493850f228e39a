#pragma once

#include "engine/hooks/action_log.h"

#include <optional>

struct AlarmActionInfo;

struct SmsOutcome {
    ActionLogStatus result = ActionLogStatus::Error;
    QString resultText = {}; ///< for the action log
};

/// Sends the SMS of alarm actions through the modem of the settings. Unconnected, there is no modem.
class SmsSender {
public:
    virtual ~SmsSender() = default;

    /// Makes the modem ready unless it is; called before a project with SMS actions starts.
    virtual bool Init(bool /*showErrors*/) { return false; }
    virtual void Shutdown() {}

    /// Alarm action thread: takes a queued action one step further. Empty until the action is finished.
    virtual std::optional<SmsOutcome> HandleAlarmAction(AlarmActionInfo& /*action*/, int /*queueIndex*/)
    {
        return SmsOutcome{ActionLogStatus::SmsModemError};
    }
    /// Alarm action thread, after each pass: looks for received messages. False while there is nothing to look for.
    virtual bool Poll() { return false; }
    /// Once the alarm action thread has ended: queues the SMS to further numbers, which waited for a reply.
    virtual void QueueFollowUps() {}
};
