#pragma once

// Reads numbers from the lines of files and devices as scanf does in the C locale. Any thread; nothing allocates.
//
//     int count = 0; float limit = 1.5f; bool enabled = true; Mode mode = Mode::Off;
//     ScanNumbers(line, count, limit, enabled, mode); // "%d,%f,%d,%d"; missing fields keep their values

#include <QByteArrayView>
#include <QStringView>

#include <cstdint>
#include <optional>
#include <type_traits>

template <typename T>
concept ScannableNumber = std::is_arithmetic_v<T> || std::is_enum_v<T>;

/// A cursor for formats other than a plain list. A step that fails consumes nothing.
class NumberScanner {
public:
    explicit NumberScanner(QByteArrayView text) : m_rest(text) {}

    /// Skips white space and reads a decimal number; `field` keeps its value when there is none. An integer too
    /// large for the field wraps, so 4294967295 and -1 are the same 32 bits. A `char` is a number too.
    template <ScannableNumber T>
    bool Read(T& field)
    {
        if constexpr (std::is_floating_point_v<T>)
            return Store(ReadDouble(), field);
        else
            return Store(ReadInteger(), field);
    }

    /// "%x": with or without "0x".
    template <ScannableNumber T>
    bool ReadHex(T& field)
    {
        return Store(ReadHexInteger(), field);
    }

    /// Reads fields with `separator` between them up to the first that is missing, and counts those read.
    template <ScannableNumber... T>
    int ReadList(char separator, T&... fields)
    {
        int count = 0;
        static_cast<void>((((count == 0 || Skip(separator)) && Read(fields) && ++count > 0) && ...));
        return count;
    }

    /// Skips the separator and reads a number: the next field of a list, for lists read in a loop.
    template <ScannableNumber T>
    bool ReadNext(T& field, char separator = ',')
    {
        const QByteArrayView before = m_rest;
        if (Skip(separator) && Read(field))
            return true;
        m_rest = before;
        return false;
    }

    /// "%c": the next byte, white space included.
    bool ReadChar(char& field);
    /// Consumes the literal if it comes next.
    bool Skip(char literal);
    bool Skip(QByteArrayView literal);
    void SkipWhiteSpace();

    QByteArrayView Rest() const { return m_rest; }
    bool AtEnd() const { return m_rest.isEmpty(); }

    std::optional<std::int64_t> ReadInteger();
    std::optional<std::int64_t> ReadHexInteger();
    std::optional<double> ReadDouble();

private:
    template <typename From, typename To>
    static bool Store(std::optional<From> value, To& field)
    {
        if (value)
            field = static_cast<To>(*value);
        return value.has_value();
    }

    QByteArrayView m_rest;
};

/// Reads comma-separated numbers and returns how many. Fields from the first missing one on keep their values.
template <ScannableNumber... T>
int ScanNumbers(QByteArrayView line, T&... fields)
{
    return NumberScanner(line).ReadList(',', fields...);
}

/// atoi and atof: the number at the start of the text, else 0. LeadingInt stops at the limits of int.
int LeadingInt(QByteArrayView text);
int LeadingInt(QStringView text);
double LeadingDouble(QByteArrayView text);
double LeadingDouble(QStringView text);
