#pragma once

// The output frames of a multi-frame layout, each with a content of its own. GUI thread only.

#include "features/printing/paint/layout.h"
#include "toolkit/printing/paint/page_layout.h"

/// What prints into the frames beside the master frame. Unconnected, they stay empty.
class OutputFrames {
public:
    virtual ~OutputFrames() = default;

    /// The scope has a project and a range, and outlives the content. Null leaves the frame empty.
    virtual std::unique_ptr<PageContent> MakeContent(const LayoutItem& /*frame*/, const PrintScope&) { return {}; }
    /// The numbers of the channels that the trend of a window layout shows, ascending; all when it names none.
    virtual std::vector<int> WindowLayoutChannels(CProject&, const QString& /*reference*/) { return {}; }
};

struct MultiFramePrintInfo {
    const LayoutItem* item;
    OutputArea area;
    std::shared_ptr<PageContent> content;
    int pages = 0; ///< 0 for a content that cannot be printed
};

/// The frames that have a content, the master frame among them, counted into pages. The arguments must outlive them.
std::vector<MultiFramePrintInfo> PrepareMultiFramePrint(QPainter& painter, const Layout& layout, PageContent& master,
                                                        const PrintScope& scope);
/// How often a page of the layout is printed: as often as its longest frame needs.
int CountMultiFramePages(const Layout& layout, const std::vector<MultiFramePrintInfo>& frames, int layoutPage);
/// Fills the frames of that page for its 0-based `pass`. Those of one page are repeated. False when one failed.
bool PrintMultiFramePage(QPainter& painter, const Layout& layout, const std::vector<MultiFramePrintInfo>& frames,
                         int layoutPage, int pass);
