#include "workbench/main/view_closing.h"

#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"

namespace {

/// Closing one window may close others, so they are gathered first and held weakly.
QList<QPointer<MDIFrame>> FramesOf(const std::function<bool(const XView&)>& matches)
{
    QList<QPointer<MDIFrame>> frames;
    for (const XView* view : AllViews()) {
        if (MDIFrame* frame = OwnFrameOf(*view); frame && matches(*view))
            frames += frame;
    }
    return frames;
}

} // namespace

MDIFrame* OwnFrameOf(const XView& view)
{
    MDIFrame* frame = view.ParentFrame();
    return frame && frame->View() == &view && !frame->IsClosed() ? frame : nullptr;
}

void CloseViewsIf(const CProject* project, const std::function<bool(WindowKind)>& matches)
{
    for (const auto& frame :
         FramesOf([&](const XView& view) { return view.Project().get() == project && matches(view.viewKind); })) {
        if (frame)
            frame->ForceClose();
    }
}

bool CloseConfiguration(const CProject& project)
{
    const auto frames = FramesOf([&](const XView& view) {
        return view.Project().get() == &project && view.viewKind == WindowKind::Configuration;
    });
    return std::ranges::all_of(frames, [](const auto& frame) { return !frame || frame->close(); });
}

void CloseAllViewsAndGlobalWindows(const CProject* project, bool keepGlobal)
{
    const auto isWanted = [&](const XView& view) {
        if (view.viewKind == WindowKind::Base)
            return false;
        return project ? view.Project().get() == project : view.Project() || !keepGlobal;
    };
    for (const auto& frame : FramesOf(isWanted)) {
        if (frame) {
            frame->SetLocks({});
            frame->close();
        }
    }
}
