#pragma once

// The lines of a driver's "#LOCAL:" section, which are also the data of some setup files. They are bytes in the code
// page, with numbers in the C locale. Neither class has a fixed buffer.

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"

class LocalLinesWriter {
public:
    /// One line by a printf pattern. Line breaks in a text become blanks, or they would shift all that follows.
    template <class... Arguments>
    void Line(const char* pattern, const Arguments&... arguments)
    {
        TextLine(Format(pattern, arguments...));
    }
    void TextLine(QString text);
    /// A text of any letters, as hexadecimal digits.
    void HexLine(const QString& text);
    void EmptyLines(int count);
    /// For the lines of a format that end otherwise than with CR LF.
    void Raw(QByteArrayView bytes) { m_bytes.append(bytes); }

    const QByteArray& Bytes() const { return m_bytes; }

private:
    QByteArray m_bytes;
};

/// A driver's settings as lines.
template <class Settings>
QByteArray FormatLocalLines(const Settings& settings)
{
    LocalLinesWriter writer;
    settings.Write(writer);
    return writer.Bytes();
}

/// Takes CR LF and LF alike. Past the end it gives empty lines, so that a short text leaves the defaults.
class LocalLinesReader : public TextCursor {
public:
    using TextCursor::TextCursor;

    /// Takes a line of comma-separated numbers, with or without a leading '#', and returns how many it had. The
    /// fields from the first missing one on keep their values.
    template <ScannableNumber... T>
    int TakeNumbers(T&... fields)
    {
        const QByteArray line = TakeLine();
        NumberScanner scanner(line);
        scanner.Skip('#');
        return scanner.ReadList(',', fields...);
    }
    QString TakeHexText();
    void SkipLines(int count);
    /// A count of entries that the text announced, cut to as many as the rest of it has begun.
    int LimitCount(int announced, int linesPerEntry) const;
};
