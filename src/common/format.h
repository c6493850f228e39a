#pragma once

#include "common/text.h"
#include "platform/code_page.h"

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <initializer_list>
#include <type_traits>

// printf formatting in the C locale, whatever the user's. Any thread.
//
// "%d" and "%ld" print 32 bits, "%lld" and "%I64d" print 64. Patterns also come from language files, so none is an
// error: an argument is converted to what its conversion asks for, and a conversion without one prints nothing.
// A `const char*` is UTF-8 like the sources; a QByteArray or QByteArrayView is in the code page.

/// One argument with its type erased, which keeps the formatting templates out of every caller.
struct FormatArgument {
    enum class Kind {
        Integer,
        Real,
        String
    };

    template <class T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) FormatArgument(T value)
        : integer(static_cast<std::int64_t>(value))
    {
    }
    FormatArgument(double value) : kind(Kind::Real), real(value) {}
    FormatArgument(QChar value) : integer(value.unicode()) {}
    FormatArgument(const QString& value) : kind(Kind::String), string(value) {}
    FormatArgument(QStringView value) : FormatArgument(value.toString()) {}
    FormatArgument(const char* value) : FormatArgument(QString::fromUtf8(value)) {}
    FormatArgument(const QByteArray& value) : FormatArgument(FromCodePage(value)) {}
    FormatArgument(QByteArrayView value) : FormatArgument(FromCodePage(value)) {}
    FormatArgument(Text value) : FormatArgument(LoadResourceText(value)) {}

    Kind kind = Kind::Integer;
    std::int64_t integer = 0;
    double real = 0;
    QString string;
};

QString FormatList(const FormatArgument& pattern, std::initializer_list<FormatArgument> arguments);

/// The pattern is any kind of string, or a numbered text.
template <class Pattern, class... Arguments>
QString Format(const Pattern& pattern, const Arguments&... arguments)
{
    return FormatList(FormatArgument(pattern), {FormatArgument(arguments)...});
}

/// The same in the code page, for files and wires.
template <class Pattern, class... Arguments>
QByteArray FormatBytes(const Pattern& pattern, const Arguments&... arguments)
{
    return ToCodePage(Format(pattern, arguments...));
}
