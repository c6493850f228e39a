// The columns, rows and cells of XListCtrl. Its reaction to the user is in x_list_ctrl_input.cpp.

#include "toolkit/lists/x_list_ctrl.h"

#include "toolkit/lists/list_cell_painting.h"
#include "toolkit/lists/list_editors.h"
#include "toolkit/lists/list_header.h"
#include "toolkit/lists/list_model.h"
#include "toolkit/paint/qt_geometry.h"

#include <QPaintEvent>
#include <QPainter>

#include <algorithm>
#include <numeric>

namespace {

constexpr int StripeDarkening = 5;
constexpr int RowPadding = 3;
constexpr int LeastRowHeight = CheckBoxSize + 6;
constexpr Color WindowTextColor = 0x000000;

bool HasChoice(const ListCellInfo& cell, int index)
{
    return cell.choices && index >= 0 && index < cell.choices->entries.size();
}

void Choose(ListCellInfo& cell, int index)
{
    if (!HasChoice(cell, index))
        return;
    cell.choices->choiceIndex = index;
    cell.text = cell.choices->entries.at(index);
}

/// Of a new row, whose first text this is.
std::vector<ListCellInfo> MakeCells(int columns, const QString& text, Color textColor, Color backColor)
{
    std::vector<ListCellInfo> cells(static_cast<std::size_t>(columns));
    for (ListCellInfo& cell : cells) {
        cell.textColor = textColor;
        cell.backColor = backColor;
    }
    if (!cells.empty())
        cells.front().text = text;
    return cells;
}

Color BackColorOf(const XListCtrl& list, int row)
{
    const int delta = list.stripedRows && row % 2 != 0 ? -StripeDarkening : 0;
    return AdjustColor(list.backgroundColor, delta, delta, delta);
}

} // namespace

void SetLateRows(XListCtrl& list, int count, std::function<void(int row)> fill)
{
    auto& model = static_cast<ListModel&>(*list.model());
    model.SetLateRows(count, [&list, fill = std::move(fill)](int row, ListRow& info) {
        info.cells = MakeCells(list.GetColumnCount(), {}, WindowTextColor, BackColorOf(list, row));
        fill(row);
    });
}

XListCtrl::XListCtrl(QWidget* parent) : QTableView(parent), m_model(new ListModel(this))
{
    const auto indicatorOf = [this](int column) {
        const ListColumn* info = m_model->Column(column);
        return info && info->checkBoxCount > 0 ? GetColumnHeaderCheck(column) : -1;
    };
    m_header = new CXHeaderCtrl(indicatorOf, this);
    setHorizontalHeader(m_header);
    setModel(m_model);
    setItemDelegate(new ListCellDelegate(*this));
    setSelectionBehavior(SelectRows);
    setEditTriggers(NoEditTriggers);
    setHorizontalScrollMode(ScrollPerPixel);
    setShowGrid(false);
    setTabKeyNavigation(false);
    setWordWrap(false);
    verticalHeader()->hide();
    verticalHeader()->setMinimumSectionSize(1);
    UpdateRowHeight();

    // The table would select the whole column.
    disconnect(m_header, &QHeaderView::sectionPressed, this, nullptr);
    disconnect(m_header, &QHeaderView::sectionEntered, this, nullptr);
    connect(m_header, &QHeaderView::sectionClicked, this, &XListCtrl::ClickHeader);
}

XListCtrl::~XListCtrl()
{
    CloseEditor();
    CloseDropDown();
}

template <typename Change>
bool XListCtrl::ChangeCell(int row, int column, Change change)
{
    ListCellInfo* cell = m_model->Cell(row, column);
    if (!cell)
        return false;
    change(*cell);
    RedrawCell(row, column);
    return true;
}

// Columns

int XListCtrl::InsertColumn(int column, const QString& heading, Qt::Alignment alignment, int width)
{
    column = std::clamp(column, 0, GetColumnCount());
    m_model->InsertColumn(column, {heading, alignment & Qt::AlignHorizontal_Mask});
    SetColumnWidthScaled(column, width);
    return column;
}

