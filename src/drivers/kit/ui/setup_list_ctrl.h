#pragma once

#include "drivers/kit/setup_cell.h"
#include "drivers/kit/ui/marked_list_ctrl.h"

/// A page of a setup editor, whose cells a family's own logic describes. A click on a heading sets that column in all
/// marked rows. GUI thread.
class SetupListCtrl : public MarkedListCtrl {
public:
    /// `onEdit` shows an edited row on the other pages.
    SetupListCtrl(bool readOnly, std::function<void(int row)> onEdit);

    void RefreshRow(int row);

protected:
    /// From which column on the cells are the editor's.
    virtual int FirstEditedColumn() const = 0;
    virtual SetupCell Cell(int row, int column) const = 0;
    virtual void SetCell(int row, int column, const QString& value) = 0;
    /// What the user is asked when one value shall go to all marked rows; nothing when the column has none for them.
    virtual std::optional<SetupCell> OfferForColumn(int column, const std::vector<int>& marked) const = 0;
    virtual void SetColumn(int column, const std::vector<int>& marked, const QString& value) = 0;
    /// The caption of the question for such a value.
    virtual QString ColumnPrompt(int column) const { return GetColumnHeading(column); }
    /// For cells of the kind `Selection`. Nothing when the user cancels.
    virtual std::optional<QString> AskSelection(const SetupCell&) { return std::nullopt; }

    const bool readOnly;

    void OnCellChoiceSelected(int row, int column, int index) override;
    void OnCellCheckChanged(int row, int column, bool checked) override;
    bool OnCellEditEnd(int row, int column, QString& typed) override;
    bool OnCellButton(int row, int column, QString& text) override;
    bool OnColumnClick(int column) override;

private:
    void ShowCell(int row, int column);
    void Edit(int row, int column, const QString& value);
    void SetColumnOfMarked(int column);
    std::optional<QString> AskValue(const SetupCell& offer, int column);

    const std::function<void(int)> m_onEdit;
};
