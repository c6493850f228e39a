#pragma once

#include "toolkit/printing/list_print_layout.h"

#include <QString>

#include <map>
#include <memory>
#include <set>
#include <vector>

class QPagedPaintDevice;
class XListCtrl;

/// How a list is put on paper.
struct ListPrintOptions {
    std::shared_ptr<ListPrintLayout> printLayout; ///< Null: plain pages.
    std::set<int> lineBreakColumns;               ///< Each starts a new line within a row.
    std::map<int, int> columnWidths;              ///< By column, in list pixels, in place of the list's own.
};

/// One print run of a list: its selected rows, or all when none is selected. GUI thread only.
class ListPrinter {
public:
    ListPrinter(const XListCtrl& list, const QString& title, const ListPrintOptions& options);

    /// Prints every page. False when the device failed or rows had to be left out; the reason is logged.
    bool Print(QPagedPaintDevice& device);

    void PrintPage(QPainter& painter);
    bool IsDone() const { return m_printDone; }

private:
    struct Metrics;

    void PrintPageContent(QPainter& painter);
    Metrics SelectFont(QPainter& painter) const;
    QRect FrameRect(const QPainter& painter, int page) const;
    bool CountPages(const QPainter& painter, const Metrics& metrics);
    void PrintTable(QPainter& painter, const Metrics& metrics);
    void PrintRow(QPainter& painter, const Metrics& metrics, int row, const QRect& rect) const;
    void PrintPageNumber(QPainter& painter) const;
    void AdvanceLayoutPage(bool multiFramePageComplete);
    void Fail();
    bool RowsRemain() const { return m_nextPrintRow < m_rows.size(); }
    bool IsMultiFrame() const { return m_layout && m_layout->IsMultiFrame(); }
    int DataPage() const;

    const XListCtrl& m_list;
    QString m_title;
    ListPrintOptions m_options;
    ListPrintLayout* m_layout;
    std::vector<int> m_rows;
    std::size_t m_nextPrintRow = 0;
    std::map<int, int> m_rowsPerPage; ///< By layout page.
    int m_pageCount = 1;
    int m_pageNumber = 1;
    int m_pageTotal = 1;
    int m_layoutPage = 1;
    int m_printPass = 1;
    bool m_printDone = false;
    bool m_failed = false;
};
