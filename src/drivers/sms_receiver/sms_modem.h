#pragma once

#include <QByteArray>

#include <optional>

// Whoever calls these has the device selected. They wait for replies.

/// Whether a line ends the modem's answer to a command.
bool IsFinalSMSLine(QByteArrayView line);
/// The line that ends the answer; nothing when none came.
std::optional<QByteArray> AskSMSModem(int index, const QByteArray& command);
/// Messages come as hexadecimal digits then. The line that ends the last answer.
std::optional<QByteArray> PrepareSMSModem(int index);
