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

class ImportLineParser {
public:
    enum class Result {
        Fields,
        NoScan, ///< Blank, or without the date and time that it should have: a heading or a summary.
        NoStartChar,
    };

    ImportLineParser() = default;
    ImportLineParser(const ImportLineParser&) = delete;
    ImportLineParser& operator=(const ImportLineParser&) = delete;
    virtual ~ImportLineParser() = default;

    virtual Result Parse(QByteArrayView line) = 0;
    /// Of the line that was parsed last, as long as its text lives.
    std::span<const QByteArrayView> Fields() const { return m_fields; }
    /// Of that line.
    virtual TimeValue Time() const = 0;

protected:
    std::vector<QByteArrayView> m_fields;
};

/// By the user's settings. The parts of the time that a line leaves blank stay those of the line before.
class AsciiLineParser : public ImportLineParser {
public:
    explicit AsciiLineParser(const AsciiImportSettings& settings);

    Result Parse(QByteArrayView line) override;
    TimeValue Time() const override { return MakeTimeValue(m_time); }

private:
    bool TakeTime(QByteArrayView& line);
    bool Accept(const TimeFields& time);

    const AsciiImportSettings& m_settings;
    int m_lastTimeField = -1;
    TimeFields m_time;
};

/// What most of the decimal numbers in the next lines have. Nothing when there is none.
std::optional<DecimalChar> FindDecimalChar(TextLines& lines);
