#include "features/scripting/ui/window_methods.h"

#include "common/connector.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/scripting/methods/script_ranges.h"
#include "features/trend/paint/interaction/graph_zoom.h"
#include "features/trend/ui/window/graph_view.h"
#include "features/window_layouts/ui/layout_feature.h"
#include "features/window_layouts/ui/layout_windows.h"
#include "workbench/main/graph_window_options.h"
#include "workbench/main/window_openers.h"

namespace script {

namespace {

/// The channels of the screens are parted by '#'.
bool ShowOfflineTrend(CProject& project, OleDate from, OleDate to, const QString& channels, const QString& layout, int)
{
    UpdateDataFileInfo(project);
    const TimeRange range = RangeOf(project, from, to);
    std::vector<std::vector<int>> screens;
    for (const QString& list : channels.split('#', Qt::SkipEmptyParts).mid(0, MaxGraphScreens))
        screens.push_back(ParseIntList(list, -1, project.channels.Count() - 1));
    if (!layout.isEmpty()) {
        ShowWindowLayout(layout, {.project = &project, .range = range, .screenChannels = screens});
        return true;
    }
    GraphSettings settings;
    settings.start = range.first;
    settings.end = range.last;
    settings.timeRangeMode = project.settings.autoFile.IsOn();
    settings.channelsByScript = true;
    settings.screenCount = std::max<int>(std::ssize(screens), 1);
    for (std::size_t screen = 0; screen < screens.size(); ++screen)
        settings.screens[screen].channels = screens[screen];
    if (project.HasRecordedData())
        OpenProjectWindow(project, WindowKind::Graph, WindowReuse::AlwaysNew, GraphWindowOptions{.settings = settings});
    return true;
}

void RedrawTrend(CProject& project, const QString&, int)
{
    UpdateDataFileInfo(project);
    Connected<ProjectViews>().UpdateViewsOfKind(project, WindowKind::Graph, ProjectViewHint::DataChanged);
}

/// Null for a number that the list lacks.
template <class Entry>
Entry* Numbered(std::vector<Entry>& list, int number)
{
    return number >= 1 && number <= std::ssize(list) ? &list[number - 1] : nullptr;
}

bool SetTripLine(CProject& project, int number, int on, float value)
{
    TripLineInfo* line = Numbered(project.settings.tripLines, number);
    if (!line)
        return false;
    line->active = on != 0;
    line->value = value;
    Connected<ProjectViews>().UpdateAllViews(project, ProjectViewHint::SettingsChanged);
    return true;
}

float GetTripLineValue(CProject& project, int number)
{
    const TripLineInfo* line = Numbered(project.settings.tripLines, number);
    return line ? line->value : 0;
}

bool SetSpan(PresetTimeSpan& preset, int span, int unit)
{
    if (span < 0 || unit < 0 || unit > static_cast<int>(TimeUnit::Hours))
        return false;
    preset.enabled = span != 0;
    if (preset.enabled)
        preset = {true, span, static_cast<TimeUnit>(unit)};
    return true;
}

bool SetOnlineDefaultTimeSpan(CProject& project, int span, int unit, int flags)
{
    constexpr int AlsoOpenWindows = 0x1;
    if (!SetSpan(project.settings.presetTimes.online, span, unit))
        return false;
    if (span == 0 || !(flags & AlsoOpenWindows))
        return true;
    for (XView* view : FindViews(&project)) {
        if (auto* trend = dynamic_cast<GraphView*>(view); trend && trend->State().online) {
            trend->StopRedraw();
            ResetZoom(trend->State(), ResetRange::Default, {});
            trend->RedrawScreens();
        }
    }
    return true;
}

bool SetOfflineDefaultTimeSpan(CProject& project, int span, int unit, int flags)
{
    constexpr int FromTheEnd = 0x1;
    if (!SetSpan(project.settings.presetTimes.offline, span, unit))
        return false;
    if (span != 0)
        project.settings.presetTimes.offlineFromEnd = flags & FromTheEnd;
    return true;
}

/// Limits and formulas read the curves in every scan.
bool ChangeCurve(CProject& project, int number, const std::function<void(UserCurveInfo&)>& change)
{
    UserCurveInfo* curve = Numbered(project.settings.userCurves, number);
    if (!curve)
        return false;
    const ConfigurationLock lock(project);
    change(*curve);
    return true;
}

bool UCSetTrendDisplay(CProject& project, int number, int shown, int)
{
    return ChangeCurve(project, number, [&](UserCurveInfo& curve) { curve.showInTrend = shown != 0; });
}

bool UCClear(CProject& project, int number, int)
{
    return ChangeCurve(project, number, [](UserCurveInfo& curve) { curve.tables = {}; });
}

bool UCAddItem(CProject& project, int number, int table, float time, float value, int shown, const QString&, int)
{
    return table >= 1 && table <= UserCurveTableCount && ChangeCurve(project, number, [&](UserCurveInfo& curve) {
               curve.tables[table - 1].push_back({time, value, shown != 0});
           });
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(ShowOfflineTrend),
    SCRIPT_METHOD(RedrawTrend),
    SCRIPT_METHOD(SetTripLine),
    SCRIPT_METHOD(GetTripLineValue),
    SCRIPT_METHOD(SetOnlineDefaultTimeSpan),
    SCRIPT_METHOD(SetOfflineDefaultTimeSpan),
    SCRIPT_METHOD(UCSetTrendDisplay),
    SCRIPT_METHOD(UCClear),
    SCRIPT_METHOD(UCAddItem),
};

} // namespace

ScriptMethods TrendMethods()
{
    return Methods;
}

} // namespace script
