#include "features/project_editor/ui/grid/grid_delegate.h"

#include "features/project_editor/paint/marker_drawing.h"
#include "features/project_editor/ui/grid/dialogs/marker_dialog.h"
#include "features/project_editor/ui/grid/grid_model.h"
#include "toolkit/forms/field.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/style/control_colours.h"
#include "toolkit/style/control_look.h"

#include <QKeyEvent>
#include <QStyleOptionComboBox>

namespace {

constexpr int TextMargin = 4;
constexpr int ArrowWidth = 16;
constexpr int BoxSize = 14;
constexpr int MarkerHeight = 20;
constexpr int VisibleChoices = 20;

QRect ControlRect(const QRect& cell)
{
    return cell.adjusted(0, 1, -1, -1);
}

Qt::Alignment AlignmentOf(ConfigColumn column)
{
    return column == ConfigColumn::YMin || column == ConfigColumn::YMax ? Qt::AlignHCenter : Qt::AlignLeft;
}

class CellPainter {
public:
    CellPainter(QPainter& painter, const QStyleOptionViewItem& cell, const ConfigSession& session,
                const Channel& channel, ConfigColumn column)
        : m_painter(painter), m_session(session), m_channel(channel), m_column(column)
    {
        m_control.rect = ControlRect(cell.rect);
        m_control.palette = cell.palette;
        m_control.state = cell.state & QStyle::State_Enabled;
        painter.setFont(cell.font);
        painter.setPen(IsEnabled() ? QColor(Qt::black) : DisabledTextColour);
    }

    void Paint()
    {
        switch (GetCellKind(m_session, m_column)) {
        case CellKind::Check:
            return PaintCheck();
        case CellKind::List:
        case CellKind::EditableList:
            return PaintList();
        case CellKind::Color:
            return PaintColor();
        case CellKind::Button:
            return PaintButton();
        case CellKind::Text:
        case CellKind::Computed:
            PaintField(m_painter, m_control);
            PaintText(m_control.rect.adjusted(TextMargin, 0, -1, 0), Caption(), AlignmentOf(m_column));
        }
    }

private:
    bool IsEnabled() const { return m_control.state.testFlag(QStyle::State_Enabled); }
    QString Caption() const { return GetCellText(m_session, m_channel, m_column); }

    void PaintText(const QRect& rect, const QString& text, Qt::Alignment alignment = Qt::AlignLeft)
    {
        m_painter.drawText(rect, static_cast<int>(alignment | Qt::AlignVCenter) | Qt::TextSingleLine, text);
    }

    void PaintCheck()
    {
        const QRect cell = m_control.rect;
        const bool numbered = m_column == ConfigColumn::Number;
        const int left = numbered ? cell.x() + 1 : cell.center().x() - BoxSize / 2;
        m_control.rect = {left, cell.y() + (cell.height() - BoxSize) / 2, BoxSize, BoxSize};
        m_control.state |= IsCellChecked(m_session, m_channel, m_column) ? QStyle::State_On : QStyle::State_Off;
        PaintCheckBox(m_painter, m_control);
        if (numbered)
            PaintText(cell.adjusted(BoxSize + TextMargin, 0, 0, 0), Caption());
    }

    void PaintList()
    {
        const QRect cell = m_control.rect;
        PaintComboBox(m_painter, m_control, {cell.right() - ArrowWidth, cell.y() + 1, ArrowWidth, cell.height() - 2});
        const QString caption = Caption();
        const QRect field = cell.adjusted(TextMargin, 0, -ArrowWidth - 1, 0);
        if (m_column == ConfigColumn::Marker && caption.isEmpty())
            DrawMarker(m_painter, {cell.x() + TextMargin, cell.center().y() - MarkerHeight / 2},
                       m_channel.settings.marker);
        else
            PaintText(field, m_painter.fontMetrics().elidedText(caption, Qt::ElideRight, field.width()));
    }

    void PaintColor()
    {
        const QRect face = m_control.rect.adjusted(1, 1, -1, -1);
        m_painter.fillRect(face, ToQColor(m_channel.settings.color));
        if (!IsEnabled())
            m_painter.fillRect(face, QBrush(DisabledBackgroundColour, Qt::Dense4Pattern));
    }

    void PaintButton()
    {
        const QRect cell = m_control.rect;
        PaintButtonFace(m_painter, cell, {.fill = DialogGradient(cell)});
        const QFontMetrics metrics = m_painter.fontMetrics();
        const int characters = cell.width() / std::max(metrics.horizontalAdvance(u'0'), 1);
        const QString caption = m_column == ConfigColumn::Alarm ? FormatAlarmCaption(m_channel, characters) : Caption();
        PaintText(cell, metrics.elidedText(caption, Qt::ElideMiddle, cell.width() - TextMargin), Qt::AlignHCenter);
    }

