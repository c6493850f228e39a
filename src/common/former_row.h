#pragma once

#include <vector>

/// Where a row of a list stood before the list was edited. The row takes it along, whatever is inserted, deleted, moved
/// or typed, so that those who use the row can follow. In a row type, the member has the name `formerRow`.
struct FormerRow {
    static constexpr int None = -1;    ///< The row is new.
    static constexpr int Unknown = -2; ///< The row came with others from a file or from a device.

    int number = None;

    /// Says nothing of what the row holds.
    bool operator==(const FormerRow&) const { return true; }
};

/// When editing begins.
template <class Row>
void NumberRows(std::vector<Row>& rows)
{
    for (int number = 0; Row & row : rows)
        row.formerRow.number = number++;
}

/// For those that were read from a file.
template <class Row>
std::vector<Row> WithUnknownRows(std::vector<Row> rows)
{
    for (Row& row : rows)
        row.formerRow.number = FormerRow::Unknown;
    return rows;
}

template <class Row>
std::vector<FormerRow> FormerRowsOf(const std::vector<Row>& rows)
{
    std::vector<FormerRow> former;
    for (const Row& row : rows)
        former.push_back(row.formerRow);
    return former;
}
