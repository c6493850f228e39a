#include "toolkit/controls/x_button.h"

#include "toolkit/controls/control_id.h"
#include "toolkit/paint/images.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/style/control_look.h"

#include <QBitmap>
#include <QPainter>

namespace {

constexpr int StandardWidth = 75;
constexpr int SmallWidth = 26;
constexpr QSize CaptionPadding{20, 10};
constexpr int ImagePadding = 6;
constexpr int ImageTopFromFile = 5;
constexpr int CaptionBottomGap = 2;
constexpr int CornerMarkSize = 7;
constexpr int LargestFocusMargin = 3;

} // namespace

XButton::XButton(const UiText& caption, QWidget* parent) : QPushButton(caption, parent) {}

XButton* XButton::CreateInParent(const UiText& caption, QRect rect, QWidget& parent, int id)
{
    auto* button = new XButton(caption, &parent);
    SetControlId(*button, id);
    if (rect.x() != CentredInParent)
        button->m_rightDistance = parent.width() - rect.x() - rect.width();
    if (rect.y() != CentredInParent)
        button->m_bottomDistance = parent.height() - rect.y() - rect.height();
    button->resize(rect.size());
    button->AlignToParent();
    button->show();
    return button;
}

void XButton::AlignToParent()
{
    if (!parentWidget())
        return;
    const auto place = [](int room, std::optional<int> distance) {
        return std::max(0, distance ? room - *distance : room / 2);
    };
    const QSize room = parentWidget()->size() - size();
    move(place(room.width(), m_rightDistance), place(room.height(), m_bottomDistance));
}

void XButton::SetBitmap(Icon icon, int size)
{
    SetBitmap(LoadIcon(icon), {size, size});
}

void XButton::SetBitmap(const QIcon& icon, QSize size)
{
    setIconSize(size);
    setIcon(icon);
}

bool XButton::SetBitmapFromFile(const QString& path)
{
    ClearImages();
    QPixmap picture = QPixmap::fromImage(LoadImageFileToBitmap(path));
    if (picture.isNull())
        return false;
    if (!picture.hasAlphaChannel())
        picture.setMask(picture.createMaskFromColor(ToQColor(TransparentColor)));
    SetBitmap(picture, picture.size());
    SetImagePos({Centred, ImageTopFromFile});
    SetTextPos({Centred, AtBottom});
    return true;
}

void XButton::ClearImages()
{
    setIcon({});
}

bool XButton::HasImage() const
{
    return !icon().isNull();
}

int XButton::SetImageMargin(int margin)
{
    m_autoPlace = true;
    update();
    return std::exchange(m_imageMargin, margin);
}

int XButton::SetImageTextGap(int gap)
{
    m_autoPlace = true;
    update();
    return std::exchange(m_imageTextGap, gap);
}

QPoint XButton::SetImagePos(QPoint position)
{
    m_autoPlace = false;
    update();
    return std::exchange(m_imagePos, position);
}

QPoint XButton::SetTextPos(QPoint position)
{
    m_autoPlace = false;
    update();
    return std::exchange(m_textPos, position);
}

void XButton::SetCornerMark(const QColor& colour)
{
    m_cornerMark = colour;
    update();
}

QSize XButton::sizeHint() const
{
    ensurePolished();
    const QString caption = ShownCaption();
    QSize size = fontMetrics().size(Qt::TextShowMnemonic, caption) + CaptionPadding;
    if (HasImage() && !m_autoPlace && m_textPos.y() == AtBottom)
        size = {std::max(size.width(), iconSize().width() + 2 * ImagePadding), size.height() + iconSize().height()};
    else if (HasImage())
        size = {(caption.isEmpty() ? 2 * m_imageMargin : size.width() + m_imageMargin) + iconSize().width(),
                std::max(size.height(), iconSize().height() + ImagePadding)};
    return size.expandedTo({caption.isEmpty() ? SmallWidth : StandardWidth, 0});
}

QSize XButton::minimumSizeHint() const
{
    return sizeHint();
}

void XButton::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    const bool isStatic = styleFlags.Has(ButtonStyle::Static);
    const QPoint offset = !isStatic && (isDown() || isChecked()) ? QPoint(1, 1) : QPoint();
    if (!styleFlags.Has(ButtonStyle::NoFrame))
        PaintFace(painter, offset);
    if (HasImage())
        PaintImage(painter, offset);
    PaintCaption(painter, offset);
    if (hasFocus() && !isStatic) {
        const int margin = std::min(std::min(width(), height()) / 4, LargestFocusMargin);
        const int sideMargin = rounded ? margin + 2 : margin;
        PaintFocusFrame(painter, rect().adjusted(sideMargin, margin, -sideMargin, -margin));
    }
}

QString XButton::ShownCaption() const
{
    return dropDownMarker && text() == "..." ? QString() : text();
}

QPoint XButton::ComputeImagePos(QPoint position, QSize size) const
{
    if (position.x() == Centred)
        position.setX((width() - size.width()) / 2);
    if (position.y() == Centred)
        position.setY((height() - size.height()) / 2);
    else if (position.y() == AtBottom)
        position.setY(height() - size.height() - CaptionBottomGap);
    return position;
}

void XButton::PaintFace(QPainter& painter, QPoint offset) const
{
    const QBrush fill = styleFlags.Has(ButtonStyle::SolidBackground) ? backgroundColour : DialogGradient(rect());
    PaintButtonFace(painter, rect(),
                    {.fill = fill, .pressed = !offset.isNull(), .isDefault = isDefault(), .rounded = rounded});
    if (dropDownMarker)
        DrawButtonDots(painter, ToRect(rect().adjusted(2, 2, -2, -2)), isEnabled());
    if (m_cornerMark) {
        const int inset = offset.x() + (isDefault() ? 2 : 1);
        for (int line = 0; line < CornerMarkSize; ++line)
            painter.fillRect(inset, inset + line, CornerMarkSize - line, 1, *m_cornerMark);
    }
}

void XButton::PaintImage(QPainter& painter, QPoint offset) const
{
    QPoint position = m_autoPlace ? QPoint(text().isEmpty() ? Centred : m_imageMargin, Centred) : m_imagePos;
    if (styleFlags.Has(ButtonStyle::Static))
        position.setX(0);
    icon().paint(&painter, QRect(ComputeImagePos(position, iconSize()) + offset, iconSize()), Qt::AlignCenter,
                 isEnabled() ? QIcon::Normal : QIcon::Disabled);
}

void XButton::PaintCaption(QPainter& painter, QPoint offset) const
{
    const QString caption = ShownCaption();
    const QSize size = fontMetrics().size(Qt::TextShowMnemonic, caption);
    painter.setPen(palette().color(QPalette::ButtonText));
    if (!HasImage() && size.width() >= width()) {
        const QRect face = rect().adjusted(LargestFocusMargin, 0, -LargestFocusMargin, 0);
        painter.drawText(face.translated(offset), Qt::AlignCenter | Qt::TextWordWrap | Qt::TextShowMnemonic, caption);
        return;
    }
    QPoint position = m_autoPlace ? QPoint(Centred, Centred) : m_textPos;
    if (m_autoPlace && HasImage()) {
        const int left = m_imageMargin + iconSize().width() + m_imageTextGap;
        position.setX(left + std::max(0, width() - left - size.width()) / 2);
    }
    painter.drawText(QRect(ComputeImagePos(position, size) + offset, size),
                     Qt::AlignCenter | Qt::TextShowMnemonic | Qt::TextDontClip, caption);
}
