#pragma once

#include "common/strings/stored_text.h"

#include <QByteArray>
#include <QString>

/// A text for one line of a settings file. A line break in it would shift all that follows, so it becomes a blank.
inline QByteArray OneLine(const QString& text)
{
    return ToStoredText(text).replace('\r', ' ').replace('\n', ' ').replace('\0', ' ');
}
