#include "toolkit/menus/menu_look.h"

#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/hls_color.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/widget_drawing.h"
#include "toolkit/style/control_colours.h"

#include <QApplication>
#include <QMenuBar>
#include <QStyleOption>

#include <algorithm>
#include <array>

namespace {

constexpr int MenuFontHeight = 15;
constexpr int IconColumnWidth = 22;
constexpr int IconSize = 16;
constexpr int CheckBoxWidth = 20;
constexpr int LabelLeft = 30;
constexpr int RightMargin = 12;
constexpr int ShadowWidth = 4;
constexpr int BarItemPadding = 12;
constexpr int BackgroundLightening = 20;
constexpr Color SelectionTop = 0xFFFAEB;
constexpr Color SelectionBottom = 0xFFDCD2;
constexpr Color SelectionOutline = 0xFF8080;

MenuStyle menuStyle = MenuStyle::Off;

/// Combo boxes draw their lists as menu items too, and a titled popup keeps the plain look.
bool HasMenuLook(const QWidget* widget)
{
    return menuStyle != MenuStyle::Off &&
           (qobject_cast<const QMenu*>(widget) || qobject_cast<const QMenuBar*>(widget)) &&
           !dynamic_cast<const CTitleMenu*>(widget);
}

QColor Lighten(const QColor& color, int delta)
{
    return ToQColor(AdjustColor(ToColor(color), delta, delta, delta));
}

QColor Shade(const QColor& color, int luminancePercent, int saturationPercent = 0)
{
    return ToQColor(TransformHls(ToColor(color), luminancePercent, saturationPercent));
}

/// The colours of one item, all derived from the dialog gradient and the highlight colour.
struct ItemColors {
    explicit ItemColors(const QStyleOption& option)
        : enabled(option.state.testFlag(QStyle::State_Enabled)),
          selected(option.state.testFlag(QStyle::State_Selected)),
          background(Lighten(DialogGradientBottom(), BackgroundLightening)),
          highlight(option.palette.color(QPalette::Active, QPalette::Highlight))
    {
    }

    QColor Faint() const { return Shade(background, -18); }
    QColor Text() const { return enabled ? QColor(Qt::black) : DisabledTextColour; }
    QColor PopupGround() const { return Shade(background, 75); }
    QColor HotFill() const { return enabled ? Shade(highlight, 70, -57) : Shade(background, 73); }
    QColor CheckFill() const { return enabled && selected ? Shade(highlight, 50, -50) : HotFill(); }
    QColor IconShadow() const { return Shade(highlight, 50, -66); }

