#pragma once

#include <QStringList>

#include <optional>

/// Answers "--help" and "--version", and refuses a command line on which the program would not do what was meant.
/// Gives the exit status then, and nothing when the program is to start. Needs no display and writes no file.
std::optional<int> AnswerCommandLine(const QStringList& arguments);
