#pragma once

#include <QByteArrayView>
#include <QString>

/// For bytes of a peer or a file that may be UTF-8 or in the code page. Any thread.
QString DecodeEither(QByteArrayView text);
