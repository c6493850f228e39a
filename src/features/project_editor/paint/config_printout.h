#pragma once

#include "features/project_editor/paint/print_tables.h"
#include "toolkit/paint/text_drawing.h"

#include <QFont>
#include <QRect>

class QPagedPaintDevice;

/// The pages that the configuration is printed on. By itself it gives plain pages; a print layout overrides it.
/// Pages count from 1.
class ConfigPageLayout {
public:
    virtual ~ConfigPageLayout() = default;

    /// The pages before the first and after the last that has an output frame.
    virtual int CountLeadingEmptyPages() const { return 0; }
    virtual int CountTrailingEmptyPages() const { return 0; }
    /// The output frame of the first page that has one, or of those that follow it.
    virtual QRect GetLayoutFrameRect(const QPainter& painter, bool firstPage) const;
    /// Selects the frame's font and text colour.
    virtual void SelectFrameFont(QPainter& painter) const;
    /// The static items and the page number.
    virtual void PrintLayout(QPainter& /*painter*/, int /*page*/, int /*totalPages*/) {}
};

/// One print run of a configuration. GUI thread.
class ConfigPrintout {
public:
    ConfigPrintout(ConfigSession& session, const PrintSelection& selection, ConfigPageLayout& layout);

    /// False when the device failed.
    bool Print(QPagedPaintDevice& device);
    int TotalPages() const;

private:
    /// Rows of a table or, without one, lines of the basic configuration.
    struct Page {
        std::optional<std::size_t> table;
        int firstRow;
        int rowCount;
    };

    void Paginate(QPainter& painter);
    void AddColumnGroups(const PrintTable& table, int characters);
    void AddPages(const QPainter& painter, std::optional<std::size_t> table, int rows);
    void PrintConfig(QPainter& painter, int currentPage);
    void PrintRows(QPainter& painter, const QRect& area, const Page& page) const;
    void PrintCellContent(QPainter& painter, const QRect& rect, const PrintCell& cell, Qt::Alignment alignment) const;

    ConfigSession& m_session;
    PrintSelection m_selection;
    ConfigPageLayout& m_layout;
    CharCell m_cell;
    QStringList m_basicLines;
    std::vector<PrintTable> m_tables;
    std::vector<Page> m_pages;
};
