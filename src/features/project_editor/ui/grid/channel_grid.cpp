#include "features/project_editor/ui/grid/channel_grid.h"

#include "common/system/gui_call.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "features/project_editor/ui/grid/grid_delegate.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/control_look.h"

#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QScrollBar>

namespace {

constexpr int RowHeight = 22;
constexpr int MarkedRowHeight = 24;
constexpr int HeaderHeight = 24;
constexpr int ColumnGap = 1;
constexpr int NarrowestColumn = 10;
constexpr QColor ActiveLineColour{0x50, 0x50, 0xFF};

/// The headings, as the buttons that they are.
class HeaderButtons : public QHeaderView {
public:
    explicit HeaderButtons(QWidget* parent) : QHeaderView(Qt::Horizontal, parent) {}

    QSize sizeHint() const override { return {0, HeaderHeight}; }

protected:
    void paintSection(QPainter* painter, const QRect& rect, int position) const override
    {
        const QRect face = rect.adjusted(0, 0, -ColumnGap, -2);
        PaintButtonFace(*painter, face, {.fill = DialogGradient(face)});
        const QString heading = model()->headerData(position, Qt::Horizontal).toString();
        const bool fitsBold = QFontMetrics(BoldFont()).horizontalAdvance(heading) < face.width() - 2;
        painter->setFont(fitsBold ? BoldFont() : font());
        painter->setPen(Qt::black);
        painter->drawText(face, Qt::AlignCenter, heading);
    }
};

} // namespace

ChannelGrid::ChannelGrid(std::shared_ptr<ConfigSession> session, QWidget* parent)
    : QTableView(parent), m_model(new GridModel(std::move(session), this)),
      m_columnBar(new QScrollBar(Qt::Horizontal, parent)),
      m_fixedColumns(std::max(Settings()->projects.staticColumns, 0) + 1),
      m_markActiveLine(Settings()->projects.markActiveLine)
{
    SetUpHeader();
    verticalHeader()->hide();
    verticalHeader()->setMinimumSectionSize(RowHeight);
    verticalHeader()->setDefaultSectionSize(m_markActiveLine ? MarkedRowHeight : RowHeight);
    setModel(m_model);
    setItemDelegate(new GridDelegate(
        *m_model, [this](const QKeyEvent& event) { return HandleKey(event); }, this));
    setSelectionMode(NoSelection);
    setEditTriggers(NoEditTriggers);
    setShowGrid(false);
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerItem);
    viewport()->setAutoFillBackground(false);

    connect(m_columnBar, &QScrollBar::valueChanged, this, [this] {
        StoreGridToChannels();
        UpdateColumns();
    });
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &ChannelGrid::StoreGridToChannels);
    // Columns leave the view by being hidden; the table itself never moves sideways.
    connect(horizontalScrollBar(), &QScrollBar::valueChanged, this, [this] { horizontalScrollBar()->setValue(0); });
    UpdateColumns();
}

void ChannelGrid::SetUpHeader()
{
    auto* header = new HeaderButtons(this);
    setHorizontalHeader(header);
    header->setSectionsClickable(true);
    header->setMinimumSectionSize(NarrowestColumn);
    header->setSectionResizeMode(QHeaderView::Fixed);
    header->setContextMenuPolicy(Qt::CustomContextMenu);
    header->viewport()->setAutoFillBackground(false);
    disconnect(header, &QHeaderView::sectionPressed, this, nullptr);
    // Later, since the header goes on working after its signal.
    connect(header, &QHeaderView::sectionClicked, this, [this](int position) {
        PostToGuiThread(*this, [this, position] { emit HeaderPressed(m_model->ColumnAt(position)); });
    });
    connect(header, &QWidget::customContextMenuRequested, this, [this, header](const QPoint& point) {
        if (const int position = header->logicalIndexAt(point); position >= 0)
            emit HeaderRightClicked(m_model->ColumnAt(position));
    });
}

QModelIndex ChannelGrid::CellIndex(int position, ConfigColumn column) const
{
    return m_model->index(position, m_model->PositionOf(column));
}

int ChannelGrid::TopChannel() const
{
    return verticalScrollBar()->value();
}

void ChannelGrid::StoreGridToChannels()
{
    if (QWidget* editor = indexWidget(currentIndex())) {
        commitData(editor);
        closeEditor(editor, QAbstractItemDelegate::NoHint);
    }
}

void ChannelGrid::RefreshGrid()
{
    const int top = TopChannel();
    const int row = currentIndex().row();
    const int position = currentIndex().column();
    m_model->Reload();
    UpdateColumns();
    doItemsLayout();
    selectionModel()->setCurrentIndex(m_model->index(row, position), QItemSelectionModel::NoUpdate);
    verticalScrollBar()->setValue(top);
    horizontalHeader()->viewport()->update();
}

