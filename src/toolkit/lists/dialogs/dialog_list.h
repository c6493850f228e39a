#pragma once

#include "toolkit/lists/x_list_ctrl.h"

#include <functional>

/// The list of the table and selection dialogs. It works from the keyboard and asks for the room of its columns.
class DialogListCtrl : public XListCtrl {
public:
    DialogListCtrl();

    QSize sizeHint() const override;

    /// When it is set, a click on a heading calls it and toggles no check boxes.
    std::function<void(int column)> onColumnClick;

protected:
    bool OnColumnClick(int column) override;
};

/// Asks for a range of rows whose check boxes in column 0 are to be set or cleared.
void ChooseCheckedRows(XListCtrl& list);
