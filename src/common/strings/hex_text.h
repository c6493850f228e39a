#pragma once

// Bytes and texts as hexadecimal digits, written in upper case and read in either. Texts go through the code page.
// Any thread.

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

#include <cstdint>
#include <optional>

QByteArray BytesToHex(QByteArrayView bytes);
/// One byte for each pair, and one for an odd last digit. A pair that is no number gives 0.
QByteArray HexToBytes(QByteArrayView hex);
/// Whether it is nothing but pairs of digits.
bool IsWholeHexBytes(QByteArrayView hex);

QByteArray TextToHex(const QString& text);
/// An odd last digit is ignored.
QString HexToText(QByteArrayView hex);

/// Turns "#0D0A#" into those bytes and "##" into '#'. Returns the number of escapes of the first kind.
int DecodeHexEscapes(QByteArray& buffer);

/// The stored form of a text field that should not be readable at a glance: its bytes, shifted by a key taken from
/// their CRC, and that CRC. This is no encryption, and a damaged form gives a damaged text without an error.
QByteArray ScrambleToHex(const QString& text);
QString UnscrambleFromHex(QByteArrayView stored);
QByteArray ScrambleBytesToHex(QByteArrayView bytes);
QByteArray UnscrambleBytesFromHex(QByteArrayView stored);
/// The 8-bit sum of the bytes, but never 0.
std::uint8_t ScrambleKeyByte(QByteArrayView bytes);

/// Empty for a file that is missing, unreadable or has no bytes.
std::optional<QByteArray> LoadFileAsHex(const QString& fileName);
bool SaveHexAsFile(QByteArrayView hex, const QString& fileName);
