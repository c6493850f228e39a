#include "common/system/utf8.h"

#include "platform/code_page.h"

std::optional<QByteArray> ConvertCodePage(const QByteArray& text, Conversion conversion)
{
    const bool toUtf8 = conversion == Conversion::CodePageToUtf8;
    const QByteArray converted = toUtf8 ? FromCodePage(text).toUtf8() : ToCodePage(QString::fromUtf8(text));
    // Invalid input and missing characters are replaced on the way, so they do not come back.
    if (!toUtf8 && FromCodePage(converted).toUtf8() != text)
        return std::nullopt;
    return converted;
}

void ConvertStringCodePage(QByteArray& text, Conversion conversion)
{
    text = ConvertCodePage(text, conversion).value_or(text);
}