int XListCtrl::AddColumn(const QString& heading, int width, Qt::Alignment alignment)
{
    return InsertColumn(GetColumnCount(), heading, alignment, width);
}

void XListCtrl::DeleteAllColumns()
{
    DeleteAllRowsAndData();
    m_model->RemoveAllColumns();
}

int XListCtrl::GetColumnCount() const
{
    return m_model->columnCount();
}

QString XListCtrl::GetColumnHeading(int column) const
{
    const ListColumn* info = m_model->Column(column);
    return info ? info->heading : QString();
}

bool XListCtrl::SetColumnHeading(int column, const QString& heading)
{
    ListColumn* info = m_model->Column(column);
    if (!info)
        return false;
    info->heading = heading;
    m_header->headerDataChanged(Qt::Horizontal, column, column);
    return true;
}

void XListCtrl::SetColumnWidthScaled(int column, int width)
{
    setColumnWidth(column, static_cast<int>(static_cast<float>(width) * columnScale));
}

int XListCtrl::GetColumnHeaderCheck(int column) const
{
    const ListColumn* info = m_model->Column(column);
    return info && headerChecks ? int{info->headerCheck} : -1;
}

bool XListCtrl::SetColumnHeaderCheck(int column, bool checked)
{
    if (GetColumnHeaderCheck(column) < 0)
        return false;
    m_model->Column(column)->headerCheck = checked;
    UpdateHeader();
    return true;
}

void XListCtrl::SetHeaderBitmap(int column, HeaderBitmap bitmap)
{
    m_header->SetBitmap(column, bitmap);
}

void XListCtrl::UpdateHeader()
{
    m_header->viewport()->update();
}

// Rows

int XListCtrl::GetItemCount() const
{
    return m_model->rowCount();
}

int XListCtrl::InsertRow(int row, const QString& text)
{
    return InsertRowWithColors(row, text, WindowTextColor, BackColorOf(*this, row));
}

int XListCtrl::InsertRowWithColors(int row, const QString& text, Color textColor, Color backColor)
{
    if (row < 0)
        return -1;
    if (GetItemCount() == 0)
        UpdateRowHeight(); // The owner has made its settings by now.

    ListRow info{.cells = MakeCells(GetColumnCount(), text, textColor, backColor)};
    row = std::min(row, GetItemCount());
    m_model->InsertRow(row, std::move(info), HasTrackedRows());
    RedrawCell(row, 0);
    return row;
}

int XListCtrl::AddRow(const QStringList& texts)
{
    const int row = InsertRow(GetItemCount(), texts.value(0));
    for (int column = 1; column < texts.size(); ++column)
        SetCellText(row, column, texts[column]);
    return row;
}

bool XListCtrl::DeleteRow(int row)
{
    if (!m_model->Row(row))
        return false;
    // Qt would hand the selection of a single-selection list on to the next row.
    if (row == currentIndex().row())
        selectionModel()->clearCurrentIndex();
    m_model->RemoveRow(row, HasTrackedRows());
    CloseEditorsOfDeletedRow();
    return true;
}

void XListCtrl::DeleteAllRowsAndData()
{
    selectionModel()->clear();
    m_model->RemoveAllRows();
    m_clickedRow = -1;
    CloseEditorsOfDeletedRow();
}

bool XListCtrl::HasTrackedRows() const
{
    return m_openCell.isValid() || selectionModel()->hasSelection();
}

void XListCtrl::CloseEditorsOfDeletedRow()
{
    if (!m_openCell.isValid()) {
        CloseEditor();
        CloseDropDown();
    }
    viewport()->update();
    UpdateHeader();
}

bool XListCtrl::SetRowData(int row, std::int64_t value)
{
    ListRow* info = m_model->Row(row);
    if (info)
        info->rowData = value;
    return info != nullptr;
}

std::int64_t XListCtrl::GetRowData(int row) const
{
    const ListRow* info = m_model->Row(row);
    return info ? info->rowData : 0;
}

bool XListCtrl::EnableRow(int row, bool enable)
{
    ListRow* info = m_model->Row(row);
    if (!info)
        return false;
    info->enabled = enable;
    RedrawCell(row, 0);
    return true;
}

