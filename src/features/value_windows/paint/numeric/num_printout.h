#pragma once

#include "engine/project/change/channel_watch.h"
#include "features/value_windows/paint/numeric/num_table.h"
#include "toolkit/printing/paint/page_layout.h"

struct NumPrintJob {
    TimeRange times;
    std::vector<int> positions; ///< of the channels, in the order of their columns
    int step = 1;               ///< recorded scans for each printed row
    /// In place of `step`: the smallest with which the whole range fits into so many pages.
    std::optional<int> mostRowPages = {};
};

/// How a printout is spread over pages. The pages run down the rows first, then on to the next columns.
struct NumPageGrid {
    RowPaging rows;
    int columns = 1;
    std::int64_t step = 1;
    std::int64_t rowPages = 1;
    std::int64_t columnPages = 1;

    std::int64_t PageCount() const { return rowPages * columnPages; }
    /// Of the 0-based page.
    QString PageNumberSuffix(std::int64_t page) const;
};

/// A time range of a table on paper. GUI thread only.
class NumPrintout : public PageContent {
public:
    NumPrintout(NumTable table, NumPrintJob job);

    bool HasRecords() const { return m_span.count > 0; }
    NumPageGrid MeasurePages(RowPaging rows, int columns) const;
    /// Nothing when the data file is gone.
    std::optional<NumPage> ReadPage(const NumPageGrid& grid, std::int64_t page);
    PrintScope Scope(const QString& printId) const;

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }
    QString PageNumberSuffix(int page) const override { return m_grid.PageNumberSuffix(page); }

    static QString DocumentName(const CProject& project);

private:
    QRect Prepare(QPainter& painter, const OutputArea& area);

    NumTable m_table;
    const ChannelWatch m_channels;
    NumPrintJob m_job;
    RecordSpan m_span;
    NumPageGrid m_grid;
};
