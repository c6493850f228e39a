#include "features/screens/ui/window/item_windows.h"

#include "common/numbers/bit_buffer.h"
#include "common/strings/number_lists.h"
#include "common/time/clock.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "toolkit/paint/images.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/widget_drawing.h"

#include <QBitmap>
#include <QWheelEvent>

#include <cmath>

namespace {

constexpr int SliderRange = 10000;
constexpr int SliderLineStep = 10;
constexpr int PictureTop = 2;
constexpr double Minute = 60;
constexpr double Hour = 3600;
constexpr double LongestSpan = 99999 * Hour;
/// An axis that scrolls by itself begins with this much of its span.
constexpr double AutoScaleShare = 0.9;

/// `part` of `whole` in steps of the slider; 0 when there is no whole.
int SliderSteps(double part, double whole)
{
    return whole == 0 ? 0 : qRound(std::clamp(part / whole, 0.0, 1.0) * SliderRange);
}

/// A length below 1, or one that would reach beyond the room, takes the rest of it.
int FitLength(int start, int length, int room)
{
    return length < 1 || qint64{start} + length > room ? room - start : length;
}

double SpanOf(const TrendTextBlock& trend)
{
    const double span = trend.timeRange * (trend.timeUnit == 1 ? Minute : trend.timeUnit == 2 ? Hour : 1);
    return span > 0 ? std::min(span, LongestSpan) : TrendTextBlock().timeRange;
}

GraphSettings GraphSettingsOf(const TrendTextBlock& trend)
{
    using enum DisplayType;
    constexpr std::array Types{AbsoluteTime, RelativeTime, RelativeHours, Profile};
    GraphSettings settings;
    settings.displayType = Types[std::clamp<int>(trend.displayType, 0, Types.size() - 1)];
    settings.screenCount = trend.screens;
    settings.displayFlags = trend.options | GraphDisplayFlag::ConnectPoints;
    settings.groupManagerShown = trend.groupManager;
    settings.xAutoScale = trend.xAutoScale;
    settings.eventTextPosition = trend.eventTextPosition;
    for (GraphScreenSettings& screen : settings.screens) {
        screen.axisCount = trend.yAxes;
        screen.grid = trend.grid;
    }

    const double span = SpanOf(trend);
    const TimeValue now = GetLocalTimeSeconds();
    settings.xSpan = settings.displayType == RelativeHours ? span / Hour : span;
    if (settings.displayType == AbsoluteTime) {
        settings.end = span >= Minute ? (std::floor(now / Minute) + 1) * Minute : now;
        settings.start = settings.end - (trend.xAutoScale ? AutoScaleShare * span : span);
    }
    return settings;
}

void ChooseChannels(GraphScreen& screen, const CProject& project, const QString& choice)
{
    std::vector<int> positions;
    if (choice.startsWith(u'\\')) {
        screen.groupPath = choice.sliced(1);
        positions = GetGroupChannels(project, QString(screen.groupPath).replace(u'\\', u'$'));
    } else {
        positions = ParseIntList(choice, -1, project.channels.Count() - 1);
    }
    screen.channelBits = AllocBitBuffer(project.channels.Count());
    IntListToBits(positions, screen.channelBits);
}

} // namespace

SWButton::SWButton(const SWCommandInfo& command) : XButton(command.text)
{
    // Only scripts mark letters by it.
    if (command.ownActions)
        setText(QString(command.text).replace(u'&', QStringLiteral("&&")));
    // No key may operate a plant by accident.
    setShortcut({});
    setFocusPolicy(Qt::NoFocus);
    styleFlags.Assign(ButtonStyle::NoFrame, command.look == SWButtonLook::Transparent);
    styleFlags.Assign(ButtonStyle::SolidBackground, command.look == SWButtonLook::UserColor);
    backgroundColour = ToQColor(command.color);
    if (!command.picture)
        return;
    QPixmap picture = QPixmap::fromImage(command.picture->Image());
    if (!picture.hasAlphaChannel())
        picture.setMask(picture.createMaskFromColor(ToQColor(TransparentColor)));
    SetBitmap(picture, picture.size());
    SetImagePos({Centred, PictureTop});
    SetTextPos({Centred, AtBottom});
}

SWSlider::SWSlider(const SWItemInfo& item)
    : m_minimum(item.values[SWItemInfo::Low]), m_maximum(item.values[SWItemInfo::High])
{
    setOrientation(item.mode & SWItemInfo::VerticalSlider ? Qt::Vertical : Qt::Horizontal);
    setFocusPolicy(Qt::ClickFocus);
    setRange(0, SliderRange);
    setTickPosition(TicksBothSides);
    setTickInterval(std::max(SliderSteps(1, std::max(std::trunc(item.values[SWItemInfo::Ticks]), 1.0f)), 1));
    setSingleStep(SliderLineStep);
    setPageStep(std::max(SliderSteps(item.values[SWItemInfo::PageSize], std::fabs(m_maximum - m_minimum)), 1));
    SetScaledValue(item.values[SWItemInfo::StartValue]);
}

float SWSlider::ScaledValue() const
{
    return static_cast<float>(
        std::lerp(double{m_minimum}, double{m_maximum}, static_cast<double>(value()) / SliderRange));
}

void SWSlider::SetScaledValue(float scaled)
{
    setValue(SliderSteps(static_cast<double>(scaled) - m_minimum, static_cast<double>(m_maximum) - m_minimum));
}

void SWSlider::wheelEvent(QWheelEvent* event)
{
    if (hasFocus())
        XSliderCtrl::wheelEvent(event);
    else
        event->ignore();
}

SWTabs::SWTabs(QWidget& page) : XTabCtrl(&page)
{
    setExpanding(false);
    // Only the row of tabs is a window: what a script draws below it is to be seen.
    setMaximumHeight(fontMetrics().height() * 2);
    page.installEventFilter(this);
}

void SWTabs::PlaceAt(const QRect& wanted)
{
    m_wanted = wanted;
    FitToPage();
}

bool SWTabs::eventFilter(QObject* /*page*/, QEvent* event)
{
    if (event->type() == QEvent::Resize)
        FitToPage();
    return false;
}

void SWTabs::FitToPage()
{
    const QSize page = parentWidget()->size();
    setGeometry(m_wanted.x(), m_wanted.y(), FitLength(m_wanted.x(), m_wanted.width(), page.width()),
                FitLength(m_wanted.y(), m_wanted.height(), page.height()));
}

SWTrendView::SWTrendView(CProject& project, const TrendTextBlock& trend) : GraphView(project), m_framed(trend.frame)
{
    GraphState& state = State();
    state.embedded = true;
    state.online = true;
    state.controlsShown = trend.groupManager;
    state.openSettings = GraphSettingsOf(trend);
    for (int screen = 0; screen < trend.screens && !trend.groupManager; ++screen) {
        if (!trend.screenChannels[screen].isEmpty())
            ChooseChannels(state.screens[screen], project, trend.screenChannels[screen]);
    }
    InitGraph();
}

void SWTrendView::OnDraw(QPainter& painter)
{
    GraphView::OnDraw(painter);
    if (m_framed)
        DrawFrameInside(painter, rect(), Qt::black);
}
