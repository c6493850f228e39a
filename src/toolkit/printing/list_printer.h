#pragma once

#include "toolkit/printing/paint/page_layout.h"

#include <QString>

#include <map>
#include <memory>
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

/// The selected rows of a list, or all when none is selected. GUI thread only.
class ListPrinter : public PageContent {
public:
    ListPrinter(const XListCtrl& list, const QString& title, const ListPrintOptions& options);

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;

private:
    struct Metrics;

    Metrics Measure(const QPainter& painter, int paperWidth);
    std::vector<int> FitToPaper(const QPainter& painter, const Metrics& metrics, int paperWidth) const;
    void PrintRow(QPainter& painter, const Metrics& metrics, int row, const QRect& rect) const;

    const XListCtrl& m_list;
    QString m_title;
    ListPrintOptions m_options;
    std::vector<int> m_rows;
    RowPaging m_paging;
    std::pair<int, int> m_fittedTo; ///< widths of a character and of the paper
    std::vector<int> m_fittedWidths;
};
