#include "common/format.h"

#include <fmt/printf.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

namespace {

/// No width or precision in a pattern may ask for more.
constexpr int LargestField = 4096;

struct Conversion {
    std::string flags;
    int width = 0;
    std::optional<int> precision;
    int bits = 32;
    char type = 0;

    std::string Pattern(const char* length = "") const
    {
        std::string pattern = '%' + flags;
        if (width > 0)
            pattern += std::to_string(width);
        if (precision)
            pattern += '.' + std::to_string(*precision);
        return pattern + length + type;
    }
};

std::int64_t AsInteger(const FormatArgument& argument)
{
    constexpr double Limit = 9e18;
    if (argument.kind != FormatArgument::Kind::Real)
        return argument.integer;
    return std::abs(argument.real) < Limit ? static_cast<std::int64_t>(argument.real) : 0;
}

double AsReal(const FormatArgument& argument)
{
    return argument.kind == FormatArgument::Kind::Real ? argument.real : static_cast<double>(argument.integer);
}

QString Padded(const QString& text, const Conversion& conversion)
{
    const bool left = conversion.flags.find('-') != std::string::npos;
    const bool zeros = conversion.flags.find('0') != std::string::npos;
    return left ? text.leftJustified(conversion.width) : text.rightJustified(conversion.width, zeros ? u'0' : u' ');
}

QString FormatString(const Conversion& conversion, const FormatArgument& argument)
{
    QString text = argument.string;
    if (argument.kind != FormatArgument::Kind::String)
        text = QString::number(AsReal(argument), 'g', 15);
    return Padded(conversion.precision ? text.left(*conversion.precision) : text, conversion);
}

QString FormatCharacter(const Conversion& conversion, const FormatArgument& argument)
{
    const std::int64_t code = AsInteger(argument);
    const char byte = static_cast<char>(code);
    return Padded(code > 0xFF ? QString(QChar(static_cast<char16_t>(code))) : FromCodePage({&byte, 1}), conversion);
}

std::string FormatNumber(const Conversion& conversion, const FormatArgument& argument)
{
    const int unused = 64 - conversion.bits;
    const std::uint64_t shifted = static_cast<std::uint64_t>(AsInteger(argument)) << unused;
    switch (conversion.type) {
    case 'd':
    case 'i':
        return fmt::sprintf(conversion.Pattern("ll"), static_cast<long long>(shifted) >> unused);
    case 'u':
    case 'o':
    case 'x':
    case 'X':
        return fmt::sprintf(conversion.Pattern("ll"), static_cast<unsigned long long>(shifted >> unused));
    default:
        return fmt::sprintf(conversion.Pattern(), AsReal(argument));
    }
}

class Formatter {
public:
    Formatter(QStringView pattern, std::initializer_list<FormatArgument> arguments)
        : m_rest(pattern), m_next(arguments.begin()), m_end(arguments.end())
    {
    }

    QString Run()
    {
        QString result;
        for (qsizetype percent; (percent = m_rest.indexOf(u'%')) >= 0;) {
            result += m_rest.first(percent);
            const QStringView start = m_rest.sliced(percent);
            m_rest = start.sliced(1);
            if (Accept(u"%"))
                result += u'%';
            else if (const auto conversion = ReadConversion())
                result += Convert(*conversion);
            else
                result += start.chopped(m_rest.size());
        }
        result += m_rest;
        return result;
    }

private:
    bool Accept(QStringView token)
    {
        if (!m_rest.startsWith(token))
            return false;
        m_rest = m_rest.sliced(token.size());
        return true;
    }

    /// Takes the next character if it is one of these; else 0.
    char AcceptOneOf(QStringView characters)
    {
        if (m_rest.isEmpty() || !characters.contains(m_rest.front()))
            return 0;
        const char character = m_rest.front().toLatin1();
        m_rest = m_rest.sliced(1);
        return character;
    }

    int ReadCount()
    {
        if (Accept(u"*"))
            return m_next == m_end ? 0 : std::clamp<std::int64_t>(AsInteger(*m_next++), -LargestField, LargestField);
        int count = 0;
        while (const char digit = AcceptOneOf(u"0123456789"))
            count = std::min(count * 10 + (digit - '0'), LargestField);
        return count;
    }

    std::optional<Conversion> ReadConversion()
    {
        Conversion conversion;
        while (const char flag = AcceptOneOf(u"-+ #0"))
            conversion.flags += flag;
        conversion.width = ReadCount();
        if (conversion.width < 0) {
            conversion.flags += '-';
            conversion.width = -conversion.width;
        }
        if (Accept(u".")) {
            if (const int precision = ReadCount(); precision >= 0)
                conversion.precision = precision;
        }
        if (Accept(u"I64") || Accept(u"ll") || Accept(u"z"))
            conversion.bits = 64;
        else if (Accept(u"hh"))
            conversion.bits = 8;
        else if (AcceptOneOf(u"hlL") == 'h')
            conversion.bits = 16;
        conversion.type = AcceptOneOf(u"diuoxXfFeEgGcs");
        return conversion.type ? std::optional(conversion) : std::nullopt;
    }

    QString Convert(const Conversion& conversion)
    {
        if (m_next == m_end)
            return {};
        const FormatArgument& argument = *m_next++;
        if (conversion.type == 's' || argument.kind == FormatArgument::Kind::String)
            return FormatString(conversion, argument);
        if (conversion.type == 'c')
            return FormatCharacter(conversion, argument);
        return QString::fromStdString(FormatNumber(conversion, argument));
    }

    QStringView m_rest;
    const FormatArgument* m_next;
    const FormatArgument* m_end;
};

} // namespace

QString FormatList(const FormatArgument& pattern, std::initializer_list<FormatArgument> arguments)
{
    return Formatter(pattern.string, arguments).Run();
}
