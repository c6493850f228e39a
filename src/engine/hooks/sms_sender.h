#pragma once

#include "engine/hooks/action_log.h"
#include "engine/project/model/settings/alarm_action.h"

#include <optional>
#include <vector>

struct SmsOutcome {
    ActionLogStatus result = ActionLogStatus::Error;
    QString resultText = {}; ///< for the action log
    bool isNeeded = true;    ///< False: somebody has replied before its turn came, and nothing was sent.
};

/// An SMS to a further number, which is sent unless an earlier one replies in time.
struct SmsFollowUp {
    AlarmActionInfo action;
    double wait = 0; ///< seconds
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
    /// Alarm action thread, or once that has ended: those that wait for a reply.
    virtual std::vector<SmsFollowUp> FollowUps() { return {}; }
    /// Before the alarm action thread starts: goes on with those of the last run, and no others.
    virtual void ResumeFollowUps(const std::vector<SmsFollowUp>&) {}
};
