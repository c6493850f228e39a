#pragma once

#include <QString>

/// Writes a line into a file of that name and removes it again. False also when the disk is full. Any thread.
bool CanWriteTestFile(const QString& path);
