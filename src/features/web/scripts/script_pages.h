#pragma once

// Pages that mix text with VBScript between "<%" and "%>". Any thread.

#include <QString>

/// Appends the script that writes the page. False when a block is not closed; what came before it is there.
bool ConvertAspToScript(const QString& page, QString& script);
QString ConvertTextToWriteLines(const QString& text);

/// Whether the page, and so what its script writes, is UTF-8 rather than in the code page.
bool IsUtf8Page(const QByteArray& page);
