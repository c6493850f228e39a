#pragma once

// The requests and replies between the program and a memory-card reader on a serial port. One thread.

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <optional>

class XCom;

struct CardInfo {
    QString version; ///< of the reader
    bool wasChanged = false;
    int kibibytes = 0;
};

/// What makes the bytes add up to 0.
std::uint8_t CardChecksum(QByteArrayView bytes);
bool NeedsCardEscape(std::uint8_t byte);

/// Nothing is tried again. The port must be open.
class CardLink {
public:
    explicit CardLink(XCom& port) : m_port(port) {}

    /// True when the reader acknowledges it.
    bool SendCardFrame(QByteArrayView payload);
    /// Answers the frame, and returns its payload if it is whole.
    std::optional<QByteArray> ReceiveCardFrame();

    std::optional<CardInfo> ReadCardInfo();
    /// Exactly `count` bytes of the card, or nothing.
    std::optional<QByteArray> ReadCardSectors(int offset, int count);
    void CancelCardTransfer();

private:
    XCom& m_port;
};
