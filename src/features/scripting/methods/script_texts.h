#pragma once

#include "common/system/utf8.h"
#include "platform/code_page.h"

namespace script {

/// Texts from web pages reach a script as UTF-8 bytes. One that is none stays as it is.
inline QString DecodeWebText(const QString& text)
{
    const QByteArray bytes = ToCodePage(text);
    return FromCodePage(bytes) == text ? DecodeEither(bytes) : text;
}

} // namespace script
