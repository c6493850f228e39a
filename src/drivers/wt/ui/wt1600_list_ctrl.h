#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/wt/wt_setup_items.h"

/// The items of a setup, one in each row. A click on a heading changes all marked rows. GUI thread.
class WT1600ListCtrl : public MarkedListCtrl {
public:
    enum Column {
        Function = 1,
        Element,
        Order
    };

    WT1600ListCtrl(WTItemSetupFile& setup, bool readOnly);

protected:
    void OnCellChoiceSelected(int row, int column, int index) override;
    bool OnColumnClick(int column) override;

private:
    void ShowRow(int row);
    void ShowCell(int row, int column, const QString& text, const QStringList& choices);
    void SetCell(int row, int column, const QString& text);
    QStringList ChoicesOfColumn(int column) const;

    WTItemSetupFile& m_setup;
    const bool m_readOnly;
};
