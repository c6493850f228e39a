#include "toolkit/lists/dialogs/setting_table_dialog.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "platform/file_error.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "toolkit/lists/texts.h"

#include <algorithm>

namespace {

constexpr int NumberColumn = 0;
constexpr int FirstColumn = 1;
constexpr int SecondColumn = 2;

constexpr int NumberWidth = 50;
constexpr int PairedWidth = 280;
constexpr int ChoiceWidth = 330;
constexpr int TextWidth = 420;
constexpr int VisibleChoices = 15;
constexpr Color RowCheckColor = 0x7878FF;

constexpr int AddAnswerLength = 6;
constexpr int PositionAnswerLength = 5;
constexpr int CommonTextLength = 100;
constexpr int MaxImportLines = 1000;
constexpr int MaxImportLineLength = 999;

QString AskForTextFile(FilePrompt::Kind kind)
{
    return ChooseFile({.kind = kind, .description = "Files (*.txt)", .pattern = "*.txt", .defaultExtension = "txt"});
}

int NumberOr(const QString& text, int fallback)
{
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    return isNumber ? number : fallback;
}

/// An overlong line continues as the next one.
QStringList ImportedLines(const QByteArray& content)
{
    QStringList lines;
    for (qsizetype start = 0; start < content.size() && lines.size() < MaxImportLines;) {
        QByteArray line = content.mid(start, MaxImportLineLength);
        if (const qsizetype end = line.indexOf('\n'); end >= 0)
            line.truncate(end + 1);
        start += line.size();
        line.truncate(std::ranges::find_if(line, [](char c) { return c == '\r' || c == '\n' || c == '\0'; }) -
                      line.begin());
        lines.append(FromStoredText(line));
    }
    return lines;
}

void SetValueCell(XListCtrl& list, int row, int column, const QStringList& choices, const QString& value)
{
    if (choices.isEmpty()) {
        list.SetCellText(row, column, value);
        list.SetCellEditable(row, column);
    } else {
        list.SetCellComboByText(row, column, true, choices, VisibleChoices, value, true);
    }
}

} // namespace

DialogSettingTable::DialogSettingTable(SettingTable& table, QWidget* parent)
    : XDialog(table.caption.isEmpty() ? "Text table" : table.caption, parent), m_table(table),
      m_list(new DialogListCtrl)
{
    m_list->gridLines = true;
    m_list->onColumnClick = [this](int column) { OnHeadingClicked(column); };
    Body().Add(IdList, m_list);
    AddColumns();
    for (int row = 0; row < table.first.values.size(); ++row) {
        InsertValueRow(row, table.first.values[row], table.second ? table.second->values.value(row) : QString());
        m_list->SetRowData(row, row);
    }

    if (!table.comboEntries.isEmpty())
        Body().Choice(IdCombo, {}, table.comboSelection, table.comboEntries);
    AddRowButtons();
    AddExchange({}, [this] { Store(); });
}

void DialogSettingTable::AddColumns()
{
    const auto headingOf = [](const SettingTable::Column& column) {
        return column.heading.isEmpty() ? UiText(text::TextColumnHeading) : column.heading;
    };
    const int singleWidth = m_table.first.choices.isEmpty() ? TextWidth : ChoiceWidth;
    m_list->AddColumn("#", NumberWidth, Qt::AlignHCenter);
    m_list->AddColumn(headingOf(m_table.first), m_table.second ? PairedWidth : singleWidth);
    if (m_table.second)
        m_list->AddColumn(headingOf(m_table.first.heading.isEmpty() ? m_table.first : *m_table.second), PairedWidth);
}

void DialogSettingTable::AddRowButtons()
{
    const auto add = [this](SettingTableButton button, int id, const char* caption, auto handler) {
        if (m_table.buttons.Has(button)) {
            AddButton(id, caption, [this, handler] {
                m_list->CommitEdit();
                (this->*handler)();
            });
        }
    };
    add(SettingTableButton::Add, IdAdd, "&Add", &DialogSettingTable::OnAdd);
    add(SettingTableButton::Delete, IdDelete, "&Delete", &DialogSettingTable::OnDelete);
    add(SettingTableButton::Import, IdImport, "&Import", &DialogSettingTable::OnImport);
    add(SettingTableButton::Export, IdExport, "&Export", &DialogSettingTable::OnExport);
}

void DialogSettingTable::InsertNumberedRow(int row)
{
    m_list->InsertRow(row, QString::number(row + 1));
    m_list->SetRowData(row, FormerRow::None);
    m_list->SetCellCheck(row, NumberColumn, 0);
    m_list->SetCellCheckColor(row, NumberColumn, RowCheckColor);
}

