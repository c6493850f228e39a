#include "features/scripting/ui/window_methods.h"

#include "common/connector.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "features/trend/ui/window/graph_view.h"
#include "workbench/groups/group_manager.h"
#include "workbench/main/docking_bars.h"

namespace {

/// Of the active window if that is a trend of the project with cursors, else of the newest such window.
const GraphState* FindCursorWindow(const CProject& project)
{
    const GraphState* found = nullptr;
    for (XView* view : FindViews(&project)) {
        const auto* trend = dynamic_cast<GraphView*>(view);
        if (trend && std::ranges::any_of(trend->State().cursors, &GraphCursor::on)) {
            found = &trend->State();
            if (view == ActiveXView())
                break;
        }
    }
    return found;
}

} // namespace

template <>
struct ScriptParameter<GraphCursor> {
    static constexpr int Arguments = 1;
    static const GraphCursor* Read(ScriptCall& call)
    {
        const int number = call.Next<int>();
        const GraphState* state = call.Project() ? FindCursorWindow(*call.Project()) : nullptr;
        const bool exists = state && number >= 1 && number <= std::ssize(state->cursors);
        return exists && state->cursors[number - 1].on ? &state->cursors[number - 1] : nullptr;
    }
};

namespace script {

namespace {

constexpr int NoDataStatus = StatusByte(ValueStatus::NoData);

int GetCursorDataCount(const GraphCursor& cursor)
{
    return static_cast<int>(cursor.scan.size());
}

ScanChannelInfo EntryOf(const GraphCursor& cursor, int entry)
{
    const bool exists = entry >= 1 && entry <= GetCursorDataCount(cursor) && !cursor.computing;
    return exists ? cursor.scan[entry - 1] : ScanChannelInfo{NoDataStatus};
}

float GetCursorData(const GraphCursor& cursor, int entry)
{
    return EntryOf(cursor, entry).IsValid() ? EntryOf(cursor, entry).value : 0;
}

int GetCursorDataStatus(const GraphCursor& cursor, int entry)
{
    return EntryOf(cursor, entry).status;
}

OleDate GetCursorTime(const GraphCursor& cursor)
{
    return OleDate::Of(cursor.time);
}

QString GetCursorTimeString(const GraphCursor& cursor)
{
    return FormatDateTime(cursor.time);
}

int GetCursorChannel(const GraphCursor& cursor)
{
    return cursor.channel;
}

XView* FindTreeWindow(const CProject& project, int flags)
{
    constexpr int TextWindows = 0x1;
    constexpr int Trends = 0x2;
    for (XView* view : FindViews(&project)) {
        if (flags == 0 ? view == ActiveXView()
                       : ((flags & TextWindows) && view->viewKind == WindowKind::Text) ||
                             ((flags & Trends) && view->viewKind == WindowKind::Trend))
            return view;
    }
    return nullptr;
}

vbs::Value GMGetActiveChannels(CProject& project, int flags)
{
    constexpr int NextTree = -1;
    const XView* view = FindTreeWindow(project, flags);
    std::vector<int> numbers;
    for (const QTreeWidget* widget : view ? view->findChildren<QTreeWidget*>() : QList<QTreeWidget*>()) {
        const auto* tree = dynamic_cast<const GroupManager*>(widget);
        if (!tree)
            continue;
        for (const Channel& channel : project.channels) {
            if (TestBit(tree->Selection(), channel.number - 1))
                numbers.push_back(channel.number);
        }
        numbers.push_back(NextTree);
    }
    if (!numbers.empty())
        numbers.pop_back();
    return ScriptArray(numbers);
}

void StatusWindowOpen()
{
    Connected<DockingBars>().OpenStatusWindow();
}

void StatusWindowClose()
{
    Connected<DockingBars>().CloseStatusWindow();
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(GetCursorDataCount),
    SCRIPT_METHOD(GetCursorData),
    SCRIPT_METHOD_OR(GetCursorDataStatus, NoDataStatus),
    SCRIPT_METHOD(GetCursorTime),
    SCRIPT_METHOD(GetCursorTimeString),
    SCRIPT_METHOD(GetCursorChannel),
    SCRIPT_METHOD(GMGetActiveChannels),
    SCRIPT_METHOD(StatusWindowOpen),
    SCRIPT_METHOD(StatusWindowClose),
};

} // namespace

ScriptMethods WindowMethods()
{
    return Table;
}

} // namespace script
