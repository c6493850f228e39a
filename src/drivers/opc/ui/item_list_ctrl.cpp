#include "drivers/opc/ui/item_list_ctrl.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"

namespace {

using Kind = ItemColumnLook::Kind;

constexpr int MarkWidth = 48;
/// Of a text without a limit that is entered for all marked rows.
constexpr int SharedTextLength = 50;

} // namespace

OPCItemListCtrl::OPCItemListCtrl(std::vector<ItemColumnLook> looks, bool readOnly)
    : m_looks(std::move(looks)), m_readOnly(readOnly)
{
    AddColumn("#", MarkWidth, Qt::AlignHCenter);
    for (const ItemColumnLook& look : m_looks)
        AddColumn(look.heading, look.width);
}

void OPCItemListCtrl::Fill()
{
    const WaitCursor waitCursor;
    DeleteAllRowsAndData();
    for (int item = 0; item < ItemCount(); ++item) {
        const int row = AddNumberedRow();
        for (int column = 0; column < std::ssize(m_looks); ++column) {
            const ItemColumnLook& look = m_looks[column];
            const int cell = MarkColumn + 1 + column;
            if (look.kind == Kind::Check) {
                SetCellCheck(row, cell, !TextOf(row, column).isEmpty());
                EnableCellCheck(row, cell, !m_readOnly);
                continue;
            }
            if (look.kind == Kind::Choice) {
                SetCellCombo(row, cell, !m_readOnly, look.choices, static_cast<int>(look.choices.size()), 0);
            } else {
                SetCellEditable(row, cell, !m_readOnly && !look.isFixed);
                SetCellTextLimit(row, cell, look.maxLength);
            }
            SetCellText(row, cell, TextOf(row, column));
        }
    }
}

QString OPCItemListCtrl::CellText(int row, int column) const
{
    const int cell = MarkColumn + 1 + column;
    if (m_looks[column].kind == Kind::Check)
        return IsCellChecked(row, cell) ? "1" : "";
    return GetCellText(row, cell);
}

bool OPCItemListCtrl::ApplyListEdits()
{
    CommitEdit();
    int firstWrong = -1;
    for (int row = 0; row < GetItemCount(); ++row) {
        for (int column = 0; column < std::ssize(m_looks); ++column) {
            // Numbers are shown with six digits, so an untouched cell must not replace its number.
            const QString typed = CellText(row, column);
            if (typed != TextOf(row, column) && !Take(row, column, typed) && firstWrong < 0)
                firstWrong = row;
        }
    }
    if (firstWrong >= 0)
        ServiceMessageText(Format("%d: %s", firstWrong + 1, text::SyntaxError));
    return firstWrong < 0;
}

std::vector<int> OPCItemListCtrl::MarkedOrAllRows() const
{
    std::vector<int> all;
    std::vector<int> marked;
    for (int row = 0; row < GetItemCount(); ++row) {
        all.push_back(row);
        if (IsMarked(row))
            marked.push_back(row);
    }
    return marked.empty() ? all : marked;
}

int OPCItemListCtrl::FirstMarkedRow() const
{
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsMarked(row))
            return row;
    }
    return -1;
}

std::optional<QString> OPCItemListCtrl::AskForSharedText(const ItemColumnLook& look) const
{
    if (look.kind == Kind::Choice) {
        const int choice = RunSelectionWindow(look.choices);
        return choice >= 0 ? std::optional(look.choices[choice]) : std::nullopt;
    }
    const std::optional<QString> typed =
        ShowInputWindow({look.heading, look.maxLength ? look.maxLength : SharedTextLength});
    if (!typed || look.kind != Kind::Number)
        return typed;
    bool isNumber = true;
    const double number = ParseFloatValue(*typed, &isNumber);
    if (isNumber)
        return FloatToString(static_cast<float>(number));
    BeepDefault();
    return std::nullopt;
}

bool OPCItemListCtrl::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    if (column == MarkColumn) {
        AskForMarks();
        return false;
    }
    const ItemColumnLook& look = m_looks[column - MarkColumn - 1];
    if (!look.setsMarked)
        return false;
    CommitEdit();
    if (const std::optional<QString> shared = AskForSharedText(look)) {
        for (int row = 0; row < GetItemCount(); ++row) {
            if (IsMarked(row))
                SetCellText(row, column, *shared);
        }
    }
    ApplyListEdits();
    return false;
}
