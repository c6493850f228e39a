#pragma once

// The logger's protocol: requests with scrambled text behind a binary header, and scrambled text replies with a CRC.
// Who calls it has the device selected.

#include "drivers/pwx700/pwx_settings.h"

#include <optional>

inline constexpr int PWXTextHeaderSize = 16;

struct PWXTextHeader {
    int length = 0; ///< Of the text behind the header.
    std::uint16_t crc = 0;
};

/// Nothing when it is none, or announces too much.
std::optional<PWXTextHeader> ParsePWXTextHeader(QByteArrayView header);

/// The next request of the device.
QByteArray MakePWXRequest(int index, const PWXLogin::Texts& login, const QByteArray& command);

class PWXLink {
public:
    PWXLink(int index, const PWXLogin& login) : m_index(index), m_login(login.Get()) {}

    /// Waits for the reply; empty without a sound one.
    QString Ask(const QByteArray& command) const;
    /// The logger's serial number, devices and channels.
    std::optional<PWXConfig> ReadLoggerInfo() const;

private:
    QString ReceiveText() const;

    const int m_index;
    const PWXLogin::Texts m_login;
};
