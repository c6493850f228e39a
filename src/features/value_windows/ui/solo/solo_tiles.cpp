#include "features/value_windows/ui/solo/solo_tiles.h"

#include "common/format.h"
#include "common/numbers/value_format.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel.h"
#include "engine/project/model/channels/channel_ops.h"
#include "features/value_windows/paint/gauge_limits.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/gauges/analog_meter.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"

#include <QPainter>

namespace {

constexpr int Gap = 2;
constexpr double SmallFontShare = 2.5;
constexpr int SmallestDialFont = 14;
constexpr Color TitleColor = Rgb(206, 226, 241);
constexpr Color BorderColor = Rgb(200, 220, 235);

QFont SizedFont(LogicalFont font, double height)
{
    // A height of 0 would stand for the default size.
    font.height = std::abs(height) < 1 ? -1 : static_cast<int>(height);
    return MakeFont(font);
}

/// Negative, as for a font; the digits of a wide value are smaller.
double DigitalFontHeight(const QRect& tile, const QString& value)
{
    constexpr int WidthPerHeight = 3;
    constexpr int MostFullSizeDigits = 8;
    constexpr double LongValueShare = 1.5;
    const double height = -std::min(tile.height(), tile.width() / WidthPerHeight) / 2;
    return value.section(u'.', 0, 0).size() > MostFullSizeDigits ? height / LongValueShare : height;
}

int DialFontHeight(const QRect& tile)
{
    constexpr int LinesPerDial = 12;
    return std::max(std::min(tile.width(), tile.height()) / LinesPerDial, SmallestDialFont);
}

void DrawAlarmLabel(QPainter& painter, QPoint at, const QString& label, Color color)
{
    constexpr int LightColorSum = 650;
    painter.fillRect(QRect(at, GetTextExtentSize(painter, label)), ToQColor(color));
    painter.setPen(RedOf(color) + GreenOf(color) + BlueOf(color) > LightColorSum ? Qt::black : Qt::white);
    TextOutString(painter, at.x(), at.y(), label);
}

/// Leftwards from `end`, and on in further lines.
void DrawAlarmRow(QPainter& painter, const QRect& tile, QPoint end, const Channel& channel)
{
    for (int level = AlarmLevelCount - 1; level >= 0; --level) {
        if (!GetAlarmColor(channel, level).active)
            continue;
        const QString label = FormatAlarmName(channel, level);
        const int width = GetTextWidth(painter, label) + Gap;
        if (end.x() - width < tile.left())
            end = {tile.right(), end.y() + GetTextHeight(painter)};
        end.rx() -= width;
        DrawAlarmLabel(painter, end, label, channel.settings.levels[level].colour);
    }
}

void DrawAlarmCorners(QPainter& painter, const QRect& dial, const Channel& channel)
{
    constexpr int Corners = 4;
    int drawn = 0;
    for (int level = 0; level < AlarmLevelCount && drawn < 2 * Corners; ++level) {
        if (!GetAlarmColor(channel, level).active)
            continue;
        const QString label = FormatAlarmName(channel, level);
        const QSize size = GetTextExtentSize(painter, label);
        const int inset = drawn / Corners * size.height();
        const bool right = drawn % 2 == 1;
        const bool bottom = drawn % Corners >= 2;
        DrawAlarmLabel(painter,
                       {right ? dial.right() - size.width() : dial.left(),
                        bottom ? dial.bottom() - size.height() - inset : dial.top() + inset},
                       label, channel.settings.levels[level].colour);
        ++drawn;
    }
}

/// Gives what is left of the tile.
QRect DrawTitle(QPainter& painter, const QRect& tile, const SoloViewSettings& settings, const Channel& channel)
{
    QString title = DescribeSoloChannel(channel, settings.titles);
    if (title.isEmpty())
        title = QString::number(channel.number);
    const double digital = settings.automaticFontSize ? DigitalFontHeight(tile, {}) : settings.font.height;
    painter.setFont(SizedFont(settings.font, settings.analog ? DialFontHeight(tile) : digital / SmallFontShare));
    const int height = GetTextHeight(painter);
    painter.fillRect(QRect(tile.topLeft(), QSize(tile.width(), height)), ToQColor(TitleColor));
    painter.setPen(Qt::black);
    TextOutString(painter, tile.x() + std::max((tile.width() - GetTextWidth(painter, title)) / 2, 1), tile.y(), title);
    painter.setPen(ToQColor(BorderColor));
    painter.drawRect(tile.adjusted(0, 0, -1, -1));
    return tile.adjusted(0, height, 0, 0);
}

void DrawDigital(QPainter& painter, const QRect& area, const SoloViewSettings& settings, const Channel& channel,
                 ScanChannelInfo info)
{
    constexpr int Width = 11;
    const QString value = FormatValueOrStatus(info.value, info.status, Width, channel.settings.decimals,
                                              GetFormatFlags(channel) | ValueFormat::LeftAligned)
                              .ToString()
                              .trimmed();
    const double height = settings.automaticFontSize ? DigitalFontHeight(area, value) : settings.font.height;
    painter.setFont(SizedFont(settings.font, height));
    painter.setPen(ToQColor(GetStatusColor(channel, info.status, settings.valueColor)));
    TextOutRightAligned(painter, area.right() - GetCharCellSize(painter).width / 2, area.top(), value);

    const int unitY = area.top() + GetTextHeight(painter) - 2 * Gap;
    painter.setFont(SizedFont(settings.font, height / SmallFontShare));
    const QString unit = Format(" [%s]", channel.settings.unit);
    const QPoint unitStart(area.right() - Gap - GetTextWidth(painter, unit), unitY);
    TextOutString(painter, unitStart.x(), unitY, unit);
    if (settings.alarmIndicators)
        DrawAlarmRow(painter, area, unitStart, channel);
}

AnalogMeter MakeMeter(const CProject& project, const Channel& channel, ScanChannelInfo info)
{
    const ChannelSettings& settings = channel.settings;
    AnalogMeter meter;
    meter.flags.Assign(AnalogMeterFlag::Logarithmic, settings.display.Has(DisplayFlag::Logarithmic));
    meter.minimum = static_cast<float>(settings.displayLow);
    meter.maximum = static_cast<float>(settings.displayHigh);
    meter.value = info.value;
    meter.status = static_cast<int>(info.Status());
    meter.decimals = settings.decimals;
    meter.unitText = settings.unit;
    SetMeterAlarmBands(meter, project, channel);
    return meter;
}

void DrawAnalog(QPainter& painter, const QRect& area, const SoloViewSettings& settings, AnalogMeter meter,
                const Channel& channel)
{
    constexpr int Margin = 7;
    const int size = std::min(area.height() - Margin, area.width());
    const QRect dial(area.x() + (area.width() - size) / 2, area.y() + 1, size, size);
    meter.rect = ToRect(dial);
    // A dial has a least size, and would cover the title of a small tile.
    painter.setClipRect(area);
    meter.Draw(painter);
    if (!settings.alarmIndicators)
        return;
    painter.setFont(SizedFont(settings.font, DialFontHeight(area)));
    const int spread = area.width() - size > 2 * Margin + 1 ? Margin : 0;
    DrawAlarmCorners(painter, dial.adjusted(-spread, 0, spread, 0), channel);
}

} // namespace

QString DescribeSoloChannel(const Channel& channel, Flags<TileTitle> titles)
{
    QStringList parts{titles.Has(TileTitle::Tag) ? channel.settings.tag : QString(),
                      titles.Has(TileTitle::Comment) ? channel.settings.comment : QString()};
    parts.removeAll(QString());
    return parts.join(" / ");
}

void DrawSoloTile(QPainter& painter, const QRect& tile, const SoloViewSettings& settings, const CProject& project,
                  const Channel& channel, ScanChannelInfo info)
{
    const PainterState saved(painter);
    painter.setClipRect(tile);
    const QRect area = settings.grid.Count() > 1 ? DrawTitle(painter, tile, settings, channel) : tile;
    if (settings.analog)
        DrawAnalog(painter, area, settings, MakeMeter(project, channel, info), channel);
    else
        DrawDigital(painter, area, settings, channel, info);
}
