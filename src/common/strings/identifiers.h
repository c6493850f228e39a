#pragma once

// The stored texts of GUIDs and IPv4 addresses. Any thread.

#include <QString>
#include <QUuid>

#include <cstdint>

/// Eleven hexadecimal numbers without leading zeros, joined by '-'. This is not QUuid's own text form.
QString FormatGuid(const QUuid& guid);
/// Missing parts are 0.
QUuid ParseGuid(QStringView text);

/// The first number of the text is the most significant byte.
QString FormatIpAddress(std::uint32_t address);
std::uint32_t ParseIpAddress(QStringView text);
