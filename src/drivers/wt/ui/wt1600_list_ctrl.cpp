#include "drivers/wt/ui/wt1600_list_ctrl.h"

#include "drivers/wt/texts.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "workbench/texts.h"

namespace {

constexpr int VisibleChoices = 20;

} // namespace

WT1600ListCtrl::WT1600ListCtrl(WTItemSetupFile& setup, bool readOnly) : m_setup(setup), m_readOnly(readOnly)
{
    AddColumn("#", 60, Qt::AlignHCenter);
    AddColumn(LoadResourceText(text::GridType), 100);
    AddColumn(LoadResourceText(text::PowerMeterElement), 70);
    if (setup.HasOrders())
        AddColumn(LoadResourceText(text::HarmonicOrder), 80);
    for (std::size_t item = 0; item < setup.Items().size(); ++item) {
        const int row = AddNumberedRow();
        EnableCellCheck(row, MarkColumn, !readOnly);
        ShowRow(row);
    }
}

void WT1600ListCtrl::ShowRow(int row)
{
    const WTSetupItemInfo& item = m_setup.Items()[row];
    ShowCell(row, Function, item.function, m_setup.Functions());
    ShowCell(row, Element, item.element, m_setup.ElementsFor(item.function));
    if (m_setup.HasOrders())
        ShowCell(row, Order, item.order, m_setup.OrdersFor(item.function));
}

void WT1600ListCtrl::ShowCell(int row, int column, const QString& text, const QStringList& choices)
{
    SetCellCombo(row, column, !choices.isEmpty(), choices, VisibleChoices, static_cast<int>(choices.indexOf(text)));
    EnableCellDropDown(row, column, !m_readOnly);
    SetCellText(row, column, text);
}

void WT1600ListCtrl::SetCell(int row, int column, const QString& text)
{
    if (column == Function)
        m_setup.SetFunction(row, text);
    else if (column == Element)
        m_setup.SetElement(row, text);
    else
        m_setup.SetOrder(row, text);
    ShowRow(row);
}

void WT1600ListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    const QString& function = m_setup.Items()[row].function;
    const QStringList choices = column == Function  ? m_setup.Functions()
                                : column == Element ? m_setup.ElementsFor(function)
                                                    : m_setup.OrdersFor(function);
    SetCell(row, column, choices.value(index));
}

QStringList WT1600ListCtrl::ChoicesOfColumn(int column) const
{
    if (column == Function)
        return m_setup.Functions();
    QStringList choices;
    for (int row = 0; row < GetItemCount(); ++row) {
        const QString& function = m_setup.Items()[row].function;
        const QStringList offered = column == Element ? m_setup.ElementsFor(function) : m_setup.OrdersFor(function);
        if (IsMarked(row) && offered.size() > choices.size())
            choices = offered;
    }
    return choices;
}

bool WT1600ListCtrl::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    if (column == MarkColumn) {
        AskForMarks();
        return false;
    }
    const QStringList choices = ChoicesOfColumn(column);
    const int choice = choices.isEmpty() ? -1 : RunSelectionWindow(choices, GetColumnHeading(column));
    for (int row = 0; choice >= 0 && row < GetItemCount(); ++row) {
        if (IsMarked(row))
            SetCell(row, column, choices[choice]);
    }
    return false;
}
