#include "drivers/kit/ui/setup_list_ctrl.h"

#include "toolkit/dialogs/selection_dialogs.h"

namespace {

constexpr int VisibleChoices = 12;

} // namespace

SetupListCtrl::SetupListCtrl(bool isReadOnly, std::function<void(int)> onEdit)
    : readOnly(isReadOnly), m_onEdit(std::move(onEdit))
{
    stripedRows = true;
    keyboardNavigation = true;
}

void SetupListCtrl::RefreshRow(int row)
{
    for (int column = FirstEditedColumn(); column < GetColumnCount(); ++column)
        ShowCell(row, column);
}

void SetupListCtrl::ShowCell(int row, int column)
{
    const SetupCell cell = Cell(row, column);
    const bool editable = cell.editable && !readOnly;
    const bool isCheck = cell.kind == SetupCell::Kind::Check;
    const bool isSelection = cell.kind == SetupCell::Kind::Selection;
    SetCellCombo(row, column, cell.kind == SetupCell::Kind::Choice, cell.choices, VisibleChoices,
                 static_cast<int>(cell.choices.indexOf(cell.text)));
    EnableCellDropDown(row, column, editable);
    SetCellCheck(row, column, isCheck ? cell.text.toInt() : ListCellInfo::NoCheckBox);
    EnableCellCheck(row, column, editable);
    SetCellButton(row, column, isSelection || cell.hasButton ? ButtonZone::RightEnd : ButtonZone::None);
    EnableCellButton(row, column, editable);
    SetCellEditable(row, column, editable && cell.kind == SetupCell::Kind::Text);
    if (cell.maxLength > 0)
        SetCellTextLimit(row, column, cell.maxLength);
    SetCellText(row, column, isCheck ? QString() : cell.text);
}

void SetupListCtrl::Edit(int row, int column, const QString& value)
{
    SetCell(row, column, value);
    RefreshRow(row);
    m_onEdit(row);
}

void SetupListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    Edit(row, column, Cell(row, column).choices.value(index));
}

void SetupListCtrl::OnCellCheckChanged(int row, int column, bool checked)
{
    if (column != MarkColumn)
        Edit(row, column, checked ? "1" : "0");
}

bool SetupListCtrl::OnCellEditEnd(int row, int column, QString& typed)
{
    Edit(row, column, typed);
    typed = Cell(row, column).text;
    return true;
}

bool SetupListCtrl::OnCellButton(int row, int column, QString& text)
{
    const std::optional<QString> chosen = AskSelection(Cell(row, column));
    if (!chosen)
        return false;
    Edit(row, column, *chosen);
    text = Cell(row, column).text;
    return true;
}

bool SetupListCtrl::OnColumnClick(int column)
{
    if (readOnly)
        return false;
    CommitEdit();
    if (column == MarkColumn)
        AskForMarks();
    else if (column >= FirstEditedColumn())
        SetColumnOfMarked(column);
    return false;
}

std::optional<QString> SetupListCtrl::AskValue(const SetupCell& offer, int column)
{
    switch (offer.kind) {
    case SetupCell::Kind::Check: {
        const std::optional<bool> on = RunCheckDialog();
        return on ? std::optional<QString>(*on ? "1" : "0") : std::nullopt;
    }
    case SetupCell::Kind::Choice: {
        const int choice = RunSelectionWindow(offer.choices, ColumnPrompt(column));
        return choice >= 0 ? std::optional(offer.choices[choice]) : std::nullopt;
    }
    case SetupCell::Kind::Selection:
        return AskSelection(offer);
    default:
        return ShowInputWindow({ColumnPrompt(column), offer.maxLength});
    }
}

void SetupListCtrl::SetColumnOfMarked(int column)
{
    std::vector<int> marked;
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsMarked(row))
            marked.push_back(row);
    }
    const std::optional<SetupCell> offer = OfferForColumn(column, marked);
    const std::optional<QString> value = offer ? AskValue(*offer, column) : std::nullopt;
    if (!value)
        return;
    SetColumn(column, marked, *value);
    for (const int row : marked) {
        RefreshRow(row);
        m_onEdit(row);
    }
}
