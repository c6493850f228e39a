#include "toolkit/style/control_look.h"

#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/control_colours.h"

#include <QPainter>
#include <QStyleOption>
#include <QWidget>

namespace {

constexpr double CornerRadius = 6;
constexpr QColor EtchLightColour{0xF0, 0xF0, 0xF0};
constexpr QColor RoundedFrameColour{0x80, 0x80, 0x80};

QRect Deflated(const QRect& rect, int pixels)
{
    return rect.adjusted(pixels, pixels, -pixels, -pixels);
}

/// Filled strips rather than lines, which would straddle the pixel grid on a scaled screen.
void Bevel(QPainter& painter, const QRect& rect, const QColor& topLeft, const QColor& bottomRight)
{
    painter.fillRect(rect.left(), rect.top(), rect.width(), 1, topLeft);
    painter.fillRect(rect.left(), rect.top(), 1, rect.height(), topLeft);
    painter.fillRect(rect.left(), rect.bottom(), rect.width(), 1, bottomRight);
    painter.fillRect(rect.right(), rect.top(), 1, rect.height(), bottomRight);
}

void Outline(QPainter& painter, const QRect& rect, const QColor& colour)
{
    Bevel(painter, rect, colour, colour);
}

void RoundedOutline(QPainter& painter, const QRect& rect, const QColor& colour, const QBrush& fill = {})
{
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(colour);
    painter.setBrush(fill);
    painter.drawRoundedRect(QRectF(rect).adjusted(0.5, 0.5, -0.5, -0.5), CornerRadius, CornerRadius);
    painter.restore();
}

void Arrow(QPainter& painter, const QRect& rect, Qt::ArrowType direction, bool enabled)
{
    constexpr double HalfWidth = 3.5;
    const double halfHeight = direction == Qt::DownArrow ? 2 : -2;
    const QPointF centre = QRectF(rect).center();
    const QPointF corners[] = {centre + QPointF(-HalfWidth, -halfHeight), centre + QPointF(HalfWidth, -halfHeight),
                               centre + QPointF(0, halfHeight)};
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(enabled ? QColor(Qt::black) : ShadowColour);
    painter.drawPolygon(corners, std::size(corners));
    painter.restore();
}

bool IsEnabled(const QStyleOption& option)
{
    return option.state.testFlag(QStyle::State_Enabled);
}

bool IsHot(const QStyleOption& option)
{
    return IsEnabled(option) && option.state.testAnyFlags(QStyle::State_MouseOver | QStyle::State_HasFocus);
}

QColor MarkColour(const QStyleOption& option)
{
    return IsEnabled(option) ? CheckMarkColour : DisabledCheckMarkColour;
}

QColor IndicatorFrameColour(const QStyleOption& option)
{
    return IsEnabled(option) ? QColor(Qt::black) : DisabledTextColour;
}

QRect CentredSquare(const QRect& rect)
{
    const int side = std::min(rect.width(), rect.height());
    return QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, {side, side}, rect);
}

/// The small button of a combo or spin box.
void FieldButton(QPainter& painter, const QRect& rect, bool raised, bool pressed)
{
    painter.fillRect(rect, EtchLightColour);
    if (pressed)
        Bevel(painter, rect, ShadowColour, Qt::white);
    else
        Bevel(painter, rect, Qt::white, raised ? ShadowColour : QColor(Qt::white));
}

} // namespace

QBrush DialogGradient(const QRect& rect, Qt::Orientation direction)
{
    const QRectF area(rect);
    QLinearGradient gradient(area.topLeft(), direction == Qt::Vertical ? area.bottomLeft() : area.topRight());
    gradient.setColorAt(0, DialogGradientTop());
    gradient.setColorAt(1, DialogGradientBottom());
    return gradient;
}

void PaintDialogBackground(QWidget& window)
{
    QPainter(&window).fillRect(window.rect(), DialogGradient(window.rect()));
}

void PaintButtonFace(QPainter& painter, QRect rect, const ButtonFace& face)
{
    if (face.isDefault) {
        face.rounded ? RoundedOutline(painter, rect, Qt::black) : Outline(painter, rect, Qt::black);
        rect = Deflated(rect, 1);
    }
    if (face.rounded) {
        RoundedOutline(painter, rect, RoundedFrameColour, face.fill);
        return;
    }
    Outline(painter, rect, DarkShadowColour);
    Bevel(painter, Deflated(rect, 1), face.pressed ? ShadowColour : QColor(Qt::white), Qt::white);
    painter.fillRect(Deflated(rect, 2), face.fill);
}

void PaintFocusFrame(QPainter& painter, const QRect& rect)
{
    painter.save();
    QPen dots(Qt::black, 1, Qt::CustomDashLine, Qt::FlatCap);
    dots.setDashPattern({1, 1});
    painter.setPen(dots);
    painter.setBrush(Qt::NoBrush);
    painter.drawRect(QRectF(rect).adjusted(0.5, 0.5, -0.5, -0.5));
    painter.restore();
}

