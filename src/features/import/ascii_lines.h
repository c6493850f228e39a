#pragma once

// How the lines of text files are taken apart for the import. Any one thread.

#include "engine/project/import/ascii_import_settings.h"

#include <QByteArrayView>

#include <optional>
#include <span>
#include <vector>

class TextLines;

/// An empty field counts, but blanks in a row are one delimiter. One within quotes is none; the quotes are kept.
void SplitFields(QByteArrayView text, char delimiter, std::vector<QByteArrayView>& fields);
bool IsQuotedField(QByteArrayView field);
/// Without the carriage return at its end.
QByteArrayView WithoutReturn(QByteArrayView line);

/// False where parts of it carry over, such as month 29.
bool IsOnCalendar(const TimeFields& time);

/// The parts of the time that a line leaves blank stay those of the line before.
class AsciiLineParser {
public:
    enum class Result {
        Fields,
        NoScan,     ///< Blank, or without the date and time that it should have: a heading or a summary.
        NoSuchTime, ///< Such as month 29.
        NoStartChar,
    };

    explicit AsciiLineParser(const AsciiImportSettings& settings);

    Result Parse(QByteArrayView line);
    /// Of the line that was parsed last, as long as its text lives.
    std::span<const QByteArrayView> Fields() const { return m_fields; }
    /// Of that line.
    TimeValue Time() const { return MakeTimeValue(m_time) + m_passedDays; }

private:
    bool TakeTime(QByteArrayView& line);
    bool Accept(const TimeFields& time);

    const AsciiImportSettings& m_settings;
    int m_lastTimeField = -1;
    bool m_hasDate = false;
    TimeFields m_time;
    double m_passedDays = 0; ///< In seconds, since a first line without a date.
    bool m_isNoSuchTime = false;
    bool m_hasCommaFractions = false; ///< Of seconds.
    std::vector<QByteArrayView> m_fields;
};

/// Learns from the cells of a file or a column how it writes its numbers.
class ShownDecimals {
public:
    void Add(QByteArrayView cell);
    /// The usual one, unless they show the other alone.
    DecimalChar Choose(DecimalChar usual) const;
    bool HasNumber() const { return m_hasNumber; }
    /// Whether it may stand before decimals: it does in a number, or the other parts thousands.
    bool MayHave(DecimalChar character) const
    {
        return character == DecimalChar::Point ? m_mayHavePoint : m_mayHaveComma;
    }
    /// One is "987", so that "1.234" may be another one.
    bool HasWholeNumber() const { return m_hasWholeNumber; }
    /// One is "1234", so that "1.234" is another number.
    bool HasPlainThousands() const { return m_hasPlainThousands; }

private:
    bool m_hasNumber = false;
    bool m_mayHavePoint = false;
    bool m_mayHaveComma = false;
    bool m_hasWholeNumber = false;
    bool m_hasPlainThousands = false;
    bool m_hasPoint = false;
    bool m_hasComma = false;
};
