#pragma once

#include <atomic>

enum class SmsState : int {
    Idle = 0,
    Starting = 1,
    Connecting = 2,
    CallAborted = 3,
    Sending = 4,
    Sent = 6,
    Failed = 7
};
enum class EmailState : int {
    Idle = 0,
    Starting = 1,
    Sending = 2,
    Sent = 5,
    Failed = 6
};

/// What the senders are doing, for the status bar. Any thread.
struct NotificationStatus {
    std::atomic<SmsState> sms = SmsState::Idle;
    std::atomic<EmailState> email = EmailState::Idle;
    std::atomic<bool> centralServerError = false;
};

inline NotificationStatus& TheNotificationStatus()
{
    static NotificationStatus status;
    return status;
}
