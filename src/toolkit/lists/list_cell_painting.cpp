#include "toolkit/lists/list_cell_painting.h"

#include "common/format.h"
#include "toolkit/lists/list_model.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/widget_drawing.h"
#include "toolkit/style/control_colours.h"

#include <QPainter>

#include <algorithm>

namespace {

constexpr int ButtonWidth = 19;
constexpr int TextIndent = 2;
constexpr int CheckBoxIndent = 10;
constexpr int BitmapSize = 16;
constexpr int AlternateDarkening = 10;
constexpr int ProgressLightening = 164;
constexpr Color ProgressTrackColor = 0xF8F8F8;
constexpr int LineOfText = Qt::AlignVCenter | Qt::TextSingleLine;

void PaintArrowButton(QPainter& painter, const QRect& square, bool pressed, const QColor& face, const QColor& arrow)
{
    DrawFrameInside(painter, square, ShadowColour);
    const int inset = pressed ? 1 : 2;
    const QRect inner = square.adjusted(inset, inset, -inset, -inset);
    painter.fillRect(inner, face);
    const int rows = (inner.height() - 5) / 2;
    painter.setPen(arrow);
    DrawArrowGlyph(painter, inner.center() + QPoint(0, rows / 2 + 1), rows, Qt::DownArrow);
}

} // namespace

void PaintCheckBox(QPainter& painter, QPoint topLeft, std::optional<Color> mark)
{
    const QRect box(topLeft, QSize(CheckBoxSize, CheckBoxSize));
    painter.fillRect(box, Qt::white);
    DrawFrameInside(painter, box, Qt::black);
    if (mark)
        painter.fillRect(box.adjusted(3, 3, -3, -3), ToQColor(*mark));
}

QRect PaintProgressBar(QPainter& painter, const QRect& track, const CellProgress& progress)
{
    const float percent = progress.progressValue > 0 ? std::min(progress.progressValue, 100.0F) : 0;
    QRect bar = track;
    bar.setWidth(static_cast<int>(static_cast<float>(track.width()) * percent / 100));
    const Color light = AdjustColor(progress.progressColor, ProgressLightening, ProgressLightening, ProgressLightening);
    if (!bar.isEmpty())
        FillGradientRect(painter, bar, ToQColor(progress.progressColor), ToQColor(light), Qt::Vertical);
    return bar;
}

QRect ButtonZoneRect(const ListCellInfo& cell, const QRect& cellRect)
{
    if (cell.buttonZone == ButtonZone::None)
        return {};
    if (cell.buttonZone == ButtonZone::WholeCell && !cell.isDropDown)
        return cellRect;
    return cellRect.adjusted(cellRect.width() - ButtonWidth, 1, 0, 0);
}

QRect RectBesideButton(const ListCellInfo& cell, const QRect& cellRect)
{
    const QRect button = ButtonZoneRect(cell, cellRect);
    return button.isNull() || button == cellRect ? cellRect : cellRect.adjusted(0, 0, -ButtonWidth - 1, 0);
}

struct ListCellDelegate::Look {
    const ListCellInfo& cell;
    Qt::Alignment alignment;
    QColor text;
    QColor back;
    bool enabled;
    bool selected;
    bool open; ///< Its editor or drop-down list shows.
};

ListCellDelegate::ListCellDelegate(XListCtrl& list) : QStyledItemDelegate(&list), m_list(list) {}

void ListCellDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    if (!m_list.m_model->Cell(index.row(), index.column()))
        return;
    painter->save();
    painter->setClipRect(option.rect, Qt::IntersectClip);
    painter->setFont(option.font);
    const QRect rest = PaintContent(*painter, option.rect, LookOf(option, index));
    m_list.OnCellDrawn(index.row(), index.column(), *painter, rest);
    PaintBorders(*painter, option.rect, index);
    painter->restore();
}

ListCellDelegate::Look ListCellDelegate::LookOf(const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const ListCellInfo& cell = *m_list.m_model->Cell(index.row(), index.column());
    Color back = cell.backColor;
    if (m_list.backgroundMode == XListCtrl::BackgroundMode::Alternating) {
        const int delta = index.row() % 2 != 0 ? -AlternateDarkening : 0;
        back = AdjustColor(m_list.backgroundColor, delta, delta, delta);
    }
    const bool enabled = m_list.IsRowEnabled(index.row()) && m_list.isEnabled();
    Look look{.cell = cell,
              .alignment = m_list.m_model->Column(index.column())->alignment,
              .text = enabled ? ToQColor(cell.textColor) : DisabledTextColour,
              .back = ToQColor(back),
              .enabled = enabled,
              .selected = m_list.highlightSelection && option.state.testFlag(QStyle::State_Selected),
              .open = m_list.m_openCell == index};
    if (look.selected && !cell.isDropDown && !cell.progress) {
        const bool focused = m_list.hasFocus();
        look.text = option.palette.color(QPalette::Active, focused ? QPalette::HighlightedText : QPalette::WindowText);
        look.back = option.palette.color(QPalette::Active, focused ? QPalette::Highlight : QPalette::Button);
    }
    return look;
}

