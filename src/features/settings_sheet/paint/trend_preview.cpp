#include "features/settings_sheet/paint/trend_preview.h"

#include "engine/settings/program/base_config_info.h"
#include "toolkit/paint/qt_geometry.h"

#include <QPainter>

#include <cmath>

namespace {

constexpr int Margin = 5;
constexpr int BottomMargin = 10;
constexpr int Divisions = 3;
constexpr int StepsPerPixel = 10;
constexpr double StepsPerRadian = 100;
constexpr int Amplitude = 30;

} // namespace

void PaintTrendPreview(QPainter& painter, const QSize& size, const DisplaySettings& look)
{
    const auto grey = [](int percent) { return ToQColor(GreyFromPercent(percent)); };
    const int right = size.width() - Margin;
    const int bottom = size.height() - BottomMargin;
    const auto columnAt = [&](int division) { return Margin + division * (right - Margin) / Divisions; };
    painter.fillRect(QRect({}, size), grey(look.backgroundPercent));

    painter.setPen(grey(look.axisPercent));
    painter.drawLine(Margin, Margin, Margin, bottom);
    painter.drawLine(Margin, bottom, right, bottom);

    painter.setPen(grey(look.gridPercent));
    for (int division = 0; division < Divisions; ++division) {
        const int y = Margin + division * (bottom - Margin) / Divisions;
        painter.drawLine(columnAt(division + 1), Margin, columnAt(division + 1), bottom - 1);
        painter.drawLine(Margin + 1, y, right, y);
    }

    const int middle = (bottom - Margin) / 2 + Margin;
    for (int step = Margin * StepsPerPixel; step < right * StepsPerPixel; ++step) {
        const auto y = static_cast<int>(middle + Amplitude * std::sin(step / StepsPerRadian));
        painter.fillRect(step / StepsPerPixel, y, 1, look.lineWidth, Qt::yellow);
    }

    for (int division = 1; const Color cursor : {look.cursorColor1, look.cursorColor2}) {
        const int x = columnAt(division++);
        painter.setPen(QPen(ToQColor(cursor), 1, Qt::DashLine));
        painter.drawLine(x, Margin, x, bottom);
    }
}