void PaintCheckBox(QPainter& painter, const QStyleOption& option)
{
    const QRect box = CentredSquare(option.rect);
    const QRect mark = Deflated(box, 3);
    painter.fillRect(box, Qt::white);
    Outline(painter, box, IndicatorFrameColour(option));
    if (option.state.testFlag(QStyle::State_NoChange))
        painter.fillRect(mark.adjusted(0, 2, 0, -2), MarkColour(option));
    else if (option.state.testFlag(QStyle::State_On))
        painter.fillRect(mark, MarkColour(option));
}

void PaintRadioButton(QPainter& painter, const QStyleOption& option)
{
    const QRect box = CentredSquare(option.rect);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(IndicatorFrameColour(option));
    painter.setBrush(Qt::white);
    painter.drawEllipse(QRectF(box).adjusted(0.5, 0.5, -0.5, -0.5));
    if (option.state.testFlag(QStyle::State_On)) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(MarkColour(option));
        painter.drawEllipse(QRectF(Deflated(box, 3)));
    }
    painter.restore();
}

void PaintGroupFrame(QPainter& painter, const QRect& rect)
{
    RoundedOutline(painter, rect.adjusted(1, 1, 0, 0), EtchLightColour);
    RoundedOutline(painter, rect.adjusted(0, 0, -1, -1), Qt::black);
}

void PaintField(QPainter& painter, const QStyleOption& option)
{
    painter.fillRect(option.rect, option.palette.base());
    Outline(painter, option.rect, ControlFrameColour);
    Outline(painter, Deflated(option.rect, 1), ControlFrameColour);
}

void PaintComboBox(QPainter& painter, const QStyleOptionComboBox& option, const QRect& arrow)
{
    PaintField(painter, option);
    if (!IsEnabled(option))
        Outline(painter, Deflated(option.rect, 1), Qt::white);
    if (IsHot(option))
        Bevel(painter, option.rect, ShadowColour, Qt::white);
    const bool pressed = option.state.testAnyFlags(QStyle::State_On | QStyle::State_Sunken);
    FieldButton(painter, arrow.intersected(Deflated(option.rect, 2)), IsHot(option), pressed);
    Arrow(painter, arrow.intersected(Deflated(option.rect, 2)), Qt::DownArrow, IsEnabled(option));
    if (!option.editable && option.state.testFlag(QStyle::State_HasFocus))
        PaintFocusFrame(painter, Deflated(option.rect, 2).adjusted(0, 0, -arrow.width(), 0));
}

void PaintSpinBox(QPainter& painter, const QStyleOptionSpinBox& option, const QRect& up, const QRect& down)
{
    PaintField(painter, option);
    if (option.buttonSymbols == QAbstractSpinBox::NoButtons)
        return;
    const auto button = [&](const QRect& area, QStyle::SubControl part, Qt::ArrowType direction, bool canStep) {
        const QRect rect = area.intersected(Deflated(option.rect, 1));
        const bool pressed = option.activeSubControls == part && option.state.testFlag(QStyle::State_Sunken);
        FieldButton(painter, rect, IsHot(option), pressed);
        Arrow(painter, rect, direction, IsEnabled(option) && canStep);
    };
    button(up, QStyle::SC_SpinBoxUp, Qt::UpArrow, option.stepEnabled.testFlag(QAbstractSpinBox::StepUpEnabled));
    button(down, QStyle::SC_SpinBoxDown, Qt::DownArrow, option.stepEnabled.testFlag(QAbstractSpinBox::StepDownEnabled));
}

void PaintTab(QPainter& painter, const QStyleOptionTab& option)
{
    // The selected tab is taller and reaches over the edge of its page, which joins the two.
    const bool selected = option.state.testFlag(QStyle::State_Selected);
    const bool below = option.shape == QTabBar::RoundedSouth;
    const int outerInset = selected ? 0 : 2;
    const int pageInset = selected ? 0 : 2;
    const int sideInset = selected ? 0 : 1;
    const QRect rect =
        option.rect.adjusted(sideInset, below ? pageInset : outerInset, -sideInset, -(below ? outerInset : pageInset));
    const QColor dark = selected ? DarkShadowColour : ShadowColour;
    painter.fillRect(rect, DialogGradient(rect));
    painter.fillRect(rect.left(), rect.top(), 1, rect.height(), Qt::white);
    painter.fillRect(rect.left(), below ? rect.bottom() : rect.top(), rect.width(), 1,
                     below ? dark : QColor(Qt::white));
    painter.fillRect(rect.right(), rect.top(), 1, rect.height(), dark);
}

void PaintTabPageFrame(QPainter& painter, const QRect& rect)
{
    Bevel(painter, rect.adjusted(0, 0, -1, -1), Qt::white, ShadowColour);
    Bevel(painter, rect, Qt::transparent, DarkShadowColour);
}
