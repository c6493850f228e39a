#pragma once

#include "features/value_windows/paint/numeric/num_table.h"

class QPagedPaintDevice;

struct NumPrintJob {
    TimeRange times;
    std::vector<int> positions; ///< of the channels, in the order of their columns
    int step = 1;               ///< recorded scans for each printed row
};

/// How a printout is spread over pages. The pages run down the rows first, then on to the next columns.
struct NumPageGrid {
    int rows = 1;
    int columns = 1;
    std::int64_t step = 1;
    std::int64_t rowPages = 1;
    std::int64_t columnPages = 1;

    std::int64_t PageCount() const { return rowPages * columnPages; }
    /// Of the 0-based page.
    QString PageNumberText(std::int64_t page) const;
};

/// A time range of a table on paper. GUI thread only.
class NumPrintout {
public:
    NumPrintout(NumTable table, NumPrintJob job);

    /// With `mostRowPages`, the step is the smallest with which the whole range fits into so many pages.
    NumPageGrid MeasurePages(int rows, int columns, std::optional<int> mostRowPages = {}) const;
    /// Nothing when the data file is gone.
    std::optional<NumPage> ReadPage(const NumPageGrid& grid, std::int64_t page);
    /// On plain, numbered pages. False when the device or the data file failed.
    bool Print(QPagedPaintDevice& device);

    static QString DocumentName(const CProject& project);

private:
    NumTable m_table;
    NumPrintJob m_job;
    RecordSpan m_span;
};
