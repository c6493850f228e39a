#include "features/screens/paint/command_painter.h"

#include "common/geometry/logical_font.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/paint/widget_drawing.h"

#include <QPainter>
#include <QPixmapCache>

namespace {

constexpr int DefaultFontHeight = -15;
constexpr int PlaceholderSize = 100;
constexpr int ButtonBorder = 2;
constexpr int LargestKept = 500;

QRect Outline(const QRect& rect)
{
    return rect.adjusted(0, 0, -1, -1);
}

int TextStart(const QPainter& painter, const SWCommandInfo& command)
{
    switch (static_cast<SWTextAlignment>((command.flags & SWFlag::TextAlignment).Raw())) {
    case SWTextAlignment::DecimalPoint:
        return GetDecimalAlignedX(painter, command.x + command.offset, command.text);
    case SWTextAlignment::Right:
        return command.x + command.width - GetTextWidth(painter, command.text);
    default:
        return command.x;
    }
}

void DrawText(QPainter& painter, const SWCommandInfo& command, const QFont& defaultFont)
{
    std::optional<PainterState> clipped;
    if (command.flags.Has(SWFlag::TextFrame)) {
        const QRect frame = command.Bounds().adjusted(-1, -1, 1, 1);
        if (command.flags.Has(SWFlag::TextFill))
            painter.fillRect(frame, ToQColor(command.backgroundColor));
        DrawRectOutlineColor(painter, ToRect(frame), command.frameColor);
        // A number that lost digits at its frame would be another number.
        if (command.textMode != SWTextSource::Channel && command.textMode != SWTextSource::Register) {
            clipped.emplace(painter);
            painter.setClipRect(frame.adjusted(0, 0, 1, 1), Qt::IntersectClip);
        }
    }
    painter.setFont(command.font.value_or(defaultFont));
    painter.setPen(ToQColor(command.color));
    painter.setBackground(ToQColor(command.backgroundColor));
    painter.setBackgroundMode(command.opaque ? Qt::OpaqueMode : Qt::TransparentMode);
    if (command.fontAngle == 0)
        TextOutString(painter, TextStart(painter, command), command.y, command.text);
    else
        TextOutRotated(painter, TextStart(painter, command), command.y, command.fontAngle, command.text);
    painter.setBackgroundMode(Qt::TransparentMode);
}

void DrawShape(QPainter& painter, const SWCommandInfo& command)
{
    const PainterState state(painter);
    const QRect outline = Outline(command.Bounds());
    painter.setPen(QPen(ToQColor(command.color), command.offset, Qt::SolidLine, Qt::RoundCap, Qt::MiterJoin));
    painter.setBrush(command.flags.Has(SWFlag::ShapeFilled) ? QBrush(ToQColor(command.backgroundColor)) : QBrush());
    if (command.type == SWItemType::Line) {
        painter.drawLine(command.x, command.y, command.x + command.width - 1, command.y + command.height - 1);
    } else if (command.type == SWItemType::Rectangle) {
        painter.drawRect(outline);
    } else {
        painter.setRenderHint(QPainter::Antialiasing);
        painter.drawEllipse(QRectF(outline).translated(0.5, 0.5));
    }
}

void DrawPicture(QPainter& painter, const SWCommandInfo& command, const SWPicture& picture, bool markMissing)
{
    if (picture) {
        picture->Draw(painter, command.x, command.y, command.width, command.height);
    } else if (markMissing) {
        const QRect square(command.x, command.y, PlaceholderSize, PlaceholderSize);
        painter.setPen(Qt::black);
        painter.drawRect(Outline(square));
        painter.drawLine(square.topLeft(), square.bottomRight());
        painter.drawLine(square.bottomLeft(), square.topRight());
    }
}

void DrawButton(QPainter& painter, const SWCommandInfo& command)
{
    const PainterState state(painter);
    painter.setClipRect(command.Bounds(), Qt::IntersectClip);
    const QRect face = command.Bounds().adjusted(ButtonBorder, ButtonBorder, -ButtonBorder, -ButtonBorder);
    const bool transparent = command.look == SWButtonLook::Transparent;
    painter.setPen(transparent ? QPen(Qt::black, 1, Qt::DashLine) : QPen(Qt::darkGray));
    painter.drawRect(Outline(command.Bounds()));
    if (command.look == SWButtonLook::UserColor)
        painter.fillRect(face, ToQColor(command.color));
    else if (!transparent)
        FillGradientRect(painter, face, DialogGradientTop(), DialogGradientBottom(), Qt::Vertical);
    if (command.picture)
        command.picture->Draw(painter, face.left() + (face.width() - command.picture->GetWidth()) / 2, face.top());
    painter.setFont(BoldFont());
    painter.setPen(Qt::black);
    painter.drawText(face, Qt::AlignCenter | Qt::TextSingleLine, command.text);
}

void DrawTrendPlaceholder(QPainter& painter, const QRect& rect)
{
    const QPoint zigzag[] = {{rect.left(), rect.top() + rect.height() / 2},
                             {rect.left() + rect.width() / 2, rect.top() + rect.height() / 3},
                             {rect.right(), rect.top() + rect.height() * 7 / 10}};
    painter.setPen(Qt::black);
    painter.drawRect(Outline(rect));
    painter.drawPolyline(zigzag, std::size(zigzag));
}

/// Shaded round shapes are dear, so a window keeps their pictures. `key` names all that `draw` depends on.
void DrawKept(QPainter& painter, const QRect& rect, QString key, const std::function<void(QPainter&)>& draw)
{
    const qreal ratio = painter.device()->devicePixelRatioF();
    key += QString::asprintf(" %d %d %g", rect.width(), rect.height(), ratio);
    QPixmap picture;
    if (!QPixmapCache::find(key, &picture)) {
        picture = QPixmap(rect.size() * ratio);
        picture.setDevicePixelRatio(ratio);
        picture.fill(Qt::transparent);
        QPainter onPicture(&picture);
        onPicture.translate(-rect.topLeft());
        draw(onPicture);
        onPicture.end();
        QPixmapCache::insert(key, picture);
    }
    painter.drawPixmap(rect.topLeft(), picture);
}

bool IsWorthKeeping(const QRect& rect, ScreenTarget target)
{
    return target == ScreenTarget::Window && !rect.isEmpty() && std::max(rect.width(), rect.height()) <= LargestKept;
}

void DrawLed(QPainter& painter, const SWCommandInfo& command, ScreenTarget target)
{
    const auto draw = [&command](QPainter& on) {
        DrawBall(on, ToRect(command.Bounds()), command.color,
                 command.rectangular ? BallStyle::Button : BallStyle::Ball);
    };
    if (command.rectangular || !IsWorthKeeping(command.Bounds(), target))
        return draw(painter);
    DrawKept(painter, command.Bounds(), QString::asprintf("led %x", command.color), draw);
}

void DrawMeter(QPainter& painter, AnalogMeter& meter, ScreenTarget target)
{
    const QRectF area = meter.Area();
    if (!IsWorthKeeping(area.toAlignedRect(), target))
        return meter.Draw(painter);
    QString key = QString::asprintf("dial %.9g %.9g %d", meter.minimum, meter.maximum, meter.flags.Raw());
    for (const AnalogMeterAlarmInfo& band : meter.alarmLimits)
        key += QString::asprintf(" %.9g %x %d", band.limit, band.color, static_cast<int>(band.kind));
    DrawKept(painter, area.toAlignedRect(), key, [&](QPainter& on) { meter.DrawDial(on, area); });
    meter.DrawReading(painter, area);
}

void DrawReport(QPainter& painter, const SWCommandInfo& command)
{
    const PainterState state(painter);
    painter.setClipRect(command.Bounds(), Qt::IntersectClip);
    command.report->Draw(painter, command.Bounds());
}

void DrawCommand(QPainter& painter, const SWCommandInfo& command, ScreenTarget target, const QFont& defaultFont)
{
    switch (command.type) {
    case SWItemType::Text:
        return DrawText(painter, command, defaultFont);
    case SWItemType::Led:
        return DrawLed(painter, command, target);
    case SWItemType::Line:
    case SWItemType::Rectangle:
    case SWItemType::Circle:
        return DrawShape(painter, command);
    case SWItemType::Bitmap:
        return DrawPicture(painter, command, command.picture, true);
    case SWItemType::BarGraph:
        return command.barGauge->Draw(painter);
    case SWItemType::AnalogMeter:
        return DrawMeter(painter, *command.meter, target);
    case SWItemType::Button:
        return DrawButton(painter, command);
    case SWItemType::MultiBitmap:
        return DrawPicture(painter, command,
                           command.itemList.empty() ? nullptr : command.itemList[command.currentImage].picture,
                           target == ScreenTarget::Editor);
    case SWItemType::Trend:
        return DrawTrendPlaceholder(painter, command.Bounds());
    case SWItemType::Report:
        return DrawReport(painter, command);
    default:
        return;
    }
}

} // namespace

void DrawCommandList(QPainter& painter, const SWCmdArrayInfo& list, ScreenTarget target)
{
    const PainterState state(painter);
    const QFont defaultFont = MakeFont(QStringLiteral("Tahoma"), DefaultFontHeight, LogicalFont::BoldWeight);
    painter.setBrush(Qt::NoBrush);
    for (const SWCommandInfo& command : list.commands) {
        if (command.page == list.currentPage && !command.window)
            DrawCommand(painter, command, target, defaultFont);
    }
}

bool ScreenPrintout::PrintPage(QPainter& painter, const OutputArea& area, int /*page*/)
{
    const PainterState state(painter);
    const double scale = std::min(static_cast<double>(area.rect.width()) / m_size.width(),
                                  static_cast<double>(area.rect.height()) / m_size.height());
    painter.translate(area.rect.topLeft());
    painter.scale(scale, scale);
    painter.setClipRect(QRect({}, m_size), Qt::IntersectClip);
    m_draw(painter);
    return true;
}