    QPainter& m_painter;
    const ConfigSession& m_session;
    const Channel& m_channel;
    ConfigColumn m_column;
    QStyleOptionComboBox m_control; ///< also serves the controls that need less
};

} // namespace

GridDelegate::GridDelegate(GridModel& model, std::function<bool(const QKeyEvent&)> onKey, QObject* parent)
    : QStyledItemDelegate(parent), m_model(model), m_onKey(std::move(onKey))
{
    connect(this, &QAbstractItemDelegate::closeEditor, this, [this](QWidget*, EndEditHint hint) {
        if (hint == RevertModelCache)
            ForgetTyping();
    });
}

void GridDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const Channel* channel = m_model.ChannelAt(index);
    const ConfigColumn column = m_model.ColumnAt(index.column());
    if (!channel || !IsCellShown(*channel, column))
        return;
    const PainterState state(*painter);
    CellPainter(*painter, option, m_model.Session(), *channel, column).Paint();
    if (option.state.testFlag(QStyle::State_HasFocus))
        PaintFocusFrame(*painter, ControlRect(option.rect));
}

QWidget* GridDelegate::createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex& index) const
{
    ConfigSession& session = m_model.Session();
    const ConfigColumn column = m_model.ColumnAt(index.column());
    const CellKind kind = GetCellKind(session, column);
    QWidget* editor = nullptr;
    if (kind == CellKind::Text) {
        auto* edit = new XEdit(parent);
        edit->setAlignment(AlignmentOf(column));
        editor = edit;
    } else {
        XComboBox* combo = column == ConfigColumn::Marker ? new MarkerBox(parent) : new XComboBox(parent);
        if (column != ConfigColumn::Marker)
            combo->addItems(GetCellChoices(session, *m_model.ChannelAt(index), column));
        // The cell gives its size, and to measure the names of thousands of inputs takes long.
        combo->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        if (auto* const list = qobject_cast<QListView*>(combo->view()); list && column == ConfigColumn::Input)
            list->setUniformItemSizes(true);
        if (kind == CellKind::EditableList)
            combo->MakeEditable(false);
        combo->forwardWheel = true;
        combo->setMaxVisibleItems(VisibleChoices);
        auto* self =
            const_cast<GridDelegate*>(this); // Qt makes editors in a const function, and signals are not const.
        connect(combo, &QComboBox::activated, self, [=](int choice) { self->OnChosen(combo, index, choice); });
        editor = combo;
    }
    if (const int limit = GetCellTextLimit(*session.editProject, column); limit > 0 && LineEditOf(editor))
        LimitTypedText(*LineEditOf(editor), limit);
    m_isOnlyTyped = false;
    // Somebody else may close the project before the text is stored.
    if (const QLineEdit* edit = LineEditOf(editor))
        connect(edit, &QLineEdit::textEdited, editor, [this, owner = session.shared_from_this()] {
            m_isOnlyTyped |= !owner->document->edit.configModified;
            owner->SetModified();
        });
    return editor;
}

void GridDelegate::setEditorData(QWidget* editor, const QModelIndex& index) const
{
    const Channel* channel = m_model.ChannelAt(index);
    if (auto* combo = qobject_cast<QComboBox*>(editor); combo && channel)
        combo->setCurrentIndex(GetCellChoice(m_model.Session(), *channel, m_model.ColumnAt(index.column())));
    if (QLineEdit* edit = LineEditOf(editor)) {
        edit->setText(index.data().toString());
        edit->selectAll();
    }
}

void GridDelegate::setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex& index) const
{
    ForgetTyping();
    Channel* channel = m_model.ChannelAt(index);
    const QLineEdit* edit = LineEditOf(editor);
    if (channel && edit && edit->text() != index.data().toString())
        SetCellText(m_model.Session(), *channel, m_model.ColumnAt(index.column()), edit->text());
}

void GridDelegate::updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem& option, const QModelIndex&) const
{
    editor->setGeometry(ControlRect(option.rect));
}

bool GridDelegate::eventFilter(QObject* editor, QEvent* event)
{
    if (event->type() == QEvent::KeyPress && m_onKey(*static_cast<QKeyEvent*>(event)))
        return true;
    return QStyledItemDelegate::eventFilter(editor, event);
}

void GridDelegate::ForgetTyping() const
{
    if (std::exchange(m_isOnlyTyped, false))
        m_model.Session().document->edit.configModified = false;
}

void GridDelegate::OnChosen(QWidget* editor, const QModelIndex& index, int choice)
{
    // The editor goes first, since a refused device is told in a window.
    const QPointer<QWidget> viewport = editor->parentWidget();
    const std::shared_ptr<ConfigSession> session = m_model.Session().shared_from_this();
    const ConfigColumn column = m_model.ColumnAt(index.column());
    emit closeEditor(editor);
    viewport->setFocus();
    if (Channel* channel = m_model.ChannelAt(index))
        SetCellChoice(*session, *channel, column, choice);
    if (viewport)
        viewport->update();
}