/// Returns what picture and button leave of the cell.
QRect ListCellDelegate::PaintContent(QPainter& painter, const QRect& rect, const Look& look) const
{
    const ListCellInfo& cell = look.cell;
    painter.fillRect(rect, look.back);
    if (cell.progress) {
        PaintProgressCell(painter, rect, look);
        return rect;
    }
    if (!cell.isDropDown && cell.checkState != ListCellInfo::NoCheckBox) {
        PaintCheckCell(painter, rect, look);
        return rect;
    }

    QRect rest = RectBesideButton(cell, rect);
    if (cell.isDropDown) {
        PaintDropDownCell(painter, rest, look);
    } else {
        if (const auto bitmap = static_cast<std::size_t>(cell.bitmapIndex); bitmap < m_list.m_bitmaps.size()) {
            m_list.m_bitmaps[bitmap].paint(&painter, QRect(rest.left(), rest.top(), BitmapSize, rest.height()));
            rest.setLeft(rest.left() + BitmapSize);
        }
        if (!look.open)
            PaintText(painter, rest, look);
    }
    if (cell.buttonZone != ButtonZone::None)
        DrawButtonDots(painter, ToRect(ButtonZoneRect(cell, rect)), cell.buttonEnabled, ToColor(DialogGradientTop()),
                       ToColor(DialogGradientBottom()));
    return rest;
}

void ListCellDelegate::PaintBorders(QPainter& painter, const QRect& rect, const QModelIndex& index) const
{
    const QColor color = ToQColor(m_list.gridColor);
    const QRect inside = m_list.gridLines ? rect.adjusted(0, 0, -1, -1) : rect;
    if (m_list.gridLines) {
        painter.fillRect(rect.right(), rect.top(), 1, rect.height(), color);
        painter.fillRect(rect.left(), rect.bottom(), rect.width(), 1, color);
    }
    if (m_list.focusFrame && index.row() == m_list.m_clickedRow && index.column() == m_list.m_clickedColumn)
        DrawFrameInside(painter, inside, color);
    if (m_list.keyboardNavigation && m_list.hasFocus() && index == m_list.currentIndex())
        DrawFrameInside(painter, inside, m_list.palette().color(QPalette::Highlight));
}

void ListCellDelegate::PaintText(QPainter& painter, const QRect& rect, const Look& look) const
{
    const ListCellInfo& cell = look.cell;
    if (m_list.textScale != 1 || cell.state != 0) {
        QFont font = m_list.ScaledFont();
        font.setBold(font.bold() || cell.state != 0);
        painter.setFont(font);
    }
    const Qt::Alignment alignment = cell.text.contains(RightAlignMark) ? Qt::AlignRight : look.alignment;
    painter.setPen(look.text);
    painter.drawText(rect.adjusted(TextIndent, 0, -TextIndent, 0), LineOfText | alignment.toInt(),
                     WithoutAlignMarks(cell.text));
}

void ListCellDelegate::PaintCheckCell(QPainter& painter, const QRect& rect, const Look& look) const
{
    const ListCellInfo& cell = look.cell;
    const int indent = cell.text.isEmpty() ? (rect.width() - CheckBoxSize) / 2 : CheckBoxIndent;
    std::optional<Color> mark;
    if (cell.checkState > 0)
        mark = look.enabled && cell.checkEnabled ? cell.checkColor : ToColor(DisabledCheckMarkColour);
    PaintCheckBox(painter, rect.topLeft() + QPoint(indent, (rect.height() - CheckBoxSize) / 2), mark);

    const int textLeft = indent + CheckBoxSize + TextIndent * (m_list.gridLines ? 2 : 1) + 1;
    painter.setPen(look.text);
    painter.drawText(rect.adjusted(textLeft, 0, 0, 0), LineOfText, WithoutAlignMarks(cell.text));
}

void ListCellDelegate::PaintDropDownCell(QPainter& painter, const QRect& rect, const Look& look) const
{
    if (look.selected)
        DrawFrameInside(painter, rect.adjusted(0, 0, 0, -1), ShadowColour);
    const QRect button = rect.adjusted(rect.width() - rect.height(), 0, 0, 0);
    const QColor color = look.enabled ? QColor(Qt::black) : DisabledTextColour;
    painter.setPen(color);
    painter.drawText(rect.adjusted(TextIndent, 0, -button.width() - 1, 0), LineOfText,
                     WithoutAlignMarks(look.cell.text));
    PaintArrowButton(painter, button, look.open, m_list.palette().color(QPalette::Button), color);
}

void ListCellDelegate::PaintProgressCell(QPainter& painter, const QRect& rect, const Look& look)
{
    const CellProgress& progress = *look.cell.progress;
    const QRect frame = rect.adjusted(3, 0, -2, -1);
    painter.fillRect(frame, ToQColor(ProgressTrackColor));
    DrawFrameInside(painter, frame, ToQColor(ProgressFrameColor));
    if (!(progress.progressValue > 0))
        return;
    const QRect bar = PaintProgressBar(painter, frame.adjusted(1, 2, -1, -1), progress);
    if (!progress.showProgressText)
        return;

    const QString label =
        Format(progress.progressFormat.isEmpty() ? "%1.1f%%" : progress.progressFormat, progress.progressValue);
    const auto drawLabel = [&](const QRegion& clip, const QColor& color) {
        painter.save();
        painter.setClipRegion(clip, Qt::IntersectClip);
        painter.setPen(color);
        painter.drawText(frame, Qt::AlignHCenter | LineOfText, label);
        painter.restore();
    };
    drawLabel(bar, look.back);
    drawLabel(QRegion(frame) - bar, look.text);
}
