#include "features/settings_sheet/ui/page_controls.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/system/program_state.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/files/file_selection.h"
#include "toolkit/forms/form_host.h"
#include "workbench/dialogs/settings_controls.h"

#include <QHeaderView>

namespace {

constexpr int RowHeight = 20;
constexpr int NumberWidth = 32;
constexpr int ConnectWidth = 70;

} // namespace

SettingsList::SettingsList(int rows) : m_rows(rows)
{
    gridLines = true;
    headerChecks = false;
    SetRowHeight(RowHeight);
}

QSize SettingsList::sizeHint() const
{
    const int rowsHeight = m_rows * verticalHeader()->defaultSectionSize();
    return {DialogListCtrl::sizeHint().width(),
            rowsHeight + horizontalHeader()->sizeHint().height() + 4 * frameWidth()};
}

void SettingsList::StretchColumn(int column)
{
    horizontalHeader()->setSectionResizeMode(column, QHeaderView::Stretch);
}

void SettingsList::SetEditableCell(int row, int column, const QString& text, int limit)
{
    SetCellText(row, column, text);
    SetCellEditable(row, column);
    SetCellTextLimit(row, column, limit);
}

void SettingsList::AddConnectionColumns()
{
    AddColumn("#", NumberWidth, Qt::AlignHCenter);
    AddColumn("Connect", ConnectWidth);
}

int SettingsList::AddConnectionRow(bool connect)
{
    const int row = AddRow({Format(" %d", GetItemCount() + 1)});
    SetCellCheck(row, ConnectColumn, connect);
    return row;
}

bool SettingsList::OnCellButton(int row, int column, QString& text)
{
    // A drop-down cell reports its opening here too.
    if (!onButton || GetCellInfo(row, column)->isDropDown)
        return false;
    const QString chosen = onButton(row, column);
    if (!chosen.isEmpty())
        text = chosen;
    return !chosen.isEmpty();
}

void ExchangeList(FormHost& host, SettingsList& list, std::function<void()> fill, std::function<void()> store)
{
    host.AddExchange(
        [&list, fill = std::move(fill)] {
            list.DeleteAllRowsAndData();
            fill();
        },
        [&list, store = std::move(store)] {
            list.CommitEdit();
            store();
        });
}

Bound<QString> ClampedNumber(int& variable, int minimum, int maximum)
{
    return {
        [&variable] { return QString::number(variable); },
        [=, &variable](const QString& text) { variable = std::clamp(LeadingInt(ToCodePage(text)), minimum, maximum); }};
}

Field<XEdit> AddFolderField(Form form, int editId, int buttonId, const UiText& label, QString& path)
{
    return AddPathField(form, editId, buttonId, label, path, [] { return SelectFolder(); })
        .MaxLength(MaxSettingsPathLength);
}

bool RunsBesideService()
{
    return GetProgramMode() == ProgramMode::ServiceClient || Connected<RemoteClient>().IsServiceConnectionOpen();
}
