#pragma once

#include "common/busy.h"
#include "toolkit/lists/list_cell_info.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QString>

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

class XListCtrl;

/// How a list is put on paper.
struct ListPrintOptions {
    PageLayoutPtr printLayout;       ///< Null: plain pages.
    TimeRange range;                 ///< Of the rows, for the other output frames of a layout.
    std::vector<int> channels;       ///< Likewise.
    std::set<int> lineBreakColumns;  ///< Each starts a new line within a row.
    std::map<int, int> columnWidths; ///< By column, in list pixels, in place of the list's own.
};

/// The selected rows of a list, or all when none is selected, as they were when this was made. While many are printed,
/// the windows stay alive and the user can cancel. GUI thread only.
class ListPrinter : public PageContent {
public:
    ListPrinter(const XListCtrl& list, const QString& title, const ListPrintOptions& options);

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return !m_progress; }

private:
    struct Metrics;
    struct Column {
        QString heading;
        int width = 0;
    };

    Metrics Measure(const QPainter& painter, int paperWidth);
    std::vector<int> FitToPaper(const QPainter& painter, const Metrics& metrics, int paperWidth);
    void PrintRow(QPainter& painter, const Metrics& metrics, qint64 index, const QRect& rect) const;
    std::size_t CellOf(qint64 index, std::size_t column) const { return index * m_columns.size() + column; }
    bool GoesOn(qint64 rowsPrinted);

    QString m_title;
    ListPrintOptions m_options;
    std::vector<int> m_rows; ///< their places in the list
    std::vector<Column> m_columns;
    std::vector<QString> m_texts; ///< of the cells, row by row
    std::map<std::size_t, CellProgress> m_bars;
    RowPaging m_paging;
    std::pair<int, int> m_fittedTo; ///< widths of a character and of the paper
    std::vector<int> m_fittedWidths;
    std::optional<BusyWindow> m_progress;
};
