#pragma once

class QString;

/// Appends one event log to another under a single CRC trailer. A missing source adds nothing; a failure leaves the
/// target as it was. Any thread.
bool AppendEventLogFile(const QString& target, const QString& source);
