#pragma once

#include "common/geometry/rect.h"
#include "common/time/calendar.h"
#include "toolkit/printing/paint/page_content.h"

#include <QStringList>

#include <map>
#include <vector>

/// A cell's text. Without one of the marks it is left-aligned and cut at the cell's edge.
using GridItemInfo = QString;
inline constexpr QChar GridRightAlignMark{1};
inline constexpr QChar GridUnclippedMark{2};

struct GridColumnInfo {
    QString header = {};
    int width = 50;          ///< in characters
    int decimalPosition = 0; ///< characters from the left edge to the decimal separators; 0 for no such alignment
    QList<GridItemInfo> cells = {};
};

struct GridInfo {
    QString title = {};
    std::vector<GridColumnInfo> columns = {};
    /// From one crossing of boundaries to another, by their indexes; -1 is the last.
    std::vector<Rect> lines = {};
    QStringList bars = {}; ///< "row;column;percent;colour", the colour as hexadecimal 0x00BBGGRR

    qsizetype RowCount() const { return columns.empty() ? 0 : columns.front().cells.size(); }
    /// What the columns need for their texts, in characters.
    int NeededWidth() const;
    /// Missing cells are empty, and those beyond the last column are dropped.
    void AddRow(const QStringList& cells);
};

/// Tables of texts to be printed, each from a new page.
struct GridPrintSheet {
    QString printerName = {};  ///< empty for the default printer
    QString documentName = {}; ///< empty for the standard name
    std::vector<GridInfo> tables = {};
    // For the other output frames of the layout.
    TimeRange range = {};
    std::vector<int> channels = {};
};

class GridSheetContent : public PageContent {
public:
    explicit GridSheetContent(std::vector<GridInfo> tables);

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }

private:
    struct Bar {
        float percent = 0;
        Color color = 0;
    };
    using Bars = std::map<std::pair<qsizetype, int>, Bar>; ///< by row and column
    struct Page {
        std::size_t table;
        qsizetype firstRow;
        qsizetype rowCount;
    };

    static Bars ParseBars(const QStringList& specifications);
    void FitColumns(QPainter& painter, const OutputArea& area);
    void PrintRow(QPainter& painter, std::size_t table, qsizetype row, const Rect& place) const;

    std::vector<GridInfo> m_tables;
    std::vector<Bars> m_bars; ///< by table
    std::vector<Page> m_pages;
};
