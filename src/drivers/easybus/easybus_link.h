#pragma once

#include "drivers/easybus/easybus_frame.h"
#include "drivers/easybus/easybus_settings.h"

/// Talks to one module on the line of an open and selected device, and waits for its replies.
class EasybusLink {
public:
    /// To the device itself.
    explicit EasybusLink(int index);
    EasybusLink(int index, int address) : m_index(index), m_address(address) {}

    EasybusReply Ask(EasybusCommand command) const { return Exchange(command, {}); }
    EasybusReply Ask(EasybusCode code) const;
    EasybusReply AskWithWord(EasybusCode code, int word, int subValue = 0,
                             int longestReply = LongestEasybusReply) const;
    EasybusReply AskWithDoubleWord(EasybusCode code, std::uint32_t value) const;

private:
    EasybusReply Exchange(EasybusCommand command, QByteArrayView data, int longestReply = LongestEasybusReply) const;

    int m_index;
    int m_address;
};

/// Whether it is not of the module that was asked, but a late one of another that is measured on the device's line.
bool IsOfAnotherModule(int deviceIndex, int askedAddress, const EasybusReply& reply);

/// What the module tells of itself; nothing when it leaves a required request unanswered.
std::optional<EBDeviceSettings> ReadEasybusDeviceInfo(const EasybusLink& link);
