#include "features/project_editor/ui/project/extras/columns_page.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "features/project_editor/grid_cells.h"
#include "features/project_editor/ui/project/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"

namespace {

enum ListColumn : int {
    PlaceColumn,
    NameColumn,
    WidthColumn
};

constexpr int SmallestWidth = 20;
constexpr int WidthDigits = 3;

QStringList SplitItems(QString lines)
{
    QStringList items = lines.remove(u'\r').split(u'\n');
    if (items.last().isEmpty())
        items.removeLast();
    return items;
}

} // namespace

DialogUserColumns::DialogUserColumns(const UserColumnDef& shown, bool headerLocked)
    : XDialog("User column settings"), definition(shown)
{
    using enum UserColumnType;
    SetInitialSize(360, 300);
    Body().Edit(IdHeader, "Header text:", definition.name).SetEnabled(!headerLocked);
    const auto type = Body()
                          .Choice(IdType, "Column type:", definition.type,
                                  {"Text", "Check box", "Dropdown list", "Text + dropdown list", "Serial number"})
                          .SetEnabled(!headerLocked);
    const auto is = [type](UserColumnType which) { return type->currentIndex() == static_cast<int>(which); };
    Body().Number(IdLength, "Text length:", definition.maximumLength).VisibleIf([is] {
        return !is(CheckBox) && !is(List);
    });
    const Bound<QString> items{
        [this] { return definition.choices.isEmpty() ? QString() : QString(definition.choices.join(u'\n') + u'\n'); },
        [this](const QString& lines) { definition.choices = SplitItems(lines); }};
    Body().MultiLine(IdItems, "List items:", items, 6).VisibleIf([is] { return is(List) || is(EditableList); });
}

class DialogProjectColumns::PCListCtrl : public DialogListCtrl {
public:
    explicit PCListCtrl(DialogProjectColumns& page) : m_page(page)
    {
        highlightSelection = true;
        headerChecks = false;
        setSelectionMode(SingleSelection);
        AddColumn("Column", 65);
        AddColumn("Type", 160);
        AddColumn("Width", 102);
    }

protected:
    void OnCellCheckChanged(int row, int, bool checked) override
    {
        m_page.EntryOf(m_page.m_order.at(row)).visible = checked;
    }

    bool OnColumnClick(int) override { return false; }

private:
    DialogProjectColumns& m_page;
};

DialogProjectColumns::DialogProjectColumns(const CProject& project, ProjectSettings& settings,
                                           const ColumnPageRules& rules, std::optional<ConfigColumn> initialColumn)
    : XPropertyPage("Columns"), m_project(project), m_settings(settings), m_rules(rules), m_initialColumn(initialColumn)
{
    SetHelpContext(text::ProjectExtrasTopic.id);
    m_list = Body().Add(IdList, new PCListCtrl(*this), "Columns settings:").SetEnabled(!rules.readOnly);
    for (int index = 1; index < ConfigColumnCount; ++index) {
        WriteTrace(Format("UC %d,%d", index, settings.columns[index].position));
        m_order.push_back(static_cast<ConfigColumn>(index));
        m_list->AddRow({QString::number(index)});
    }
    std::ranges::stable_sort(m_order, {}, [this](ConfigColumn column) { return EntryOf(column).position; });
    FillColumnList();

    const auto editable = [this] { return !m_rules.readOnly && GetSelectedColumn(); };
    Form row = Body().Row();
    m_width = row.Edit(IdWidth, "Width:").MaxLength(WidthDigits).Width(6).EnabledIf(editable).OnChange([this] {
        OnWidthTyped();
    });
    const auto position = row.Choice(IdPosition, "Position:", {}, {}).Width(5).EnabledIf(editable);
    FillComboWithNumbers(*position, 1, ConfigColumnCount - 1);
    m_position = position.OnChange([this] { OnPositionChosen(); });
    row.Button(IdOptions, "Options...", [this] { OnOptions(); }).EnabledIf([this] {
        return GetSelectedColumn() && UserColumnIndex(*GetSelectedColumn());
    });
    connect(m_list->selectionModel(), &QItemSelectionModel::selectionChanged, SignalContext(),
            [this] { UpdateControls(); });
}

void DialogProjectColumns::OnInitDialog()
{
    if (const auto found = std::ranges::find(m_order, m_initialColumn.value_or(ConfigColumn::Number));
        found != m_order.end()) {
        const int row = static_cast<int>(found - m_order.begin());
        m_list->SelectRow(row);
        // Once the list has its size.
        QMetaObject::invokeMethod(
            m_list, [this, row] { m_list->EnsureVisible(row); }, Qt::QueuedConnection);
    }
    UpdateControls();
}

std::optional<ConfigColumn> DialogProjectColumns::GetSelectedColumn() const
{
    const int row = m_list->GetFirstSelectedRow();
    return row < 0 ? std::nullopt : std::optional(m_order.at(row));
}

bool DialogProjectColumns::MayToggle(ConfigColumn column) const
{
    if (column == ConfigColumn::SavingType || column == ConfigColumn::SavingValue)
        return m_rules.savingColumnsUsable;
    return !UserColumnIndex(column) || !(m_rules.userColumnsLocked || m_rules.headersLocked);
}

void DialogProjectColumns::FillColumnList()
{
    for (int row = 0; row < std::ssize(m_order); ++row) {
        const ConfigColumn column = m_order[row];
        const std::optional<int> user = UserColumnIndex(column);
        m_list->SetCellCheck(row, PlaceColumn, EntryOf(column).visible);
        m_list->EnableCellCheck(row, PlaceColumn, MayToggle(column));
        m_list->SetCellText(row, NameColumn,
                            user ? Format("User column %d", *user + 1) : GetColumnHeading(m_project, column));
        m_list->SetCellText(row, WidthColumn, QString::number(EntryOf(column).width));
    }
}

void DialogProjectColumns::UpdateControls()
{
    const QSignalBlocker quiet[] = {QSignalBlocker(m_width), QSignalBlocker(m_position)};
    const std::optional<ConfigColumn> column = GetSelectedColumn();
    m_position->setCurrentIndex(m_list->GetFirstSelectedRow());
    m_width->setText(column ? QString::number(EntryOf(*column).width) : QString());
    UpdateRules();
}

void DialogProjectColumns::OnWidthTyped()
{
    if (const std::optional<ConfigColumn> column = GetSelectedColumn()) {
        EntryOf(*column).width = std::max(LeadingInt(m_width->text()), SmallestWidth);
        FillColumnList();
    }
}

void DialogProjectColumns::OnPositionChosen()
{
    const std::optional<ConfigColumn> column = GetSelectedColumn();
    if (!column)
        return;
    std::erase(m_order, *column);
    m_order.insert(m_order.begin() + m_position->currentIndex(), *column);
    for (int row = 0; row < std::ssize(m_order); ++row)
        EntryOf(m_order[row]).position = row + 1;
    FillColumnList();
    m_list->clearSelection();
}

void DialogProjectColumns::OnOptions()
{
    UserColumnDef& definition = m_settings.userColumns.at(UserColumnIndex(GetSelectedColumn().value()).value());
    DialogUserColumns dialog(definition, m_rules.headersLocked);
    // A read-only page only shows it.
    dialog.OkButton().SetEnabled(!m_rules.readOnly);
    if (dialog.DoModal() == IdOk)
        definition = dialog.definition;
}