    bool enabled;
    bool selected;
    QColor background;
    QColor highlight;
};

void DrawBox(QPainter& painter, const QRect& rect, const QColor& outline, const QColor& fill)
{
    painter.fillRect(rect, fill);
    DrawFrameInside(painter, rect, outline);
}

/// Grows darker towards the item and fades in from the top.
void DrawPressedShadow(QPainter& painter, const QRect& item, const QColor& background)
{
    constexpr std::array FirstRow{2, 1, 0, 0};
    constexpr std::array RowsLeftOut{2, 1, 1, 1};
    constexpr int LightestPercent = 93;
    constexpr int PercentPerDepth = 5;
    for (int column = 0; column < ShadowWidth; ++column) {
        const auto i = static_cast<std::size_t>(column);
        for (int row = FirstRow[i]; row < item.height() - column - RowsLeftOut[i]; ++row) {
            const int depth = row == 1 && column < 2 ? 0 : std::min(row, column);
            const int percent = LightestPercent - PercentPerDepth * depth;
            painter.fillRect(item.right() - column, item.top() + ShadowWidth + row, 1, 1,
                             QColor(background.red() * percent / 100, background.green() * percent / 100,
                                    background.blue() * percent / 100));
        }
    }
}

void DrawBarItem(QPainter& painter, const QStyleOptionMenuItem& item, bool windowActive)
{
    const ItemColors colors(item);
    const QRect face = item.rect.adjusted(0, 0, -ShadowWidth, 0);
    painter.fillRect(item.rect, Qt::white);
    if (colors.selected && item.state.testFlag(QStyle::State_Sunken)) {
        painter.fillRect(item.rect, colors.background);
        DrawBox(painter, face, DarkShadowColour, Shade(colors.background, 20));
        DrawPressedShadow(painter, item.rect, colors.background);
    } else if (colors.selected) {
        DrawBox(painter, face, colors.highlight, colors.HotFill());
    }
    painter.setPen(windowActive ? colors.Text() : ShadowColour);
    painter.drawText(face, Qt::AlignCenter | Qt::TextSingleLine | Qt::TextShowMnemonic, item.text);
}

void DrawItemBackground(QPainter& painter, const QRect& rect, const ItemColors& colors)
{
    if (!colors.selected) {
        painter.fillRect(rect, colors.PopupGround());
        FillGradientRect(painter, QRect(rect.topLeft(), QSize(IconColumnWidth, rect.height())), DialogGradientBottom(),
                         DialogGradientTop(), Qt::Horizontal);
        return;
    }
    if (colors.enabled)
        FillGradientRect(painter, ToRect(rect), SelectionTop, SelectionBottom, Qt::Vertical);
    else
        painter.fillRect(rect, colors.HotFill());
    DrawFrameInside(painter, rect, ToQColor(SelectionOutline));
}

void DrawItemTexts(QPainter& painter, const QStyleOptionMenuItem& item, const ItemColors& colors)
{
    constexpr int Line = Qt::AlignVCenter | Qt::TextSingleLine;
    QFont font = item.font;
    font.setBold(font.bold() || item.menuItemType == QStyleOptionMenuItem::DefaultItem);
    painter.setFont(font);
    painter.setPen(colors.Text());
    const QRect area = item.rect.adjusted(LabelLeft, 0, -RightMargin, 0);
    painter.drawText(area, Line | Qt::TextShowMnemonic | Qt::TextDontClip, item.text.section('\t', 0, 0));
    painter.drawText(area, Line | Qt::AlignRight, item.text.section('\t', 1));

    if (item.menuItemType == QStyleOptionMenuItem::SubMenu) {
        constexpr int ArrowSize = 4;
        const QPoint tip(item.rect.right() - ArrowSize, item.rect.center().y());
        for (int i = 0; i < ArrowSize; ++i)
            painter.fillRect(tip.x() - i, tip.y() - i, 1, 2 * i + 1, colors.Text());
    }
}

void DrawItemIcon(QPainter& painter, const QStyleOptionMenuItem& item, const ItemColors& colors)
{
    const QPixmap icon = item.icon.pixmap({IconSize, IconSize}, painter.device()->devicePixelRatio(),
                                          colors.enabled ? QIcon::Normal : QIcon::Disabled);
    QPoint corner = item.rect.topLeft() + QPoint((IconColumnWidth - IconSize) / 2, (item.rect.height() - IconSize) / 2);
    if (colors.enabled && colors.selected && !item.checked) {
        // Lifted above its own silhouette.
        QPixmap silhouette = icon;
        {
            QPainter filler(&silhouette);
            filler.setCompositionMode(QPainter::CompositionMode_SourceIn);
            filler.fillRect(silhouette.rect(), colors.IconShadow());
        }
        painter.drawPixmap(corner + QPoint(1, 1), silhouette);
        corner -= QPoint(1, 1);
    }
    painter.drawPixmap(corner, icon);
}

void DrawItemMark(QPainter& painter, const QStyleOptionMenuItem& item, const ItemColors& colors)
{
    constexpr qreal RadioRadius = 3.5;
    const QPointF center(item.rect.left() + CheckBoxWidth / 2.0, QRectF(item.rect).center().y());
    painter.setRenderHint(QPainter::Antialiasing);
    if (item.checkType == QStyleOptionMenuItem::Exclusive) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(colors.Text());
        painter.drawEllipse(center, RadioRadius, RadioRadius);
    } else {
        painter.setPen(QPen(colors.Text(), 2));
        painter.drawPolyline(QPolygonF({{-4, 0}, {-1, 3}, {4, -3}}).translated(center));
    }
}

void DrawPopupItem(QPainter& painter, const QStyleOptionMenuItem& item)
{
    const ItemColors colors(item);
    const QRect& rect = item.rect;
    DrawItemBackground(painter, rect, colors);
    if (item.menuItemType == QStyleOptionMenuItem::Separator) {
        painter.fillRect(rect.left() + LabelLeft, rect.center().y(), rect.width() - LabelLeft - 1, 1, colors.Faint());
        return;
    }
    DrawItemTexts(painter, item, colors);
    if (item.checked) {
        DrawBox(painter, QRect(rect.left(), rect.top() + 1, CheckBoxWidth, rect.height() - 2), colors.highlight,
                colors.CheckFill());
    }
    if (!item.icon.isNull())
        DrawItemIcon(painter, item, colors);
    else if (item.checked)
        DrawItemMark(painter, item, colors);
}

