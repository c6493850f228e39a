#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

// Files and wires carry code page 1252. Every byte maps to a character and back, so binary content survives the round
// trip. Any thread.

/// A character that the code page lacks becomes '?'.
QByteArray ToCodePage(QStringView text);
QString FromCodePage(QByteArrayView bytes);

inline QByteArray ToCodePage(const QString& text)
{
    return ToCodePage(QStringView(text));
}
