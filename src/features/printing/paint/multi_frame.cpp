#include "features/printing/paint/multi_frame.h"

#include "common/connector.h"
#include "features/printing/paint/layout_printer.h"

#include <algorithm>

std::vector<MultiFramePrintInfo> PrepareMultiFramePrint(QPainter& painter, const Layout& layout, PageContent& master,
                                                        const PrintScope& scope)
{
    std::vector<MultiFramePrintInfo> frames;
    for (const LayoutItem& item : layout.items) {
        std::shared_ptr<PageContent> content;
        if (&item == layout.GetMasterFrame())
            content = {std::shared_ptr<void>(), &master}; // Stays the caller's.
        else if (item.IsFrame() && scope.project && scope.range.first != 0)
            content = Connected<OutputFrames>().MakeContent(item, scope);
        if (!content)
            continue;
        if (content.get() != &master)
            content->PauseLike(master);
        const OutputArea area = GetOutputArea(painter, layout, item);
        frames.push_back({&item, area, content, PaginateContent(painter, *content, area, area)});
    }
    return frames;
}

int CountMultiFramePages(const Layout& layout, const std::vector<MultiFramePrintInfo>& frames, int layoutPage)
{
    int pages = 1;
    for (const MultiFramePrintInfo& frame : frames) {
        if (layout.IsOnPage(*frame.item, layoutPage))
            pages = std::max(pages, frame.pages);
    }
    return pages;
}

bool PrintMultiFramePage(QPainter& painter, const Layout& layout, const std::vector<MultiFramePrintInfo>& frames,
                         int layoutPage, int pass)
{
    bool complete = true;
    for (const MultiFramePrintInfo& frame : frames) {
        if (!layout.IsOnPage(*frame.item, layoutPage))
            continue;
        const bool repeats = frame.pages == 1 && (!frame.item->IsMasterFrame() || frame.content->RepeatsAsMaster());
        if (repeats || pass < frame.pages)
            complete &= PrintContentPage(painter, *frame.content, frame.area, repeats ? 0 : pass);
        complete &= frame.pages > 0;
    }
    return complete;
}