void DrawToolBar(QPainter& painter, const QStyleOption& bar)
{
    constexpr int GradientExtent = 37;
    constexpr int ThinBarExtent = 25;
    constexpr int ThickBarDarkening = 5;
    const bool horizontal = bar.state.testFlag(QStyle::State_Horizontal);
    const int delta = bar.rect.height() > ThinBarExtent ? -ThickBarDarkening : 0;
    const QSize extent =
        horizontal ? QSize(bar.rect.width(), GradientExtent) : QSize(GradientExtent, bar.rect.height());
    painter.setClipRect(bar.rect, Qt::IntersectClip);
    painter.fillRect(bar.rect, Lighten(DialogGradientBottom(), delta));
    FillGradientRect(painter, QRect(bar.rect.topLeft(), extent), Lighten(DialogGradientTop(), delta),
                     Lighten(DialogGradientBottom(), delta), horizontal ? Qt::Vertical : Qt::Horizontal);
}

QSize PopupItemSize(const QStyleOptionMenuItem& item, const QSize& contents)
{
    constexpr int ItemPadding = 4;
    const int textHeight = item.fontMetrics.height();
    if (item.menuItemType == QStyleOptionMenuItem::Separator)
        return {LabelLeft + RightMargin, textHeight / 2 + 2};

    int labelWidth = contents.width();
    if (item.menuItemType == QStyleOptionMenuItem::DefaultItem) {
        QFont bold = item.font;
        bold.setBold(true);
        labelWidth = QFontMetrics(bold).size(Qt::TextShowMnemonic, item.text.section('\t', 0, 0)).width();
    }
    // The menu adds the widest shortcut itself.
    return {LabelLeft + labelWidth + 2 * RightMargin, std::max(textHeight + 2, IconSize) + ItemPadding};
}

} // namespace

void SetMenuStyle(MenuStyle style)
{
    menuStyle = style;
    const QFont font = style == MenuStyle::Zelk ? MakeFont("Verdana", MenuFontHeight) : QApplication::font();
    QApplication::setFont(font, "QMenu");
    QApplication::setFont(font, "QMenuBar");
}

MenuStyle CurrentMenuStyle()
{
    return menuStyle;
}

bool DrawMenuControl(QStyle::ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget)
{
    if (element != QStyle::CE_ToolBar && !HasMenuLook(widget))
        return false;
    const PainterState state(*painter);
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (element == QStyle::CE_ToolBar)
        DrawToolBar(*painter, *option);
    else if (element == QStyle::CE_MenuBarEmptyArea)
        painter->fillRect(option->rect, Qt::white);
    else if (element == QStyle::CE_MenuBarItem && item && item->icon.isNull())
        DrawBarItem(*painter, *item, widget->isActiveWindow() || QApplication::activePopupWidget());
    else if (element == QStyle::CE_MenuItem && item)
        DrawPopupItem(*painter, *item);
    else
        return false;
    return true;
}

bool DrawMenuPrimitive(QStyle::PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget)
{
    if ((element != QStyle::PE_PanelMenu && element != QStyle::PE_FrameMenu) || !HasMenuLook(widget))
        return false;
    if (element == QStyle::PE_PanelMenu)
        painter->fillRect(widget->rect(), ItemColors(*option).PopupGround());
    DrawFrameInside(*painter, widget->rect(), DarkShadowColour);
    return true;
}

std::optional<QSize> MenuSizeFromContents(QStyle::ContentsType type, const QStyleOption* option, const QSize& contents,
                                          const QWidget* widget)
{
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (!item || !HasMenuLook(widget))
        return std::nullopt;
    if (type == QStyle::CT_MenuItem)
        return PopupItemSize(*item, contents);
    if (type == QStyle::CT_MenuBarItem && !contents.isEmpty())
        return contents + QSize(BarItemPadding + ShadowWidth, BarItemPadding / 2);
    return std::nullopt;
}

std::optional<int> MenuPixelMetric(QStyle::PixelMetric metric, const QWidget* widget)
{
    constexpr int PopupMargin = 1;
    switch (metric) {
    case QStyle::PM_MenuPanelWidth:
    case QStyle::PM_MenuHMargin:
    case QStyle::PM_MenuVMargin:
        return HasMenuLook(widget) ? std::optional(PopupMargin) : std::nullopt;
    case QStyle::PM_MenuBarItemSpacing:
        return HasMenuLook(widget) ? std::optional(0) : std::nullopt;
    default:
        return std::nullopt;
    }
}
