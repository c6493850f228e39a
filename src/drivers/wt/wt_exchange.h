#pragma once

// Texts to and from an open power meter, whatever its transport. They wait: not on the measurement thread.

#include "drivers/kit/driver_call.h"
#include "engine/devices/connection/device_io.h"

class BusyWindow;

enum class WTAcknowledge {
    None,
    Expected, ///< On a framed connection the instrument confirms the text, unless that is a query.
};

/// A text as the transport wants it, with the head of a framed one.
QByteArray WTPackCommand(const DeviceSettings& device, QByteArray text);

bool WTSendCommand(int index, const QByteArray& text, WTAcknowledge acknowledge = WTAcknowledge::None,
                   TextSecrecy secrecy = TextSecrecy::Plain);
/// One reply, cut to that many bytes.
std::optional<QByteArray> WTReceiveReply(int index, int longest);
std::optional<QByteArray> WTAsk(int index, const QByteArray& query, int longest = 200);
/// A list of up to `fields` fields, with its progress shown in the window. Nothing also when that is cancelled.
std::optional<QByteArray> WTReceiveList(int index, int fields, BusyWindow* window);
