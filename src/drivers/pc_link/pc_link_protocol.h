#pragma once

// The frames of the PC link protocol: STX, station, command, optionally a checksum, ETX and CR. Any thread.

#include <QByteArray>

#include <cstdint>
#include <optional>
#include <vector>

inline constexpr char PCLinkLineEnd = '\r';

/// The 8-bit sum of the bytes.
std::uint8_t PCLinkReplySum(QByteArrayView text);
QByteArray PCLinkFrame(int station, const QByteArray& command, bool checksum);

/// False for what is no answer, or comes from another station on the line.
bool IsPCLinkAnswerOf(int station, QByteArrayView line);
/// What stands behind "OK" in an answer; nothing for a refusal, a wrong checksum or bytes that are no answer.
std::optional<QByteArray> PCLinkAnswer(QByteArrayView line, bool checksum);
/// The answer to a read of `count` registers.
std::optional<std::vector<std::uint16_t>> PCLinkWords(QByteArrayView line, int count, bool checksum);
