#include "drivers/smart_dac/ui/smart_dac_list_ctrl.h"

#include "common/format.h"
#include "common/texts.h"
#include "drivers/smart_dac/ui/texts.h"
#include "engine/devices/texts.h"
#include "toolkit/dialogs/selection_dialogs.h"

namespace {

using Column = SmartDacColumn;

// As the channels are marked on the recorder's own pages.
constexpr Color CurrentInputColor{0x00FFFF};
constexpr Color ContactInputColor{0xFFBCA8};
constexpr Color InputColor{0x00FF00};
constexpr Color OutputColor{0x0000FF};
constexpr Color MathColor{0xFFFFFF};
constexpr Color Black{0x000000};

constexpr int VisibleChoices = 12;

struct ColumnLook {
    QString heading;
    int width;
};

std::vector<ColumnLook> InputColumns()
{
    const auto text = [](const Text& heading) { return LoadResourceText(heading); };
    return {{text(text::ScriptModeColumn), 80},
            {Format("%s/%s", text::DownloadRangeColumn, text::GridType), 125},
            {text(text::SpanMinimum), 65},
            {text(text::SpanMaximum), 65},
            {text(text::GridFormula), 60},
            {"DP", 35},
            {text(text::ScaleMinimum), 75},
            {text(text::ScaleMaximum), 75},
            {text(text::Unit), 55},
            {text(text::ReferenceChannel), 60},
            {"Bias/Preset", 80}};
}

std::vector<ColumnLook> AlarmColumns()
{
    std::vector<ColumnLook> columns;
    for (int level = 1; level <= SmartDacAlarmLevelCount; ++level) {
        columns.push_back({LoadResourceText(text::GridType) + QString::number(level), 50});
        columns.push_back({LoadResourceText(text::Value), 60});
        columns.push_back({LoadResourceText(text::AlarmHysteresis), 65});
        columns.push_back({LoadResourceText(text::AlarmRelay), 72});
    }
    columns.push_back({LoadResourceText(text::AlarmDelay), 45});
    return columns;
}

std::vector<ColumnLook> ColumnsOf(SmartDacPage page)
{
    switch (page) {
    case SmartDacPage::Input:
        return InputColumns();
    case SmartDacPage::Alarms:
        return AlarmColumns();
    case SmartDacPage::Extras:
        return {{"Tag", 150}, {"TagNo", 120}, {"Filter", 55}, {"Burnout", 65}, {"Average", 60}};
    case SmartDacPage::Math:
        return {{LoadResourceText(text::On), 40},
                {LoadResourceText(text::GridFormula), 350},
                {"DP", 50},
                {"L", 60},
                {"H", 60},
                {LoadResourceText(text::Unit), 60}};
    default:
        return {{LoadResourceText(text::Value), 90}};
    }
}

Color ColorOf(const SmartDacSetupEditing::Row& row)
{
    if (row.channel.direction != SmartDacDirection::Input)
        return OutputColor;
    switch (row.moduleKind) {
    case SmartDacModuleKind::Current:
        return CurrentInputColor;
    case SmartDacModuleKind::DigitalInput:
    case SmartDacModuleKind::DigitalInputOutput:
    case SmartDacModuleKind::Pulse:
        return ContactInputColor;
    default:
        return InputColor;
    }
}

} // namespace

SmartDacListCtrl::SmartDacListCtrl(SmartDacSetupEditing& editing, SmartDacPage page, bool readOnly,
                                   std::function<void(int)> onEdit)
    : m_editing(editing), m_page(page), m_readOnly(readOnly), m_onEdit(std::move(onEdit))
{
    stripedRows = true;
    keyboardNavigation = true;
    AddColumns();
    for (int row = 0; row < m_editing.RowCount(page); ++row) {
        AddNumberedRow();
        EnableCellCheck(row, MarkColumn, !readOnly);
        if (page != SmartDacPage::Constants)
            ShowChannel(row);
        RefreshRow(row);
    }
}

