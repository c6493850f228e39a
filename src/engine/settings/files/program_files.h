#pragma once

#include <QString>

/// Whether the program keeps its settings, users, records or logs there, which nobody is to write over. Takes a native
/// path. Any thread.
bool IsProgramFile(const QString& path);
