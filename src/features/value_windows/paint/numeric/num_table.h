#pragma once

#include "common/numbers/bit_buffer.h"
#include "engine/project/windows/num_view_settings.h"
#include "features/value_windows/paint/numeric/num_records.h"

#include <QRect>
#include <QStringList>

class QFontMetrics;
class QPainter;
struct Channel;

/// The sizes of a table in one font and area.
struct NumCells {
    int charWidth = 1;
    int lineHeight = 1;
    int headerHeight = 0;
    int rowHeight = 1;
    int columnWidth = 1;
    int timeColumnWidth = 1;
    int rows = 1; ///< that fit, at least one
    int columns = 1;
};

/// What one screen or sheet shows.
struct NumPage {
    std::vector<int> positions; ///< of the columns' channels
    std::vector<NumRow> rows;
    TimeValue origin = 0; ///< relative times count from it
};

/// Recorded scans as a table: a row for each scan, a column for each channel. GUI thread only.
class NumTable {
public:
    NumTable(CProject& project, NumSource source, NumTableLook tableLook);

    /// The number and the unit, the name, and the tag and the comment when some channel has one.
    static Flags<NumHeader> DefaultHeaders(const CProject& project);

    CProject& Project() const { return m_project; }
    bool IsChannelShown(const Channel& channel) const;
    /// The positions of those among `subset` (all when it is empty) that are shown, in the order of their columns.
    std::vector<int> ShownChannels(const BitBuffer& subset = {}) const;

    NumCells MeasureCells(const QFontMetrics& font, QSize area) const;
    QStringList HeaderLines(const Channel& channel) const;
    QString TimeText(const NumRow& row, TimeValue origin) const;
    /// In the painter's font.
    void Paint(QPainter& painter, const QRect& area, const NumPage& page) const;

    NumRecords records;
    NumTableLook look;
    std::optional<RecordSpan> selection;
    /// Off, neither the header nor the rows have a background.
    bool shaded = true;

private:
    void PaintHeader(QPainter& painter, const QRect& area, const NumCells& cells, const NumPage& page) const;
    void PaintTime(QPainter& painter, const QRect& line, const NumCells& cells, const NumRow& row,
                   TimeValue origin) const;
    void PaintValues(QPainter& painter, const QRect& line, const NumCells& cells, const NumRow& row, int columns) const;
    bool IsReference() const { return records.Source().isReferenceFile; }
    bool IsCurrentReference(const NumRow& row) const;

    CProject& m_project;
};
