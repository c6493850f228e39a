#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

// Small values that belong to the user rather than to a working folder, kept in the user's configuration folder.
// A key path is made of names separated by backslashes. Any thread.

std::optional<QByteArray> ReadRegistryValue(const QString& keyPath, const QString& valueName);
bool WriteRegistryValue(const QString& keyPath, const QString& valueName, const QByteArray& value);
