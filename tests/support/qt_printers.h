#pragma once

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
