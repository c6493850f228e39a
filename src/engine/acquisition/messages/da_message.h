#pragma once

#include "engine/settings/messages/messages.h"

#include <QByteArray>

#include <deque>

/// One entry of the message log.
struct DAMessage {
    TimeValue time = 0;
    MessageKind kind = MessageKind::SystemInformation;
    std::int32_t deviceType = 0;   ///< 0 for no device.
    std::int32_t deviceNumber = 0; ///< The device's specifier.
    QString text = {};             ///< Never holds CR, LF or TAB.

    bool operator==(const DAMessage&) const = default;
};

/// The configuration gives each group its own output, e-mail recipients and script.
enum class MessageGroup {
    AllClear = 0,
    Device = 1,
    Autostart = 2,
    File = 3,
    System = 4,
    Script = 5
};
MessageGroup GroupOfMessageKind(MessageKind kind);

/// A message as it is shown.
struct MessageTexts {
    QString time;
    QString kind;
    QString text;
};
MessageTexts FormatMessage(const DAMessage& message);

/// What remote clients are sent.
QByteArray MessageNotification(const DAMessage& message);

struct MessageFile {
    std::deque<DAMessage> messages;
    bool modified = false; ///< Records were damaged or missing; they are left out.
};
QByteArray EncodeMessageFile(const std::deque<DAMessage>& messages);
MessageFile DecodeMessageFile(const QByteArray& contents);
