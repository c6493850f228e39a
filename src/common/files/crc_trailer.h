#pragma once

#include "platform/atomic_file.h"

#include <QByteArray>
#include <QString>

// The 14 bytes that end the program's protected text files: FF 01 55 C8, '0', the CRC-16 of everything before them
// as eight hexadecimal digits, LF. Readers also know an old form: four hexadecimal digits and nothing else.
// Any thread; callers keep two threads off the same file. Nothing here shows a message.

inline constexpr int CrcTrailerSize = 14;

/// An empty or missing file passes all but Strict.
enum class CrcCheck {
    Full = 0,     ///< the trailer, or else the old form, must match
    Tolerant = 1, ///< a file without trailer passes
    Presence = 2, ///< the trailer must be there but is not compared
    Strict = 4,   ///< the trailer must be there and match
};

/// Whether the hexadecimal digits are the CRC-16 of the content.
bool CrcMatches(QByteArrayView content, QByteArrayView digits);
QByteArray MakeCrcTrailer(QByteArrayView content);
/// True when the bytes begin with the marker.
bool IsCrcMarker(QByteArrayView bytes);
bool HasCrcTrailer(QByteArrayView buffer);
void StripCrcTrailerFromBuffer(QByteArray& buffer);
bool VerifyBufferCrc(QByteArrayView buffer, CrcCheck check);

bool VerifyFileCrc(const QString& path, CrcCheck check);
/// An empty or missing file is left alone. False when reading or writing failed.
bool AppendFileCrc(const QString& path, bool onlyIfMissing);
/// Without `keepOldForm`, a file that has no trailer loses its last four bytes.
void StripFileCrc(const QString& path, bool keepOldForm);
/// Appends under a renewed trailer. A failure leaves the file as it was.
bool AppendToCrcFile(const QString& path, QByteArrayView data);
/// The same at a cost that does not grow with the file. One that was altered keeps its wrong checksum.
bool ExtendCrcFile(const QString& path, QByteArrayView data);
/// Replaces the file atomically once the new content has been read back. Three attempts. Writing no bytes at all
/// empties the file but counts as a failure.
bool WriteFileWithCrc(const QString& path, QByteArrayView data, bool withTrailer,
                      platform::FileAccess access = platform::FileAccess::Keep);
