#pragma once

// The binary frames of UMB sensors. Any thread.

#include <QByteArray>

#include <optional>

enum class UMBCommand : unsigned char {
    Status = 0x20,
    DeviceInformation = 0x2D,
    OnlineData = 0x2F,
};

/// What the sensor answers with first.
inline constexpr char UMBStatusOk = 0;

/// The low byte first.
QByteArray MakeUMBWord(int word);

/// The sensor's class and its id on the line are its address.
QByteArray MakeUMBFrame(int deviceClass, int deviceId, UMBCommand command, const QByteArray& payload = {});

enum class UMBReplyState {
    Incomplete,
    Invalid, ///< No frame, a wrong checksum, or the answer to another command.
    Complete,
};

struct UMBReply {
    UMBReplyState state = UMBReplyState::Incomplete;
    QByteArrayView payload = {}; ///< From the status on.
    /// Of the whole frame; 0 until that is known.
    qsizetype size = 0;
    int senderId = 0;
};

/// In version 1.0 or 2.0 of the protocol.
UMBReply ReadUMBReply(QByteArrayView received, UMBCommand command);

/// Takes values off the front of a payload. Past the end they are 0.
class UMBPayloadReader {
public:
    explicit UMBPayloadReader(QByteArrayView payload) : m_rest(payload) {}

    qsizetype Left() const { return m_rest.size(); }
    QByteArrayView Take(qsizetype count);
    int Byte();
    int Word();
    /// Up to the first NUL, without trailing blanks.
    QString Text(qsizetype count);

private:
    QByteArrayView m_rest;
};
