#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <cstdint>

enum class ActionLogKind : std::uint8_t {
    Sms = 0,
    Email = 1,
    SmsRead = 2,
};

/// How an SMS or an e-mail ended. From 3 on the meaning depends on the kind.
enum class ActionLogStatus : std::uint8_t {
    Sent = 0,
    Error = 1,
    NoConnection = 2,

    SmsModemError = 3,
    SmsReceived = 4,

    EmailRecipientRefused = 3,
    EmailAuthenticationFailed = 4,
    EmailSenderRefused = 5,
};

struct ActionLogRecord {
    ActionLogKind kind = ActionLogKind::Sms;
    ActionLogStatus status = ActionLogStatus::Sent;
    TimeValue time = 0;
    QString source = {}; ///< who caused it, such as a project's name
    QString message = {};
};

/// The monthly record of the messages that were sent and received. Any thread.
class ActionLog {
public:
    virtual ~ActionLog() = default;

    virtual void SaveAlarmActionLog(const ActionLogRecord&) {}
};
