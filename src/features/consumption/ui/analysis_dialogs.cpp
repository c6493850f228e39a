#include "features/consumption/ui/analysis_dialogs.h"

#include "common/numbers/number_text.h"
#include "common/time/clock.h"
#include "features/consumption/definitions.h"
#include "features/consumption/periods.h"
#include "features/consumption/texts.h"
#include "workbench/dialogs/channel_selection_dialog.h"

namespace {

constexpr int MostLines = 30;
constexpr int LongestUnit = 20;
constexpr double SmallestDivisor = 0.000001;
constexpr double LargestDivisor = 1000000000;
constexpr int IntervalDecimals = 15;
constexpr int DialogWidth = 480;

} // namespace

DialogRAViewConfig::DialogRAViewConfig(RADisplaySettings& display) : XDialog("Settings")
{
    Form scaling = Body().Group("Scaling:");
    const Bound<bool> manual = FlagBit(display.options, RADisplayOption::ManualScale);
    const auto mode = scaling.Radios({}, {manual.get, manual.set},
                                     {{IdAutomatic, "Automatically"}, {IdManual, "Manually"}}, Qt::Horizontal);
    scaling.Number(IdMaximum, "Maximum value:", display.maximum, NumberRule::For<float>()).EnabledIf(mode->Button(1));
    scaling.Number(IdMinimum, "Minimum value:", display.minimum, NumberRule::For<float>()).EnabledIf(mode->Button(1));
    scaling.Number(IdLines, "Lines:", display.lines).Range(2, MostLines).EnabledIf(mode->Button(1));

    Form drawing = Body().Group("Drawing:");
    drawing.Check(IdHorizontalLines, "Show horizontal lines",
                  FlagBit(display.options, RADisplayOption::HorizontalLines));
    drawing.Edit(IdUnit, "Unit:", display.unit).MaxLength(LongestUnit);
    drawing.Number(IdDivisor, "Divisor:", display.divisor).Range(SmallestDivisor, LargestDivisor);
    drawing.Colour(IdColor, "Color:", display.color);
}

bool EditRADisplaySettings(RADisplaySettings& display)
{
    return DialogRAViewConfig(display).DoModal() == IdOk;
}

DialogResourceAnalysisSettings::DialogResourceAnalysisSettings(CProject& project, ResourceAnalysisInfo preset)
    : XDialog("Analysis settings", nullptr, DialogButtons::OkCancelHelp), analysis(std::move(preset)),
      m_edited(project), m_interval(FormatTrimmedDouble(analysis.interval, IntervalDecimals))
{
    SetHelpContext(text::ResourceAnalyzerTopic.id);
    SetInitialSize(DialogWidth);
    Form form = Body();
    form.Edit(IdName, "Analysis name:", analysis.name);
    form.Edit(IdTitle, "Window title:", analysis.windowTitle);
    form.Choice(IdRange, "Time range of analysis:", analysis.range, {"1 year", "1 month", "1 week", "1 day", "1 hour"});
    m_intervalEdit = form.Edit(IdInterval, "Time interval for a bar graph:", m_interval).Width(8);
    form.Beside(m_intervalEdit)
        .Choice(IdUnit, {}, analysis.unit, {"Month(s)", "Week(s)", "Day(s)", "Hour(s)", "Minute(s)", "Second(s)"});
    AddCounterThreshold(form, analysis.ignoreCounters);
    Form buttons = form.Row();
    buttons.Button(IdChannels, "Define channels...", [this, &project] {
        FollowChannels();
        SelectSignedChannels(project, analysis.channels);
    });
    buttons.Button(IdDisplay, "Display settings...", [this] { EditRADisplaySettings(analysis.display); });
}

void DialogResourceAnalysisSettings::FollowChannels()
{
    if (const auto renumber = m_edited.TakeRenumbering())
        RenumberChannels(analysis.channels, *renumber);
}

bool DialogResourceAnalysisSettings::OnValidate()
{
    FollowChannels();
    analysis.interval = ParseFloatValue(m_interval);
    if (!(analysis.interval >= 1))
        return Refuse(m_intervalEdit, text::InvalidSettings);
    const int bars = CountPeriods(analysis, GetLocalTimeSeconds());
    return (bars >= 1 && bars <= MostBars) || Refuse(m_intervalEdit, text::TooManyClasses);
}

void AddCounterThreshold(Form form, CounterThreshold& threshold)
{
    Form row = form.Row();
    row.Check(IdIgnoreCounters, "Ignore counter values <=", threshold.enabled);
    row.Number(IdCounterThreshold, {}, threshold.value);
    row.Stretch();
}

bool SelectSignedChannels(CProject& project, SignedChannels& channels)
{
    constexpr int SignColumnWidth = 60;
    ChannelExtraColumn signs{LoadResourceText(text::ConsumptionSum), SignColumnWidth, {"+++", "---"}, channels.signs};
    signs.values.resize(channels.positions.size());
    if (!SelectChannels(project, channels.positions, 0, {}, &signs))
        return false;
    channels.signs = signs.values;
    return true;
}
