#include "features/thermal/ui/image_canvas.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "engine/project/tokens/text_tokens.h"
#include "engine/project/windows/graph_settings.h"
#include "features/thermal/ui/zone_editor.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <QCursor>
#include <QMouseEvent>
#include <QScrollBar>
#include <QSignalBlocker>

#include <cmath>

ImageCanvas::ImageCanvas(ThermoViewSettings settings, const GraphInfoBar& infoBar)
    : m_infoBar(infoBar), m_upperRange(new QScrollBar(Qt::Vertical, this)),
      m_lowerRange(new QScrollBar(Qt::Vertical, this))
{
    renderer.record = std::move(settings);
    setMouseTracking(true);
    setObjectName("ImageCanvas");
    m_upperRange->setObjectName("110");
    m_lowerRange->setObjectName("111");
    for (QScrollBar* bar : {m_upperRange, m_lowerRange}) {
        bar->hide();
        bar->setCursor(Qt::ArrowCursor);
        connect(bar, &QScrollBar::valueChanged, this, [this] {
            renderer.upperShift = static_cast<float>(m_upperRange->value()) / m_rangeFactor;
            renderer.lowerShift = static_cast<float>(m_lowerRange->value()) / m_rangeFactor;
            update();
        });
    }
}

void ImageCanvas::ApplySettings()
{
    renderer.record.ComputeZoneOverlaps();
    renderer.Init();
    m_rangeLimits = {};
    update();
}

void ImageCanvas::SetUpRangeBars()
{
    constexpr int PagesPerRange = 20, CoarseStep = 10;
    const auto [low, high] = m_rangeLimits = {renderer.record.scaleMin, renderer.record.scaleMax};
    const float largest = std::max(std::abs(low), std::abs(high));
    m_rangeFactor = largest <= 1 ? 1000 : largest <= 10 ? 100 : largest <= 100 ? 10 : 1;
    const float span = (high - low) * m_rangeFactor;
    const auto setUp = [&](QScrollBar& bar, double first, double last) {
        const QSignalBlocker silent(bar);
        bar.setRange(TruncateToInt(first), TruncateToInt(last));
        bar.setPageStep(std::max(1, (bar.maximum() - bar.minimum()) / PagesPerRange));
        bar.setSingleStep(m_rangeFactor == 10 ? CoarseStep : 1);
        bar.setValue(0);
    };
    setUp(*m_upperRange, -span, span / 2);
    setUp(*m_lowerRange, -span / 2 + 1, span);
    renderer.upperShift = renderer.lowerShift = 0;
}

void ImageCanvas::PlaceRangeBars()
{
    constexpr int LeastHeight = 100;
    const Rect& image = renderer.imageRect;
    const bool shown = !renderer.record.displayFlags.HasAny(AutomaticScalings) && image.Height() > LeastHeight;
    const int half = image.Height() / 2;
    m_upperRange->setGeometry(0, image.top, ThermoImageRenderer::RangeBarWidth, half);
    m_lowerRange->setGeometry(0, image.top + half, ThermoImageRenderer::RangeBarWidth, half);
    m_upperRange->setVisible(shown);
    m_lowerRange->setVisible(shown);
}

QRect ImageCanvas::DrawInfoBar(QPainter& painter) const
{
    if (m_infoBar.text.isEmpty())
        return rect();
    const PainterState saved(painter);
    painter.setFont(MakeFont(m_infoBar.font));
    const Rect bar{0, 0, width(), GetTextHeight(painter)};
    FillRectColor(painter, bar, m_infoBar.backColor);
    QString text = m_infoBar.text;
    EvaluateTextTokens(text, project);
    painter.setPen(ToQColor(m_infoBar.textColor));
    TextOutClipped(painter, bar, text, GetTextWidth(painter, text) < bar.Width() ? Qt::AlignHCenter : Qt::AlignLeft);
    return rect().adjusted(0, bar.Height(), 0, 0);
}

void ImageCanvas::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    painter.fillRect(rect(), Qt::white);
    Guarded("ThermoView::OnDraw", [&] {
        if (onBeforeDraw)
            onBeforeDraw();
        renderer.Draw(painter, ToRect(DrawInfoBar(painter)));
        if (m_rangeLimits != std::pair(renderer.record.scaleMin, renderer.record.scaleMax))
            SetUpRangeBars();
        PlaceRangeBars();
        if (zoneEditor)
            zoneEditor->Draw(painter);
        if (onDrawn)
            onDrawn();
    });
}

QString ImageCanvas::TipText(const Point& pixel) const
{
    const ThermoViewSettings& record = renderer.record;
    const float degrees = record.PixelTemperature(renderer.frame.pixels, pixel.x, pixel.y);
    const QString temperature = std::isfinite(degrees) ? FormatFloatAutoDecimals(degrees) : QStringLiteral("-----");
    const int fromBottom = record.height - 1 - pixel.y; // as in the list of zones
    if (record.imageFlags.Has(ThermalImageFlag::UserAxes))
        return Format("%s %s\nx:%1.2f y:%1.2f", temperature, record.temperatureUnit,
                      record.PixelToAxis(pixel.x, ThermalAxis::X), record.PixelToAxis(fromBottom, ThermalAxis::Y));
    return Format("%s %s\nx:%d y:%d", temperature, record.temperatureUnit, pixel.x, fromBottom);
}

void ImageCanvas::HidePixelTip()
{
    m_tip.Hide();
    m_tipPlace = {-1, -1};
}

void ImageCanvas::UpdatePixelTip()
{
    constexpr int RestMilliseconds = 200;
    if (m_tip.IsShown() || m_mouse == m_tipPlace || !m_mouseRests.isValid() || !underMouse() ||
        m_mouseRests.elapsed() < RestMilliseconds)
        return;
    m_tipPlace = m_mouse;
    if (const std::optional<Point> pixel = renderer.PixelAt(m_mouse))
        m_tip.Show(*this, m_mouse.x(), m_mouse.y(), TipText(*pixel));
}

void ImageCanvas::leaveEvent(QEvent* event)
{
    m_tip.Hide();
    QWidget::leaveEvent(event);
}

void ImageCanvas::mouseMoveEvent(QMouseEvent* event)
{
    m_mouse = event->pos();
    m_mouseRests.start();
    m_tip.Hide();
    if (zoneEditor)
        zoneEditor->OnMouseMove(event->pos());
}

void ImageCanvas::mousePressEvent(QMouseEvent* event)
{
    m_tip.Hide();
    if (event->button() == Qt::LeftButton && zoneEditor)
        zoneEditor->OnMousePress(event->pos());
    else
        event->ignore();
}

void ImageCanvas::mouseReleaseEvent(QMouseEvent* event)
{
    m_mouseRests.start();
    if (event->button() == Qt::LeftButton && zoneEditor)
        zoneEditor->OnMouseRelease(event->pos());
}

void ImageCanvas::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton && onScaleDoubleClicked &&
        renderer.scaleRect.Contains({event->pos().x(), event->pos().y()}))
        onScaleDoubleClicked();
}
