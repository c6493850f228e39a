#pragma once

// The program's own exports, which say themselves how they are to be read. Any one thread.

#include "common/time/locale_settings.h"
#include "features/import/ascii_lines.h"

/// How the rows of one are laid out.
struct ExportedRows {
    enum class Index {
        DateTime,
        Time,    ///< Without a date: the first row is of 1 January 2000.
        Seconds, ///< Since some start.
        None,
    };

    Index index = Index::DateTime;
    int timeCells = 1;
    DateOrder dateOrder = DateOrder::DayMonthYear;
    char separator = ';';
    bool hasEvents = false;
    std::int64_t position = 0; ///< Of the first row.

    int LeadingCells() const { return timeCells + hasEvents; }
};

/// Looks for them from the next line on, also among those that the settings skip, up to `headerEnd`. Nothing when the
/// file is another program's, or the settings skip what would tell.
std::optional<ExportedRows> FindExportedRows(TextLines& lines, const AsciiImportSettings& settings,
                                             std::int64_t headerEnd);

class ExportedRowParser : public ImportLineParser {
public:
    /// `start` is that of the seconds.
    ExportedRowParser(const ExportedRows& rows, TimeValue start) : m_rows(rows), m_start(start) {}

    Result Parse(QByteArrayView line) override;
    TimeValue Time() const override { return m_time; }

private:
    const ExportedRows m_rows;
    const TimeValue m_start;
    TimeValue m_time = 0;
    double m_passedDays = 0; ///< In seconds, for rows without a date.
    std::vector<QByteArrayView> m_cells;
};
