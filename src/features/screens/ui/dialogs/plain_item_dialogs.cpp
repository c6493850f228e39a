#include "features/screens/ui/dialogs/plain_item_dialogs.h"

#include "common/files/files.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "features/screens/design_editor.h"
#include "features/screens/paint/report_renderer.h"
#include "features/screens/texts.h"

namespace {

constexpr int TimeRangeLength = 5;
constexpr int ChannelListLength = 200;
constexpr int ChannelProfile = 3;
constexpr float DefaultStartValue = 1;

} // namespace

DialogSWEditorLine::DialogSWEditorLine(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog("Line", item, context), m_start{item.left, item.top}, m_end{ItemLine(item).x2(), ItemLine(item).y2()}
{
    Form position = Body().Group("Position");
    const auto x1 = AddNumber(position, IdLeft, "x1:", Coordinate(m_start.x), CoordinateLength);
    AddNumber(position.Beside(x1), IdTop, "y1:", Coordinate(m_start.y), CoordinateLength);
    const auto x2 = AddNumber(position, IdWidth, "x2:", Coordinate(m_end.x), CoordinateLength);
    AddNumber(position.Beside(x2), IdHeight, "y2:", Coordinate(m_end.y), CoordinateLength);
    AddColor(Body(), IdColor, "Line color:", m_item.color);
    AddLineWidth(Body(), "Line width:");
}

void DialogSWEditorLine::Finish()
{
    SetItemLine(m_item, {m_start.x, m_start.y, m_end.x, m_end.y});
}

DialogSWEditorRectangle::DialogSWEditorRectangle(const SWItemInfo& item, const ItemContext& context,
                                                 const UiText& title)
    : ItemDialog(title, item, context)
{
    Form position = AddPosition();
    AddSize(position);
    if (item.type == SWItemType::Circle)
        AddKeepAspect(position, "Width:Height = 1:1", 1);
    AddColor(Body(), IdColor, "Frame color:", m_item.color);
    AddLineWidth(Body(), "Frame width:");
    const auto fill = Body().Check(IdFill, "Fill color:", Flag(SWFlag::ShapeFilled));
    AddColor(Body().Beside(fill), IdFillColor, {}, m_item.fillColor);
}

DialogSWEditorBitmap::DialogSWEditorBitmap(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog("Bitmap", item, context), m_file(item.text)
{
    Form position = AddPosition();
    AddSize(position);
    AddKeepAspect(position, "Hold aspect ratio", context.pictureAspect);
    AddPictureFile(Body(), IdFile, IdBrowse, "File:", m_file);
    Body().Check(IdNotEmbedded,
                 "Do not embed images into project (Faster, but files must still exist even for clients)",
                 Flag(SWFlag::NotEmbedded));
}

void DialogSWEditorBitmap::Finish()
{
    if (m_file.compare(m_item.text, Qt::CaseInsensitive) == 0)
        return;
    if (!m_file.isEmpty() && FileExists(m_file))
        m_item.text = m_file;
    else
        ServiceMessage(text::NotFound);
}

DialogSWEditorVideo::DialogSWEditorVideo(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog("Video", item, context)
{
    if (m_item.thresholds.empty())
        m_item.thresholds.push_back(DefaultStartValue);
    m_item.flags = (item.flags & SWFlag::VideoHiddenWhileStopped) | SWFlag::VideoTransparent;

    AddPosition();
    Body().Display(IdFileName, "File:", item.text);
    AddChannel(Body(), IdChannel, "Channel:", m_item.channel);
    const auto start =
        Body().Radios({}, ByValue(), {{IdByAlarm, "Start by alarm:"}, {IdByValue, "Start by value:"}}, Qt::Horizontal);
    AddLevel(Body(), AllLevelsOfPicture).EnabledIf(start->Button(0));
    AddNumber(Body(), IdStartValue, "Start value:", m_item.thresholds.front(), ValueLength).EnabledIf(start->Button(1));
    Body().Check(IdHide, "Hide video when not running", Flag(SWFlag::VideoHiddenWhileStopped));
}

DialogSWEditorAnalogMeter::DialogSWEditorAnalogMeter(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog("Analog meter", item, context)
{
    m_item.height = m_item.width;
    AddSize(AddPosition());
    m_height.SetEnabled(false);
    m_width.OnChange([this] { FollowWidth(1); });
    AddChannel(Body(), IdChannel, "Channel:", m_item.channel);
    Body().Check(IdAlarmLimits, "Show alarm limits", Inverted(Flag(SWFlag::MeterNoLimits)));
}

void DialogSWEditorAnalogMeter::Finish()
{
    m_item.height = m_item.width;
    m_item.style.Set(SWStyle::KeepAspect);
}

DialogSWEditorBarGraph::DialogSWEditorBarGraph(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog("Bargraph", item, context)
{
    AddSize(AddPosition());
    Form body = Body();
    AddChannel(body, IdChannel, "Channel:", m_item.channel);
    const auto header = body.Choice(IdHeader, "Header text:", FlagField(SWFlag::BarHeader),
                                    {"None", "ChnNr", "Tag", "Comment", "Text"});
    body.Beside(header).Edit(IdText, {}, m_item.text).EnabledIf([header] {
        return header->currentIndex() == static_cast<int>(SWBarHeader::Text);
    });
    body.Check(IdFrame, "Draw frame", Inverted(Flag(SWFlag::BarNoFrame)));
    body.Check(IdAlarmLimits, "Show alarm limits", Inverted(Flag(SWFlag::BarNoLimits)));
    body.Check(IdDigitalValue, "Show digital value", Inverted(Flag(SWFlag::BarNoValue)));
    body.Check(IdTransparent, "Transparent (background visible)", Flag(SWFlag::BarTransparent));
    body.Check(IdFromZero, "Draw bar from 0", Flag(SWFlag::BarFromZero));
    const Bound<bool> ofChannel = Flag(SWFlag::BarChannelColor);
    const auto colors = body.Radios(
        {}, {[ofChannel] { return ofChannel.get() ? 0 : 1; }, [ofChannel](int index) { ofChannel.set(index == 0); }},
        {{IdChannelColor, "Use channel color"}, {IdColor, "User color:"}}, Qt::Horizontal);
    AddColor(body.Beside(colors), IdUserColor, {}, m_item.color, true);
}

void DialogSWEditorBarGraph::Finish()
{
    m_item.flags.Assign(SWFlag::BarNoHeader, !m_item.flags.HasAny(SWFlag::BarHeader));
}

DialogSWEditorRA::DialogSWEditorRA(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog(text::ActionResourceAnalysis, item, context)
{
    const QStringList names = AnalysisNames(context.project);
    if (!names.contains(m_item.text))
        m_item.text = names.value(0);
    AddSize(AddPosition());
    Body().ChoiceOfTexts(IdAnalysis, "Resource analysis:", m_item.text, names);
}

DialogSWEditorTrend::DialogSWEditorTrend(const SWItemInfo& item, const ItemContext& context)
    : ItemDialog("Trend", item, context)
{
    AddSize(AddPosition());
    Form columns = Body().Row();
    AddDisplay(columns.Group("Display type:"));
    AddEvents(columns.Group("Events and alarms"));
    AddScreens(Body().Group("Channels in screen:"));
}

void DialogSWEditorTrend::AddDisplay(Form display)
{
    TrendTextBlock& trend = m_item.trend;
    const auto type = display.Choice(IdType, {}, trend.displayType,
                                     {"Absolute time", "Relative time", "Operation hours", "Channel profile"});
    const Bound<QString> span{
        [&trend] { return FloatToString(trend.timeRange); },
        [&trend](const QString& entry) { trend.timeRange = static_cast<float>(ParseFloatValue(entry)); }};
    const auto range =
        display.Edit(IdTimeRange, "Time range:", span).MaxLength(TimeRangeLength).Width(TimeRangeLength + 1);
    range.EnabledIf([type] { return type->currentIndex() != ChannelProfile; });
    display.Beside(range).Choice(IdTimeUnit, {}, trend.timeUnit, {"s", "m", "h"});
    display.Check(IdGroupManager, "Group manager", trend.groupManager);
    display.Check(IdGrid, "Grid", trend.grid);
    display.Check(IdFrame, "Frame", trend.frame);
    display.Check(IdAutoScale, "XAutoScale", trend.xAutoScale);
    display.ChoiceOfValues(IdAxes, "Number of Y-axes:", trend.yAxes, NumberItems(1, MaxValueAxes));
}

void DialogSWEditorTrend::AddScreens(Form screens)
{
    TrendTextBlock& trend = m_item.trend;
    const auto count =
        screens.ChoiceOfValues(IdScreens, "Number of screens:", trend.screens, NumberItems(1, MaxGraphScreens));
    for (int screen = 0; screen < MaxGraphScreens; ++screen) {
        screens.Edit(IdFirstChannels + screen, Format("%d:", screen + 1), trend.screenChannels[screen])
            .MaxLength(ChannelListLength)
            .EnabledIf([count, screen] { return screen <= count->currentIndex(); });
    }
}

void DialogSWEditorTrend::AddEvents(Form events)
{
    using enum GraphDisplayFlag;
    TrendTextBlock& trend = m_item.trend;
    const auto texts = events.Check(IdEventTexts, "Show full event texts", FlagBit(trend.options, EventTexts));
    events
        .Radios({}, trend.eventTextPosition,
                {{IdAboveTrend, "Above trend"}, {IdFromTop, "From top"}, {IdFromBottom, "From bottom"}}, Qt::Horizontal)
        .EnabledIf(texts);
    events.Check(IdAddDate, "Add date", FlagBit(trend.options, EventDate));
    events.Check(IdAddTime, "Add time", FlagBit(trend.options, EventTime));
    events.Check(IdTransparent, "Transparent text", FlagBit(trend.options, EventTransparent));
    events.Check(IdAlarmLimits, "Show alarm ranges", FlagBit(trend.options, AlarmRanges));
    events.Check(IdChannelLimits, "Show channel alarm limits", FlagBit(trend.options, AlarmLimits));
}
