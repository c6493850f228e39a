#pragma once

#include "features/project_editor/paint/print_tables.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/printing/paint/page_content.h"

/// One print run of a configuration. GUI thread.
class ConfigPrintout : public PageContent {
public:
    ConfigPrintout(ConfigSession& session, const PrintSelection& selection);

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }
    bool NumbersPlainPages() const override { return false; }

private:
    /// Rows of a table or, without one, lines of the basic configuration.
    struct Page {
        std::optional<std::size_t> table;
        int firstRow;
        int rowCount;
    };

    void AddColumnGroups(const PrintTable& table, int characters);
    void AddPages(const RowPaging& lines, std::optional<std::size_t> table, int rows);
    void PrintRows(QPainter& painter, const QRect& area, const Page& page) const;
    void PrintCellContent(QPainter& painter, const QRect& rect, const PrintCell& cell, Qt::Alignment alignment) const;

    ConfigSession& m_session;
    PrintSelection m_selection;
    CharCell m_cell;
    QStringList m_basicLines;
    std::vector<PrintTable> m_tables;
    std::vector<Page> m_pages;
};
