// A guard by name: this header is precompiled, and the cache shares the result between checkouts.
#ifndef ZELK_QT_PRINTERS_H
#define ZELK_QT_PRINTERS_H

#include <QByteArray>
#include <QString>

#include <gtest/gtest.h>

// Failed comparisons show Qt's strings as text, not as lists of bytes.

inline void PrintTo(const QString& text, std::ostream* out)
{
    *out << testing::PrintToString(text.toStdString());
}

inline void PrintTo(const QByteArray& bytes, std::ostream* out)
{
    *out << testing::PrintToString(bytes.toStdString());
}

#endif
