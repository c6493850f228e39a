#include "features/printing/paint/filled_layout.h"

#include "common/format.h"
#include "engine/project/model/project.h"
#include "features/printing/paint/layout_file.h"
#include "features/printing/paint/layout_printer.h"
#include "features/printing/paint/multi_frame.h"
#include "toolkit/printing/paint/page_feed.h"
#include "toolkit/printing/paint/print_failure.h"

#include <algorithm>

bool FilledLayout::Print(QPainter& painter, PageFeed& feed, PageContent& content, const PrintScope& scope) const
{
    const bool classic = !IsMultiFrame() && layout.FindFrame(layout.FindFirstFramePage(), 0);
    const bool printed =
        classic ? PrintClassic(painter, feed, content, scope) : PrintMultiFrame(painter, feed, content, scope);
    if (classic || (IsMultiFrame() && layout.GetMasterFrame()))
        return printed;
    ReportPrintFailure(Format("The layout %s has no master frame.", layout.fileName));
    return false;
}

bool FilledLayout::PrintClassic(QPainter& painter, PageFeed& feed, PageContent& content, const PrintScope& scope) const
{
    const LayoutItem* firstFrame = layout.FindFrame(layout.FindFirstFramePage(), 0);
    const LayoutItem* nextFrame = layout.FindFrame(layout.FindContinuationPage(), 0);
    const OutputArea first = GetOutputArea(painter, layout, *firstFrame);
    const OutputArea following = nextFrame ? GetOutputArea(painter, layout, *nextFrame) : first;
    const int pages = PaginateContent(painter, content, first, following);
    if (pages == 0)
        return false;

    const int covers = layout.CountLeadingEmptyPages();
    const int total = covers + pages + layout.CountTrailingEmptyPages();
    for (int number = 1; number <= total; ++number) {
        if (!feed.Begin(number, total))
            return false;
        PrintLayout(painter, layout, layout.MapPageNumber(number, total), scope, inputTexts);
        const int page = number - covers - 1;
        const bool hasContent = page >= 0 && page < pages;
        if (hasContent && !PrintContentPage(painter, content, page == 0 ? first : following, page))
            return false;
        PrintLayoutPageNumber(painter, layout, number, total, hasContent ? content.PageNumberSuffix(page) : QString());
    }
    return true;
}

bool FilledLayout::PrintMultiFrame(QPainter& painter, PageFeed& feed, PageContent& content,
                                   const PrintScope& scope) const
{
    const std::vector<MultiFramePrintInfo> frames = PrepareMultiFramePrint(painter, layout, content, scope);
    const int layoutPages = std::max(layout.PageCount(), 1);
    int total = 0;
    for (int page = 1; page <= layoutPages; ++page)
        total += CountMultiFramePages(layout, frames, page);

    // A frame that fails does not keep the others from being printed.
    bool complete = true;
    int number = 0;
    for (int page = 1; page <= layoutPages; ++page) {
        for (int pass = 0; pass < CountMultiFramePages(layout, frames, page); ++pass) {
            if (!feed.Begin(++number, total))
                return false;
            PrintLayout(painter, layout, page, scope, inputTexts);
            complete &= PrintMultiFramePage(painter, layout, frames, page, pass);
            if (content.IsCancelled())
                return false;
            PrintLayoutPageNumber(painter, layout, number, total);
        }
    }
    return complete;
}

std::shared_ptr<const FilledLayout> LoadPageLayout(const QString& file)
{
    std::optional<Layout> layout = file.isEmpty() ? std::nullopt : LoadLayout(file, true);
    return layout ? std::make_shared<FilledLayout>(std::move(*layout)) : nullptr;
}

std::shared_ptr<const FilledLayout> LoadPageLayout(const QString& file, const CProject& project, PrintLayoutSlot slot)
{
    return LoadPageLayout(file.isEmpty() ? project.settings.defaultPrintLayouts.at(static_cast<int>(slot)) : file);
}
