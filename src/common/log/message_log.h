#pragma once

#include <QString>
#include <QStringList>

// Collects what ShowMessage told the user, so that a long operation can pass it on: clear the log, switch it on, run
// the operation, read it and switch it off. Any thread.

void SetMessageLogging(bool on);
void ClearMessageLog();
QStringList GetMessageLog();

/// Adds the text as it is, while logging is on.
void AddMessageLogText(const QString& text);
/// The same for the `CollectedMessages`, which are always on. Only on the user-interface thread.
void CollectMessage(const QString& text);
/// Adds 0x01, the number, 0x02, the text and a line feed, while logging is on and the number is not 0.
void AddMessageLogEntry(const QString& text, int number);

struct NumberedText {
    QString text;
    int number = 0; ///< 0 for a plain entry
};

/// Takes an entry of the log apart.
NumberedText SplitNumberedText(const QString& entry);
