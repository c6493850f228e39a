#pragma once

#include "features/export/export_rows.h"
#include "toolkit/printing/paint/page_content.h"

/// An export on paper: header blocks, then for each row its time and its values in columns. GUI thread.
class ExportListing : public PageContent {
public:
    /// Reads all the rows. When the user cancels that, the printout is cancelled.
    ExportListing(const CProject& project, const ExportSettings& settings, ExportRows& rows);

    /// It would be thousands of pages, and does not fit into memory. Then it holds only a part of the rows.
    bool IsTooLong() const { return m_isTooLong; }

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }
    bool NumbersPlainPages() const override { return false; }

private:
    /// In lines.
    struct Spacing {
        double gap = 0; ///< left free above it, but not at the top of a page
        int room = 1;   ///< it begins a new page unless so many are left
    };
    struct HeaderLine {
        QString text;
        Spacing spacing = {};
    };

    void AddProjectInfo(const CProject& project);
    void AddChannelTable(const std::vector<const Channel*>& channels, const ExportHeaderItems& items);
    void AddChannelBlock(Text title, const QStringList& lines);
    void AddBatch(const CProject& project);
    void ReadRows(const CProject& project, const ExportSettings& settings, ExportRows& rows);

    // The lines are counted through the header and all rows.
    qint64 LinesPerRow() const;
    qint64 LineCount() const;
    Spacing SpacingOf(qint64 line, int pageLines) const;
    /// Hands the lines of the page that begins with `line` to `place`, and gives the first of the next page.
    qint64 WalkPage(qint64 line, const QRect& frame, int lineHeight,
                    const std::function<void(qint64 line, int y)>& place) const;
    void DrawLine(QPainter& painter, qint64 line, int x, int y) const;
    QString CellText(qint64 row, qint64 column) const;
    int ColumnWidth(const QPainter& painter) const;

    QString m_projectName;
    bool m_withUnits;
    int m_longestUnit = 0;
    int m_mostDecimals = 0;
    std::vector<HeaderLine> m_header;
    std::vector<ExportRows::Column> m_columns;
    QStringList m_timeLines;
    std::vector<std::optional<float>> m_values; ///< row by row
    bool m_isTooLong = false;

    int m_valuesPerLine = 1;
    std::vector<qint64> m_pageStarts;
};
