#include "engine/project/model/state/view_state.h"

#include "engine/project/model/project.h"

#include <algorithm>

namespace {

void AddOnce(std::vector<AttachedView*>& views, AttachedView& view)
{
    if (std::ranges::find(views, &view) == views.end())
        views.push_back(&view);
}

} // namespace

void AddTrendView(CProject& project, AttachedView& view)
{
    AddOnce(project.views.trendViews, view);
}

void QueueRepaint(CProject& project, AttachedView& view)
{
    AddOnce(project.views.repaintQueue, view);
}

void ForgetView(CProject& project, const AttachedView& view)
{
    std::erase(project.views.trendViews, &view);
    std::erase(project.views.repaintQueue, &view);
}

void RepaintNextView(CProject& project)
{
    std::vector<AttachedView*>& queue = project.views.repaintQueue;
    if (queue.empty() || project.views.readingRecordedData)
        return;
    // Taken out first: painting may queue the view again, or close it.
    AttachedView* view = queue.front();
    queue.erase(queue.begin());
    view->RepaintNow();
}
