#include "features/screens/ui/dialogs/item_lists.h"

#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/texts.h"
#include "toolkit/paint/qt_geometry.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/texts.h"

#include <numeric>

namespace {

constexpr float FirstValue = -100;
constexpr Color FirstLedColor = Rgb(0, 255, 0);
constexpr int ValueLength = 10;
constexpr int ShownHeight = 150;

template <class List>
void Reorder(List& list, const std::vector<int>& order)
{
    List sorted;
    for (const int index : order)
        sorted.push_back(list[index]);
    list = std::move(sorted);
}

std::optional<Color> AskColor(Color initial, XColorButton::CustomColours& custom)
{
    const int count = std::min(static_cast<int>(custom.size()), QColorDialog::customCount());
    for (int index = 0; index < count; ++index)
        QColorDialog::setCustomColor(index, custom[index]);
    DialogColor dialog(initial);
    if (dialog.exec() != QDialog::Accepted)
        return std::nullopt;
    for (int index = 0; index < count; ++index)
        custom[index] = QColorDialog::customColor(index);
    return dialog.GetColor();
}

} // namespace

ItemListCtrl::ItemListCtrl(SWItemInfo& item) : m_item(item)
{
    AddColumn(QStringLiteral("#"), 45);
}

QSize ItemListCtrl::sizeHint() const
{
    return {DialogListCtrl::sizeHint().width(), ShownHeight};
}

void ItemListCtrl::Rebuild()
{
    DeleteAllRowsAndData();
    const int count = PrepareEntries();
    for (int row = 0; row < count; ++row) {
        AddRow({QString::number(row + 1)});
        SetCellCheck(row, 0, 0);
        FillRow(row);
    }
}

void ItemListCtrl::DeleteCheckedEntries()
{
    for (int row = GetItemCount() - 1; row >= 0; --row) {
        if (IsCellChecked(row, 0))
            DeleteEntry(row);
    }
    Rebuild();
}

SWValueListCtrl::SWValueListCtrl(SWItemInfo& item, XColorButton::CustomColours& customColours)
    : ItemListCtrl(item), m_customColours(customColours)
{
    const bool isLed = item.type == SWItemType::Led;
    AddColumn(LoadResourceText(text::Value), isLed ? 130 : 80);
    if (item.type == SWItemType::Text)
        m_stringColumn = AddColumn(LoadResourceText(text::GridPlainText), 208);
    if (item.type == SWItemType::MultiBitmap)
        m_stringColumn = AddColumn(LoadResourceText(text::SearchPathColumn), 288);
    else
        m_colorColumn = AddColumn(LoadResourceText(text::GridColor), isLed ? 100 : 80);
}

int SWValueListCtrl::PrepareEntries()
{
    std::vector<float>& values = m_item.thresholds;
    if (values.empty() && m_item.type == SWItemType::Led) {
        values = {FirstValue};
        m_item.colors = {FirstLedColor};
    }
    std::vector<int> order(values.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&values](int index) { return values[index]; });
    Reorder(values, order);
    if (m_colorColumn != NoColumn) {
        m_item.colors.resize(values.size());
        Reorder(m_item.colors, order);
    }
    if (m_stringColumn != NoColumn) {
        m_item.strings.resize(std::ssize(values));
        Reorder(m_item.strings, order);
    }
    return static_cast<int>(values.size());
}

void SWValueListCtrl::FillRow(int row)
{
    SetCellText(row, ValueColumn, FloatToString(m_item.thresholds[row]));
    SetCellEditable(row, ValueColumn);
    SetCellTextLimit(row, ValueColumn, ValueLength);
    SetCellText(row, m_stringColumn, m_item.strings.value(row));
    SetCellEditable(row, m_stringColumn);
    if (m_colorColumn != NoColumn)
        SetCellTextColors(row, m_colorColumn, {}, {}, m_item.colors[row]);
    SetCellButton(row, GetColumnCount() - 1, ButtonZone::RightEnd);
}

void SWValueListCtrl::AddEntry()
{
    PrepareEntries(); // The new one begins with the highest value, so that it stays the last.
    m_item.thresholds.push_back(m_item.thresholds.empty() ? FirstValue : m_item.thresholds.back());
    if (m_item.type == SWItemType::Led)
        m_item.colors.push_back(m_item.colors.back());
    Rebuild();
}

void SWValueListCtrl::DeleteEntry(int row)
{
    m_item.thresholds.erase(m_item.thresholds.begin() + row);
    if (m_colorColumn != NoColumn)
        m_item.colors.erase(m_item.colors.begin() + row);
    if (m_stringColumn != NoColumn)
        m_item.strings.removeAt(row);
}

bool SWValueListCtrl::OnCellEditEnd(int row, int column, QString& text)
{
    if (column == m_stringColumn) {
        m_item.strings[row] = text;
        return false;
    }
    bool isNumber = false;
    const auto value = static_cast<float>(ParseFloatValue(text, &isNumber));
    if (isNumber && text != FloatToString(m_item.thresholds[row]))
        m_item.thresholds[row] = value;
    // Not sorted yet: the next key or click is meant for this row.
    FillRow(row);
    return false;
}

bool SWValueListCtrl::OnCellButton(int row, int column, QString&)
{
    if (column == m_colorColumn) {
        m_item.colors[row] = AskColor(m_item.colors[row], m_customColours).value_or(m_item.colors[row]);
    } else if (const QString file = SelectImageFile(); !file.isEmpty()) {
        m_item.strings[row] = file;
    }
    FillRow(row);
    return false;
}
