#pragma once

#include <QString>

// Standard error, which systemd keeps in its journal. Any thread.

/// One line, behind the program's name.
void WriteStandardError(const QString& text);
/// The same, but only in the service. Messages, questions that nobody can answer, program messages and the lines of
/// the program log come here by themselves.
void WriteJournal(const QString& text);
