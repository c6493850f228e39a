#pragma once

#include <QByteArray>
#include <QByteArrayView>

namespace platform {

/// The 32 bytes of PBKDF2 with HMAC-SHA-256. Throws when the library fails. Any thread.
QByteArray Pbkdf2Sha256(QByteArrayView password, QByteArrayView salt, int iterations);

/// Takes the same time wherever the two differ.
bool SecretsEqual(QByteArrayView first, QByteArrayView second);

} // namespace platform
