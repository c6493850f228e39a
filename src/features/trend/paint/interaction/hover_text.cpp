#include "features/trend/paint/interaction/hover_text.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/time/time_text.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/interaction/graph_zoom.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/qt_geometry.h"

#include <QImage>
#include <QStringList>

#include <algorithm>
#include <cmath>

namespace {

constexpr int SearchRadius = 2;
constexpr int UsualDecimals = 2;

bool IsDrawnIn(const GraphScreen& screen, const Channel& channel, Color color)
{
    const XCrossMarker* curve = FindAxisNode(screen.chart, channel.number);
    if (!curve || !curve->drawn)
        return false;
    for (int level = 0; level < AlarmLevelCount; ++level) {
        const AlarmLevelSettings& settings = channel.settings.levels[level];
        if (settings.enabled && (channel.prepared.levels[level].displayColor == color || settings.colour == color))
            return true;
    }
    return curve->color == color;
}

QString TimeLine(const GraphState& state, int x)
{
    const double value = PixelToAxis(state, x);
    if (state.displayType == DisplayType::RelativeHours)
        return Format("%1.2fh", value);
    const TimeBase base = state.displayType == DisplayType::RelativeTime ? TimeBase::ZeroBased : TimeBase::Calendar;
    return state.HasTimeAxis() ? FormatDateTime(value, TimeLayout::DateTime, MonthStyle::Configured, base) : QString();
}

QString ChannelLine(const Channel& channel, Flags<CurveInfo> wanted)
{
    QStringList parts;
    if (wanted.Has(CurveInfo::Device))
        parts << GetChannelDeviceName(channel);
    if (wanted.Has(CurveInfo::ChannelNumber))
        parts << Format("%03d", channel.number);
    const bool namedByDevice = channel.settings.deviceType == MathDeviceType && wanted.Has(CurveInfo::Device);
    if (wanted.Has(CurveInfo::Name) && !namedByDevice)
        parts << (wanted.Has(CurveInfo::ChannelNumber) ? "/ " : "") + GetSourceName(channel);
    return parts.join(u' ');
}

QString WithUnit(double value, const Channel& channel)
{
    const int twoDigits = std::max(UsualDecimals, 1 - DecimalExponent(value));
    return QString::number(value, 'f', std::clamp(GetPlainDecimals(channel, value), 0, twoDigits)) + u' ' +
           channel.settings.unit;
}

QString ValueLines(const GraphState& state, const GraphScreen& screen, const Channel& channel, Point point)
{
    const XCrossMarker& curve = *FindAxisNode(screen.chart, channel.number);
    const double height = static_cast<double>(screen.Plot().bottom - point.y) / screen.Plot().Height();
    const double onAxis = curve.axisMinimum + height * (curve.axisMaximum - curve.axisMinimum);
    const QString value = u'~' + WithUnit(curve.IsLogarithmic() ? std::pow(10, onAxis) : onAxis, channel);
    const Channel* xChannel = state.IsXY() ? state.project.channels.Find(state.xAxisChannel) : nullptr;
    return xChannel ? Format("y: %s\nx: %s", value, WithUnit(PixelToAxis(state, point.x), *xChannel)) : value;
}

QString Describe(const GraphState& state, const GraphScreen& screen, const Channel& channel, Point point)
{
    const Flags<CurveInfo> wanted = Settings()->display.curveInfo;
    QStringList lines{TimeLine(state, point.x), ChannelLine(channel, wanted)};
    if (wanted.Has(CurveInfo::Tag))
        lines << channel.settings.tag;
    if (wanted.Has(CurveInfo::Comment))
        lines << channel.settings.comment;
    if (wanted.Has(CurveInfo::Value) && !screen.IsDigital())
        lines << ValueLines(state, screen, channel, point);
    lines.removeAll(QString());
    return lines.join(u'\n');
}

} // namespace

QString MakeHoverText(const GraphState& state, const QImage& picture, Point point)
{
    const std::optional<int> index = FindScreenAt(state, point);
    if (!index)
        return {};
    const GraphScreen& screen = state.screens[*index];
    for (int y = point.y - SearchRadius; y <= point.y + SearchRadius; ++y) {
        for (int x = point.x - SearchRadius; x <= point.x + SearchRadius; ++x) {
            const QPoint pixel = QPoint(x, y) * picture.devicePixelRatio();
            const Color color = picture.valid(pixel) ? ToColor(picture.pixelColor(pixel)) : state.look.backgroundColor;
            if (color == state.look.backgroundColor)
                continue;
            for (const Channel& channel : state.project.channels) {
                if (IsDrawnIn(screen, channel, color))
                    return Describe(state, screen, channel, {x, y});
            }
        }
    }
    return {};
}
