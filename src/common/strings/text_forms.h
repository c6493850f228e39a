#pragma once

#include <QString>

#include <cstdint>

/// The letters of the set bits, 'A' for bit 0.
QString FormatDriveLetters(std::uint32_t mask);
/// The index that a name such as "CH12" stands for; 0 for a text without a digit.
int ParseFirstNumberMinusOne(QStringView text);
