#pragma once

#include "common/busy.h"

#include <optional>

class PageContent;
class QPagedPaintDevice;
struct PrintScope;

/// Takes a printout from page to page. Meanwhile the windows stay alive. GUI thread.
class PageFeed {
public:
    /// All of them outlive it.
    PageFeed(QPagedPaintDevice& device, PageContent& content, const PrintScope& scope);
    ~PageFeed();
    PageFeed(const PageFeed&) = delete;
    PageFeed& operator=(const PageFeed&) = delete;

    /// Begins the 1-based page. False when the device fails, and once the printout is cancelled.
    bool Begin(int page, int total);

private:
    bool GoesOn();

    QPagedPaintDevice& m_device;
    PageContent& m_content;
    const PrintScope& m_scope;
    std::optional<BusyWindow> m_progress;
    double m_share = 0; ///< of the pages, that are done
    bool m_manyPages = false;
    const double m_start;
    double m_lastPause;
    double m_pageStart;
};
