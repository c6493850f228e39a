#pragma once

// Tries out settings that need not be in effect yet. Both wait for the result and return it as a text for the user.

#include <QString>

#include <optional>

struct EmailSettings;
struct SmsSettings;

/// Through the GSM modem, with a sender of its own. Nothing when the user has cancelled the wait.
std::optional<QString> SendTestSms(const SmsSettings& settings, const QString& number);
QString SendTestEmail(const EmailSettings& settings, const QString& recipient);
