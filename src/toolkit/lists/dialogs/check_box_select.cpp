#include "toolkit/lists/dialogs/check_box_select.h"

#include "toolkit/lists/dialogs/dialog_list.h"

XCheckBoxSelect::XCheckBoxSelect(const UiText& caption, QWidget* parent)
    : XDialog(caption.isEmpty() ? "Select items" : caption, parent), columns(1)
{
}

void XCheckBoxSelect::OnInitDialog()
{
    XListCtrl* list = Body().Add(IdList, new DialogListCtrl);
    list->gridLines = true;
    list->stripedRows = true;
    for (const Column& column : columns)
        list->AddColumn(column.heading, column.width);
    for (const CheckBoxSelectInfo& info : rows)
        list->SetCellCheck(list->AddRow(info.texts), 0, info.state);
    if (widthChange > 0)
        list->setMinimumWidth(list->sizeHint().width() + widthChange);
    list->setFocus();

    AddExchange({}, [this, list] {
        int row = 0;
        for (CheckBoxSelectInfo& info : rows)
            info.state = list->IsCellChecked(row++, 0);
    });
}
