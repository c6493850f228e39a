#pragma once

#include <QByteArray>

#include <optional>

/// Unpacks gzip, zlib or bare deflate data. Nothing when they are damaged, cut short, or hold more than `maxSize`
/// bytes. Any thread.
std::optional<QByteArray> Inflate(QByteArrayView packed, qsizetype maxSize);