void ChannelGrid::SelectRow(int position)
{
    StoreGridToChannels();
    if (position < TopChannel() || position >= TopChannel() + VisibleRows())
        verticalScrollBar()->setValue(position);
    selectionModel()->setCurrentIndex(m_model->index(position, std::max(currentIndex().column(), 0)),
                                      QItemSelectionModel::NoUpdate);
}

void ChannelGrid::scrollTo(const QModelIndex& index, ScrollHint)
{
    if (!index.isValid())
        return;
    const int row = index.row();
    verticalScrollBar()->setValue(std::clamp(TopChannel(), row - VisibleRows() + 1, row));
    if (const int position = index.column(); position >= m_fixedColumns)
        m_columnBar->setValue(std::clamp(m_columnBar->value(), PageStart(position), position));
}

int ChannelGrid::VisibleRows() const
{
    return std::max(viewport()->height() / verticalHeader()->defaultSectionSize(), 1);
}

int ChannelGrid::LayoutWidth(int position) const
{
    const ColumnLayout& layout = m_model->Session().editProject->settings.columns;
    return std::max(layout[static_cast<int>(m_model->ColumnAt(position))].width, NarrowestColumn) + ColumnGap;
}

/// The first scrolled column of the page that ends with this one.
int ChannelGrid::PageStart(int lastPosition) const
{
    int width = 0;
    for (int position = 0; position < std::min(m_fixedColumns, m_model->columnCount()); ++position)
        width += LayoutWidth(position);
    for (int position = lastPosition; position >= m_fixedColumns; --position) {
        width += LayoutWidth(position);
        if (width > viewport()->width())
            return std::min(position + 1, lastPosition);
    }
    return m_fixedColumns;
}

void ChannelGrid::UpdateColumns()
{
    const int count = m_model->columnCount();
    const int lastPage = PageStart(count - 1);
    const QSignalBlocker blocker(m_columnBar);
    m_columnBar->setRange(m_fixedColumns, lastPage);
    m_columnBar->setPageStep(std::max(count - lastPage, 1));
    m_columnBar->setEnabled(lastPage > m_fixedColumns);
    for (int position = 0; position < count; ++position) {
        setColumnHidden(position, position >= m_fixedColumns && position < m_columnBar->value());
        setColumnWidth(position, LayoutWidth(position));
    }
    viewport()->update();
}

bool ChannelGrid::IsEnabled(const QModelIndex& index) const
{
    return index.isValid() && index.flags().testFlag(Qt::ItemIsEnabled);
}

bool ChannelGrid::HandleKey(const QKeyEvent& event)
{
    if (event.modifiers().testFlag(Qt::AltModifier))
        return false;
    const bool typing = indexWidget(currentIndex()) != nullptr;
    const int step = event.modifiers().testFlag(Qt::ShiftModifier) ? -1 : 1;
    switch (event.key()) {
    case Qt::Key_Up:
        ScrollRows(-1);
        break;
    case Qt::Key_Down:
        ScrollRows(1);
        break;
    case Qt::Key_PageUp:
        ScrollRows(-VisibleRows());
        break;
    case Qt::Key_PageDown:
        ScrollRows(VisibleRows());
        break;
    case Qt::Key_Home:
    case Qt::Key_End:
        if (!typing)
            ScrollRows(event.key() == Qt::Key_Home ? -m_model->rowCount() : m_model->rowCount());
        return !typing;
    case Qt::Key_Tab:
        MoveInRow(step);
        break;
    case Qt::Key_Backtab:
        MoveInRow(-1);
        break;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        MoveInColumn(step);
        break;
    default:
        return false;
    }
    return true;
}

/// The focus keeps its place on the screen.
void ChannelGrid::ScrollRows(int rows)
{
    const int top = TopChannel();
    const QModelIndex current = currentIndex();
    verticalScrollBar()->setValue(top + rows);
    if (TopChannel() != top && current.row() >= top && current.row() < top + VisibleRows())
        EnterCell(current.siblingAtRow(current.row() + TopChannel() - top));
}

void ChannelGrid::MoveInRow(int step)
{
    StoreGridToChannels();
    QModelIndex next = currentIndex();
    do
        next = next.siblingAtColumn(next.column() + step);
    while (next.isValid() && !IsEnabled(next));
    EnterCell(next);
}

void ChannelGrid::MoveInColumn(int step)
{
    StoreGridToChannels();
    EnterCell(currentIndex().siblingAtRow(currentIndex().row() + step));
}

/// A cell that takes text is ready for typing.
void ChannelGrid::EnterCell(const QModelIndex& index)
{
    if (!index.isValid())
        return;
    StoreGridToChannels();
    selectionModel()->setCurrentIndex(index, QItemSelectionModel::NoUpdate);
    scrollTo(index);
    const CellKind kind = GetCellKind(m_model->Session(), m_model->ColumnAt(index.column()));
    if (IsEnabled(index) && (kind == CellKind::Text || kind == CellKind::EditableList))
        edit(index);
}

