#include "features/import/card/card_link.h"

#include "common/binary_io.h"
#include "common/time/clock.h"
#include "engine/devices/ports/xcom.h"
#include "platform/code_page.h"

#include <numeric>

namespace {

constexpr std::uint8_t STX = 0x02, ETX = 0x03, EOT = 0x04, ENQ = 0x05, ACK = 0x06, DLE = 0x10, NAK = 0x15, SYN = 0x16,
                       CAN = 0x18;

/// A sector of which every byte is escaped, and some to spare.
constexpr int LongestFrame = 2 * 512 + 10;
constexpr int LongestVersion = 39;
constexpr int AddressSize = 3;
constexpr int CardChangedFlag = 0x80;
constexpr int LargestCard = 1024; ///< KiB; reported as 0
constexpr float WriteSeconds = 1;
constexpr int CancelPauseMilliseconds = 1000;

QByteArray AsAddress(std::int32_t number)
{
    ByteWriter bytes;
    bytes.Put(number);
    return bytes.Bytes().first(AddressSize);
}

} // namespace

std::uint8_t CardChecksum(QByteArrayView bytes)
{
    return static_cast<std::uint8_t>(-std::accumulate(bytes.begin(), bytes.end(), 0));
}

bool NeedsCardEscape(std::uint8_t byte)
{
    return std::ranges::count(std::array{STX, ETX, EOT, ENQ, ACK, DLE, NAK, SYN, CAN}, byte) > 0;
}

bool CardLink::SendCardFrame(QByteArrayView payload)
{
    QByteArray frame(1, STX);
    for (const char byte : payload) {
        if (NeedsCardEscape(byte))
            frame += char{DLE};
        frame += byte;
    }
    frame += char{ETX};
    frame += static_cast<char>(CardChecksum(frame));
    return m_port.Write(frame, WriteSeconds) && m_port.ReadByte() == ACK;
}

std::optional<QByteArray> CardLink::ReceiveCardFrame()
{
    QByteArray frame;
    QByteArray payload;
    for (bool isEscaped = false; frame.size() < LongestFrame;) {
        const std::optional<std::uint8_t> byte = m_port.ReadByte();
        if (!byte)
            return std::nullopt;
        frame += static_cast<char>(*byte);
        if (!isEscaped && byte == ETX) {
            const bool isWhole = m_port.ReadByte() == CardChecksum(frame);
            m_port.WriteByte(isWhole ? ACK : NAK, WriteSeconds);
            return isWhole ? std::optional(payload) : std::nullopt;
        }
        if (isEscaped || (byte != STX && byte != DLE))
            payload += static_cast<char>(*byte);
        isEscaped = !isEscaped && byte == DLE;
    }
    return std::nullopt;
}

std::optional<CardInfo> CardLink::ReadCardInfo()
{
    const std::optional<QByteArray> version = SendCardFrame("V") ? ReceiveCardFrame() : std::nullopt;
    if (!version)
        return std::nullopt;
    SendCardFrame("S");
    const QByteArray status = ReceiveCardFrame().value_or(QByteArray());
    ByteReader fields(status);
    const int flags = fields.Get<std::uint8_t>();
    const int size = fields.Get<std::uint16_t>();
    if (!fields.IsOk())
        return std::nullopt;
    return CardInfo{FromCodePage(version->left(LongestVersion)), (flags & CardChangedFlag) != 0,
                    size != 0 ? size : LargestCard};
}

std::optional<QByteArray> CardLink::ReadCardSectors(int offset, int count)
{
    SendCardFrame(QByteArray('R' + AsAddress(offset) + AsAddress(count)));
    QByteArray bytes;
    while (bytes.size() < count) {
        const std::optional<QByteArray> payload = ReceiveCardFrame();
        if (!payload || payload->isEmpty())
            return std::nullopt;
        bytes += *payload;
    }
    return bytes.size() == count ? std::optional(bytes) : std::nullopt;
}

void CardLink::CancelCardTransfer()
{
    m_port.WriteByte(SYN, WriteSeconds);
    SleepMilliseconds(CancelPauseMilliseconds);
}