void SmartDacListCtrl::AddColumns()
{
    AddColumn("#", 60, Qt::AlignHCenter);
    if (m_page != SmartDacPage::Constants)
        AddColumn(LoadResourceText(text::Channel), 60, Qt::AlignHCenter);
    for (const ColumnLook& column : ColumnsOf(m_page))
        AddColumn(column.heading, column.width);
}

void SmartDacListCtrl::ShowChannel(int row)
{
    const auto& channels = m_editing.Channels();
    if (m_page == SmartDacPage::Math || row >= std::ssize(channels)) {
        const int number =
            m_editing.MathNumber(m_page == SmartDacPage::Math ? row : row - static_cast<int>(channels.size()));
        SetCellTextColors(row, Column::Channel, Format(m_page == SmartDacPage::Math ? "%03d" : "A%03d", number), Black,
                          MathColor);
    } else {
        SetCellTextColors(row, Column::Channel, Format("%04d", channels[row].channel.number), Black,
                          ColorOf(channels[row]));
    }
}

void SmartDacListCtrl::RefreshRow(int row)
{
    for (int column = m_page == SmartDacPage::Constants ? Column::Constant : Column::Channel + 1;
         column < GetColumnCount(); ++column)
        ShowCell(row, column);
}

void SmartDacListCtrl::RefreshAll()
{
    for (int row = 0; row < GetItemCount(); ++row)
        RefreshRow(row);
}

void SmartDacListCtrl::ShowCell(int row, int column)
{
    const SmartDacCell cell = m_editing.Cell(m_page, row, column);
    const bool editable = cell.editable && !m_readOnly;
    const bool isCheck = cell.kind == SmartDacCell::Kind::Check;
    SetCellCombo(row, column, cell.kind == SmartDacCell::Kind::Choice, cell.choices, VisibleChoices,
                 static_cast<int>(cell.choices.indexOf(cell.text)));
    EnableCellDropDown(row, column, editable);
    SetCellCheck(row, column, isCheck ? cell.text.toInt() : ListCellInfo::NoCheckBox);
    EnableCellCheck(row, column, editable);
    SetCellEditable(row, column, editable && cell.kind == SmartDacCell::Kind::Text);
    if (cell.maxLength > 0)
        SetCellTextLimit(row, column, cell.maxLength);
    SetCellText(row, column, isCheck ? QString() : cell.text);
}

void SmartDacListCtrl::Edit(int row, int column, const QString& value)
{
    m_editing.SetCell(m_page, row, column, value);
    RefreshRow(row);
    m_onEdit(row);
}

void SmartDacListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    Edit(row, column, m_editing.Cell(m_page, row, column).choices.value(index));
}

void SmartDacListCtrl::OnCellCheckChanged(int row, int column, bool checked)
{
    if (column != MarkColumn)
        Edit(row, column, checked ? "1" : "0");
}

bool SmartDacListCtrl::OnCellEditEnd(int row, int column, QString& typed)
{
    Edit(row, column, typed);
    typed = m_editing.Cell(m_page, row, column).text;
    return true;
}

bool SmartDacListCtrl::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    CommitEdit();
    if (column == MarkColumn)
        AskForMarks();
    else if (column > Column::Channel || m_page == SmartDacPage::Constants)
        SetColumnOfMarked(column);
    return false;
}

void SmartDacListCtrl::SetColumnOfMarked(int column)
{
    std::vector<int> marked;
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsMarked(row))
            marked.push_back(row);
    }
    const std::optional<SmartDacCell> offer = m_editing.OfferForColumn(m_page, column, marked);
    if (!offer)
        return;
    std::optional<QString> value;
    if (offer->kind == SmartDacCell::Kind::Check) {
        if (const std::optional<bool> on = RunCheckDialog())
            value = *on ? "1" : "0";
    } else if (offer->kind == SmartDacCell::Kind::Choice) {
        if (const int choice = RunSelectionWindow(offer->choices, GetColumnHeading(column)); choice >= 0)
            value = offer->choices[choice];
    } else {
        value = ShowInputWindow({GetColumnHeading(column), offer->maxLength});
    }
    if (!value)
        return;
    m_editing.SetColumn(m_page, column, marked, *value);
    for (const int row : marked) {
        RefreshRow(row);
        m_onEdit(row);
    }
}