bool XListCtrl::IsRowEnabled(int row) const
{
    const ListRow* info = m_model->Row(row);
    return info && info->enabled;
}

void XListCtrl::SortRows(const RowOrder& isBefore)
{
    m_model->Sort(isBefore);
}

void XListCtrl::SortRowsByText(int column, Qt::SortOrder order)
{
    if (m_model->Column(column))
        m_model->SortByText(column, order);
}

void XListCtrl::SetRowHeight(int pixels)
{
    m_rowHeight = pixels;
    UpdateRowHeight();
}

QFont XListCtrl::ScaledFont() const
{
    QFont scaled = font();
    if (textScale != 1)
        scaled.setPixelSize(std::max(1, static_cast<int>(static_cast<float>(fontInfo().pixelSize()) * textScale)));
    return scaled;
}

void XListCtrl::UpdateRowHeight()
{
    const int textHeight = QFontMetrics(ScaledFont()).height() + RowPadding;
    verticalHeader()->setDefaultSectionSize(std::max({m_rowHeight, textHeight, LeastRowHeight}));
}

bool XListCtrl::IsRowSelected(int row) const
{
    return selectionModel()->isSelected(m_model->index(row, 0));
}

int XListCtrl::GetFirstSelectedRow() const
{
    const QItemSelection selection = selectionModel()->selection();
    return selection.isEmpty() ? -1 : std::ranges::min(selection, {}, &QItemSelectionRange::top).top();
}

std::vector<int> XListCtrl::GetSelectedRows() const
{
    std::vector<int> rows;
    for (const QItemSelectionRange& range : selectionModel()->selection()) {
        for (int row = range.top(); row <= range.bottom(); ++row)
            rows.push_back(row);
    }
    std::ranges::sort(rows);
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    return rows;
}

std::vector<int> XListCtrl::GetSelectedOrAllRows() const
{
    std::vector<int> rows = GetSelectedRows();
    if (rows.empty()) {
        rows.resize(static_cast<std::size_t>(GetItemCount()));
        std::iota(rows.begin(), rows.end(), 0);
    }
    return rows;
}

void XListCtrl::SelectRow(int row)
{
    if (!m_model->Row(row))
        return;
    const auto how =
        selectionMode() == SingleSelection ? QItemSelectionModel::ClearAndSelect : QItemSelectionModel::Select;
    selectionModel()->setCurrentIndex(m_model->index(row, 0), QItemSelectionModel::Rows | how);
}

void XListCtrl::EnsureVisible(int row)
{
    executeDelayedItemsLayout();
    scrollTo(m_model->index(row, std::max(0, columnAt(0))));
}

// Cells

const ListCellInfo* XListCtrl::GetCellInfo(int row, int column) const
{
    return m_model->Cell(row, column);
}

QString XListCtrl::GetCellText(int row, int column) const
{
    const ListCellInfo* cell = GetCellInfo(row, column);
    return cell ? cell->text : QString();
}

bool XListCtrl::SetCellText(int row, int column, const QString& text)
{
    if (const ListCellInfo* cell = GetCellInfo(row, column); cell && cell->text == text)
        return true;
    return ChangeCell(row, column, [&](ListCellInfo& cell) {
        cell.text = text;
        if (text.isEmpty() && cell.isDropDown)
            Choose(cell, cell.choices->choiceIndex);
    });
}

bool XListCtrl::SetCellTextColors(int row, int column, const std::optional<QString>& text,
                                  std::optional<Color> textColor, std::optional<Color> backColor)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) {
        if (text)
            cell.text = *text;
        cell.textColor = textColor.value_or(WindowTextColor);
        cell.backColor = backColor.value_or(backgroundColor);
    });
}

bool XListCtrl::SetCellState(int row, int column, int state)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.state = state; });
}

int XListCtrl::GetCellState(int row, int column) const
{
    const ListCellInfo* cell = GetCellInfo(row, column);
    return cell ? cell->state : 0;
}

bool XListCtrl::SetCellEditable(int row, int column, bool editable)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.editable = editable; });
}

