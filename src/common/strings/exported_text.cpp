#include "common/strings/exported_text.h"

bool NeedsUtf8(QByteArrayView storedText)
{
    return storedText.contains(StoredEscapeMark) && FromStoredText(storedText) != FromCodePage(storedText);
}

QByteArray ToExportedText(QByteArray storedText)
{
    return NeedsUtf8(storedText) ? Utf8Mark + FromStoredText(storedText).toUtf8() : storedText;
}
