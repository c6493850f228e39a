#pragma once

#include "common/busy.h"

#include <optional>

class PageContent;
class QPagedPaintDevice;
struct PrintScope;

/// Takes a printout from page to page. Between the pages the windows stay alive. GUI thread.
class PageFeed {
public:
    /// All of them outlive it.
    PageFeed(QPagedPaintDevice& device, PageContent& content, const PrintScope& scope);

    /// Begins the 1-based page. False when the device fails, and once the printout is cancelled.
    bool Begin(int page, int total);

private:
    bool GoesOn(int pagesDone, int total);

    QPagedPaintDevice& m_device;
    PageContent& m_content;
    const PrintScope& m_scope;
    std::optional<BusyWindow> m_progress;
};
