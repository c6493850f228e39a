#pragma once

// The blocks of the two protocols that SMS service centres speak, UCP and TAP. Any thread.

#include <QByteArray>

/// From the code page to the centre's 7-bit alphabet.
char TranslateSmsChar(char character);

/// Operation 51, with a request for a delivery notification. The originator and the authentication code are the
/// user's values "UcpOriginator" and "UcpAuthenticationCode" under the key "SMS".
QByteArray MakeUcpBlock(const QByteArray& number, const QByteArray& text);
QByteArray MakeTapBlock(const QByteArray& number, const QByteArray& text);

/// The field behind that many slashes; empty when there are fewer.
QByteArray GetSlashField(const QByteArray& block, int slashes);
