#pragma once

// The payload of remote frames: the plain length as 8 little-endian bytes, then an LZO1X-1 stream. Any thread.

#include <QByteArray>
#include <QByteArrayView>

#include <optional>

std::optional<QByteArray> CompressBuffer(QByteArrayView source);
/// Safe for bytes from a peer. Empty unless the stream is sound and has exactly the length that its header names.
std::optional<QByteArray> UncompressBuffer(QByteArrayView source);