void DialogSettingTable::InsertValueRow(int row, const QString& first, const QString& second)
{
    InsertNumberedRow(row);
    SetValueCell(*m_list, row, FirstColumn, m_table.first.choices, first);
    if (m_table.second)
        SetValueCell(*m_list, row, SecondColumn, m_table.second->choices, second);
}

void DialogSettingTable::Renumber()
{
    for (int row = 0; row < m_list->GetItemCount(); ++row)
        m_list->SetCellText(row, NumberColumn, QString::number(row + 1));
}

QStringList DialogSettingTable::ColumnTexts(int column) const
{
    QStringList texts;
    for (int row = 0; row < m_list->GetItemCount(); ++row)
        texts.append(m_list->GetCellText(row, column));
    return texts;
}

void DialogSettingTable::Store()
{
    m_list->CommitEdit();
    m_table.first.values = ColumnTexts(FirstColumn);
    if (m_table.second)
        m_table.second->values = ColumnTexts(SecondColumn);
    m_table.rows.clear();
    for (int row = 0; row < m_list->GetItemCount(); ++row)
        m_table.rows.push_back({static_cast<int>(m_list->GetRowData(row))});
}

void DialogSettingTable::OnAdd()
{
    const int rows = m_list->GetItemCount();
    const QString preset = Format("%d,1", rows + 1);
    const std::optional<QString> answer = ShowInputWindow(InputPrompt{
        .caption = text::AddNewItems, .maxLength = std::max(AddAnswerLength, int(preset.size())), .preset = preset});
    if (!answer || answer->isEmpty())
        return;
    const int position = NumberOr(answer->section(',', 0, 0), rows + 1);
    const int count = NumberOr(answer->section(',', 1, 1), 1);
    for (int added = 0; position > 0 && added < count; ++added)
        InsertValueRow(std::min(position - 1, rows) + added, {}, {});
    Renumber();
}

void DialogSettingTable::OnDelete()
{
    for (int row = m_list->GetItemCount() - 1; row >= 0; --row) {
        if (m_list->IsCellChecked(row, NumberColumn))
            m_list->DeleteRow(row);
    }
    Renumber();
}

void DialogSettingTable::OnImport()
{
    const QString path = AskForTextFile(FilePrompt::Kind::Open);
    if (path.isEmpty())
        return;
    const int rows = m_list->GetItemCount();
    const std::optional<QString> answer = ShowInputWindow(InputPrompt{.caption = text::InsertPosition,
                                                                      .maxLength = PositionAnswerLength,
                                                                      .flags = XSI_NARROW,
                                                                      .preset = QString::number(rows + 1)});
    if (!answer || answer->isEmpty())
        return;
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content) {
        ShowSystemErrorMessage(platform::LastErrorCode(), path);
        return;
    }

    int row = std::clamp(NumberOr(*answer, 0) - 1, 0, rows);
    for (const QString& line : ImportedLines(*content)) {
        InsertNumberedRow(row);
        m_list->SetRowData(row, FormerRow::Unknown);
        SetValueCell(*m_list, row, FirstColumn, {}, line.left(m_table.maxImportLength));
        if (m_table.second)
            SetValueCell(*m_list, row, SecondColumn, m_table.second->choices, {});
        ++row;
    }
    Renumber();
}

void DialogSettingTable::OnExport()
{
    if (m_list->GetItemCount() == 0)
        return;
    const QString path = AskForTextFile(FilePrompt::Kind::Save);
    if (!path.isEmpty() && !WriteFileWithCrc(path, ToStoredText(ColumnTexts(FirstColumn).join("\r\n") + "\r\n"), false))
        ShowSystemErrorMessage(platform::LastErrorCode(), path);
}

/// The heading of the values applies one value to all checked rows.
void DialogSettingTable::OnHeadingClicked(int column)
{
    if (column == NumberColumn)
        ChooseCheckedRows(*m_list);
    if (column != FirstColumn)
        return;

    const QStringList& choices = m_table.first.choices;
    std::optional<QString> value;
    if (choices.isEmpty())
        value = ShowInputWindow(InputPrompt{.maxLength = CommonTextLength});
    else if (const int index = RunSelectionWindow(choices); index >= 0)
        value = choices.value(index);
    for (int row = 0; value && row < m_list->GetItemCount(); ++row) {
        if (m_list->IsCellChecked(row, NumberColumn))
            m_list->SetCellText(row, FirstColumn, *value);
    }
}

bool RunSettingTable(SettingTable& table)
{
    return DialogSettingTable(table).DoModal() == IdOk;
}
