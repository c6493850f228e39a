#pragma once

#include "toolkit/lists/x_list_ctrl.h"

/// A channel list whose first column holds the row's number and a mark. Commands for many channels act on the marked
/// rows. GUI thread.
class MarkedListCtrl : public XListCtrl {
public:
    static constexpr int MarkColumn = 0;

    MarkedListCtrl();

    bool IsMarked(int row) const { return IsCellChecked(row, MarkColumn); }

protected:
    /// Appends a row without a mark and returns its index.
    int AddNumberedRow();
    /// Lets the user mark or unmark ranges of rows.
    void AskForMarks();

    /// `entries` has one element for each row.
    template <class Entry>
    void EraseMarked(std::vector<Entry>& entries) const
    {
        for (int row = GetItemCount() - 1; row >= 0; --row) {
            if (IsMarked(row))
                entries.erase(entries.begin() + row);
        }
    }
};
