#pragma once

#include "common/flags.h"

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <type_traits>

// The forms of a field other than "%d". A real number always names its form.

/// "%f", or "%.nf"; with as many decimals more as a small number needs.
struct Fixed {
    double value = 0;
    int decimals = 6;
};
/// "%g"
struct Shortest {
    double value = 0;
};
/// "%x" or "%X"
struct Hex {
    std::uint32_t value = 0;
    bool upperCase = false;
};
/// So many fields that are always 0.
struct Reserved {
    int count = 1;
};

inline constexpr char Lf[] = "\n";
inline constexpr char CrLf[] = "\r\n";

/// Builds the text of a project file line by line. It does without `Format`, since a large project has millions of
/// fields.
class SectionWriter {
public:
    /// Which line end a section has is part of the format.
    void SetLineEnd(const char* lineEnd) { m_lineEnd = lineEnd; }

    /// A key line, or any other line of bytes.
    void Line(QByteArrayView bytes);
    /// The key line with blanks up to ten characters.
    void PaddedKey(QByteArrayView key);
    /// Line breaks and zeros in the text become blanks: they would shift every line that follows.
    void TextLine(const QString& text) { Fields(text); }
    void EmptyLines(int count);
    void Raw(QByteArrayView bytes) { m_bytes.append(bytes); }
    /// Finished lines that hold texts of the user, and no key.
    void Lines(QByteArray bytes);

    /// One line of fields separated by commas.
    template <class First, class... Others>
    void Fields(const First& first, const Others&... others)
    {
        Put(first);
        ((m_bytes.append(','), Put(others)), ...);
        m_bytes.append(m_lineEnd);
    }

    template <class... Values>
    void Section(QByteArrayView key, const Values&... values)
    {
        Line(key);
        Fields(values...);
    }

    /// Appends once more what was written there.
    void Repeat(qsizetype start, qsizetype size) { m_bytes.append(QByteArrayView(m_bytes).sliced(start, size)); }
    qsizetype Size() const { return m_bytes.size(); }

    void Reserve(qsizetype size) { m_bytes.reserve(size); }
    QByteArray TakeBytes() { return std::move(m_bytes); }

private:
    template <class T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) void Put(T value)
    {
        PutInteger(static_cast<std::int32_t>(value));
    }
    template <class Enum>
    void Put(Flags<Enum> flags)
    {
        Put(flags.Raw());
    }
    void PutInteger(std::int32_t value);
    void Put(Fixed field);
    void Put(Shortest field);
    void Put(Hex field);
    void Put(Reserved field);
    void Put(const QString& text);

    QByteArray m_bytes;
    QByteArrayView m_lineEnd = Lf;
};