void ChannelGrid::OperateCell(const QModelIndex& index, Qt::KeyboardModifiers modifiers)
{
    if (!IsEnabled(index))
        return;
    ConfigSession& session = m_model->Session();
    Channel& channel = *m_model->ChannelAt(index);
    const ConfigColumn column = m_model->ColumnAt(index.column());
    const CellKind kind = GetCellKind(session, column);
    if (kind == CellKind::Check) {
        const bool checked = !IsCellChecked(session, channel, column);
        if (column == ConfigColumn::Number && modifiers.testFlag(Qt::ShiftModifier))
            ExtendMarksUpwards(session, index.row(), checked);
        else
            SetCellCheck(session, channel, column, checked);
        viewport()->update();
    } else if (kind == CellKind::Button || kind == CellKind::Color) {
        emit CellPressed(index.row(), column);
    } else if (kind == CellKind::List && !indexWidget(index)) {
        edit(index);
        if (auto* combo = qobject_cast<QComboBox*>(indexWidget(index)))
            combo->showPopup();
    }
}

void ChannelGrid::currentChanged(const QModelIndex&, const QModelIndex&)
{
    viewport()->update();
}

bool ChannelGrid::focusNextPrevChild(bool next)
{
    // Tab leaves the table at the end of a row.
    const QModelIndex before = currentIndex();
    if (before.isValid())
        MoveInRow(next ? 1 : -1);
    else
        EnterCell(m_model->index(TopChannel(), 0));
    return currentIndex() != before || QAbstractScrollArea::focusNextPrevChild(next);
}

void ChannelGrid::keyPressEvent(QKeyEvent* event)
{
    if (HandleKey(*event))
        return;
    const QModelIndex current = currentIndex();
    const bool typed = !event->text().isEmpty() && event->text().front().isPrint() &&
                       !event->modifiers().testFlag(Qt::ControlModifier);
    if (indexWidget(current)) {
        event->ignore();
    } else if (event->key() == Qt::Key_Space || event->key() == Qt::Key_F4 || event->key() == Qt::Key_Down) {
        EnterCell(current);
        OperateCell(current, event->modifiers());
    } else if (typed || event->key() == Qt::Key_F2) {
        EnterCell(current);
        if (auto* editor = qobject_cast<QLineEdit*>(indexWidget(current)); editor && typed)
            editor->insert(event->text());
    } else {
        event->ignore();
    }
}

void ChannelGrid::mouseDoubleClickEvent(QMouseEvent* event)
{
    // The first click may have scrolled, and brought another cell to this place.
    if (event->button() != Qt::LeftButton || indexAt(event->pos()) == currentIndex())
        mousePressEvent(event);
}

void ChannelGrid::mousePressEvent(QMouseEvent* event)
{
    StoreGridToChannels();
    const QModelIndex index = indexAt(event->pos());
    m_pressed = IsEnabled(index) ? index : QModelIndex();
    if (m_pressed.isValid() && event->button() == Qt::LeftButton)
        EnterCell(index);
}

void ChannelGrid::mouseReleaseEvent(QMouseEvent* event)
{
    const QModelIndex index = std::exchange(m_pressed, {});
    if (!index.isValid() || indexAt(event->pos()) != index)
        return;
    const ConfigColumn column = m_model->ColumnAt(index.column());
    if (event->button() == Qt::LeftButton)
        OperateCell(index, event->modifiers());
    else if (event->button() == Qt::RightButton && (column == ConfigColumn::Device || column == ConfigColumn::Input))
        emit ChooserRequested(index.row(), column);
}

void ChannelGrid::paintEvent(QPaintEvent* event)
{
    QTableView::paintEvent(event);
    if (!m_markActiveLine || !currentIndex().isValid())
        return;
    const int width = std::min(horizontalHeader()->length(), viewport()->width());
    const int row = currentIndex().row();
    QPainter painter(viewport());
    painter.setPen(QPen(ActiveLineColour, 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.drawRect(1, rowViewportPosition(row) + 1, width - 2, rowHeight(row) - 2);
}

void ChannelGrid::resizeEvent(QResizeEvent* event)
{
    QTableView::resizeEvent(event);
    UpdateColumns();
}

void ChannelGrid::wheelEvent(QWheelEvent* event)
{
    m_wheelRemainder += event->angleDelta().y();
    verticalScrollBar()->setValue(TopChannel() - m_wheelRemainder / QWheelEvent::DefaultDeltasPerStep);
    m_wheelRemainder %= QWheelEvent::DefaultDeltasPerStep;
}
