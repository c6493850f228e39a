#include "drivers/umb/umb_frame.h"

#include "platform/code_page.h"

#include <QtEndian>

namespace {

constexpr char SOH = 1;
constexpr char STX = 2;
constexpr char ETX = 3;
constexpr char EOT = 4;
constexpr char Version1 = 0x10;
constexpr char Version2 = 0x20;

constexpr int ClassShift = 12;
constexpr int IdMask = 0xFFF;
constexpr char OwnAddress[] = {0x16, '\xF0'};

constexpr qsizetype ShortHeader = 8;
constexpr qsizetype LongHeader = 9; ///< Of version 2.0, whose length has two bytes.
constexpr qsizetype SenderOffset = 4;
constexpr qsizetype LengthOffset = 6;
constexpr qsizetype TrailerSize = 4; ///< ETX, the CRC and EOT.
constexpr qsizetype CommandSize = 2; ///< The command and its version.

/// CRC-16/MCRF4XX, the low byte first.
QByteArray UMBCrc(QByteArrayView bytes)
{
    constexpr unsigned Polynomial = 0x8408;
    unsigned crc = 0xFFFF;
    for (const char byte : bytes) {
        crc ^= static_cast<unsigned char>(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = (crc & 1) != 0 ? crc >> 1 ^ Polynomial : crc >> 1;
    }
    return MakeUMBWord(static_cast<int>(crc));
}

} // namespace

QByteArray MakeUMBWord(int word)
{
    const char bytes[] = {static_cast<char>(word), static_cast<char>(word >> 8)};
    return QByteArray(bytes, sizeof bytes);
}

QByteArray MakeUMBFrame(int deviceClass, int deviceId, UMBCommand command, const QByteArray& payload)
{
    QByteArray frame(1, SOH);
    frame += Version1;
    frame += MakeUMBWord(deviceClass << ClassShift | (deviceId & IdMask));
    frame += QByteArray(OwnAddress, sizeof OwnAddress);
    frame += static_cast<char>(payload.size() + CommandSize);
    frame += STX;
    frame += static_cast<char>(command);
    frame += Version1;
    frame += payload + ETX;
    return frame + UMBCrc(frame) + EOT;
}

UMBReply ReadUMBReply(QByteArrayView received, UMBCommand command)
{
    if (received.size() < LongHeader)
        return {received.isEmpty() || received.front() == SOH ? UMBReplyState::Incomplete : UMBReplyState::Invalid};
    const bool isLong = received[1] == Version2;
    const qsizetype header = isLong ? LongHeader : ShortHeader;
    const qsizetype length = isLong ? qFromLittleEndian<std::uint16_t>(received.data() + LengthOffset)
                                    : static_cast<unsigned char>(received[LengthOffset]);
    const qsizetype size = header + length + TrailerSize;
    if (received.front() != SOH || received[header - 1] != STX || length < CommandSize + 1)
        return {UMBReplyState::Invalid};
    if (received.size() < size)
        return {UMBReplyState::Incomplete, {}, size};
    const qsizetype crcAt = header + length + 1;
    const bool isSound = received.sliced(crcAt, 2) == UMBCrc(received.first(crcAt)) &&
                         static_cast<UMBCommand>(received[header]) == command;
    return {isSound ? UMBReplyState::Complete : UMBReplyState::Invalid,
            received.sliced(header + CommandSize, length - CommandSize), size,
            qFromLittleEndian<std::uint16_t>(received.data() + SenderOffset) & IdMask};
}

QByteArrayView UMBPayloadReader::Take(qsizetype count)
{
    const QByteArrayView taken = m_rest.first(std::clamp<qsizetype>(count, 0, m_rest.size()));
    m_rest = m_rest.sliced(taken.size());
    return taken;
}

int UMBPayloadReader::Byte()
{
    const QByteArrayView taken = Take(1);
    return taken.isEmpty() ? 0 : static_cast<unsigned char>(taken.front());
}

int UMBPayloadReader::Word()
{
    const int low = Byte();
    return low | Byte() << 8;
}

QString UMBPayloadReader::Text(qsizetype count)
{
    QByteArray text = Take(count).toByteArray();
    text.truncate(std::max<qsizetype>(text.contains('\0') ? text.indexOf('\0') : text.size(), 0));
    while (text.endsWith(' '))
        text.chop(1);
    return FromCodePage(text);
}