bool XListCtrl::SetCellTextLimit(int row, int column, int characters)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.textLimit = characters; });
}

bool XListCtrl::SetCellButton(int row, int column, ButtonZone zone)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.buttonZone = zone; });
}

bool XListCtrl::EnableCellButton(int row, int column, bool enable)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.buttonEnabled = enable; });
}

bool XListCtrl::SetCellCheck(int row, int column, int state)
{
    return ChangeCell(row, column, [&](ListCellInfo&) {
        m_model->SetCheckState(row, column, state);
        SetColumnHeaderCheck(column, CountCheckedRows(column) == GetItemCount());
    });
}

int XListCtrl::GetCellCheck(int row, int column) const
{
    const ListCellInfo* cell = GetCellInfo(row, column);
    return cell ? cell->checkState : ListCellInfo::NoCheckBox;
}

int XListCtrl::CountCheckedRows(int column) const
{
    const ListColumn* info = m_model->Column(column);
    return info ? info->checkedCount : 0;
}

bool XListCtrl::EnableCellCheck(int row, int column, bool enable)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.checkEnabled = enable; });
}

bool XListCtrl::SetCellCheckColor(int row, int column, Color color)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.checkColor = color; });
}

bool XListCtrl::SetCellCombo(int row, int column, bool enable, const QStringList& choices, int visibleRows, int index)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) {
        cell.isDropDown = enable;
        if (!enable)
            return;
        cell.choices = std::make_unique<CellChoices>(CellChoices{choices, visibleRows, index});
        Choose(cell, index);
    });
}

bool XListCtrl::SetCellComboByText(int row, int column, bool enable, const QStringList& choices, int visibleRows,
                                   const QString& text, bool firstIfMissing)
{
    const auto index = static_cast<int>(choices.indexOf(text));
    return (index >= 0 || firstIfMissing) &&
           SetCellCombo(row, column, enable, choices, visibleRows, std::max(index, 0));
}

bool XListCtrl::SelectCellComboEntry(int row, int column, int index)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { Choose(cell, index); });
}

int XListCtrl::FindComboEntry(int row, int column) const
{
    const ListCellInfo* cell = GetCellInfo(row, column);
    return cell && cell->choices ? static_cast<int>(cell->choices->entries.indexOf(cell->text)) : -1;
}

bool XListCtrl::EnableCellDropDown(int row, int column, bool enable)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.dropDownEnabled = enable; });
}

bool XListCtrl::SetCellProgress(int row, int column, Color barColor, bool showLabel, const QString& format)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) {
        cell.progress = std::make_unique<CellProgress>(CellProgress{0, barColor, showLabel, format});
    });
}

bool XListCtrl::SetCellProgressValue(int row, int column, float percent)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) {
        if (cell.progress)
            cell.progress->progressValue = percent;
    });
}

bool XListCtrl::ClearCellProgress(int row, int column)
{
    return ChangeCell(row, column, [](ListCellInfo& cell) { cell.progress.reset(); });
}

int XListCtrl::AddBitmap(const QIcon& icon)
{
    if (icon.isNull())
        return -1;
    m_bitmaps.push_back(icon);
    return static_cast<int>(m_bitmaps.size()) - 1;
}

bool XListCtrl::SetCellBitmap(int row, int column, int index)
{
    return ChangeCell(row, column, [&](ListCellInfo& cell) { cell.bitmapIndex = static_cast<std::int16_t>(index); });
}

QRect XListCtrl::GetCellRect(int row, int column) const
{
    return visualRect(m_model->index(row, column));
}

void XListCtrl::RedrawCell(int row, int column)
{
    // Asking where the cell lies would lay out all rows again after every insertion.
    if (GetCellInfo(row, column))
        viewport()->update();
}

// Painting

void XListCtrl::paintEvent(QPaintEvent* event)
{
    if (GetItemCount() > 0)
        QPainter(viewport()).fillRect(event->rect(), ToQColor(backgroundColor));
    QTableView::paintEvent(event);
}

void XListCtrl::changeEvent(QEvent* event)
{
    QTableView::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange)
        UpdateRowHeight();
}
