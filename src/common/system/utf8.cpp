#include "common/system/utf8.h"

#include "platform/code_page.h"

QString DecodeEither(QByteArrayView text)
{
    return text.isValidUtf8() ? QString::fromUtf8(text) : FromCodePage(text);
}
