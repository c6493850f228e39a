#include "toolkit/printing/paint/page_feed.h"

#include "engine/project/model/project.h"
#include "platform/stop_signal.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QPagedPaintDevice>

namespace {

constexpr int FewPages = 10; ///< printed in no time

} // namespace

PageFeed::PageFeed(QPagedPaintDevice& device, PageContent& content, const PrintScope& scope)
    : m_device(device), m_content(content), m_scope(scope)
{
}

bool PageFeed::Begin(int page, int total)
{
    return page == 1 || (GoesOn(page - 1, total) && m_device.newPage());
}

bool PageFeed::GoesOn(int pagesDone, int total)
{
    if (!m_content.MayPause() || (m_scope.showsProgress && total <= FewPages))
        return true;
    if (m_scope.showsProgress && !m_progress)
        m_progress.emplace("Printing...", total, BusyFlag::Modal);
    if (m_progress && !m_progress->Update(pagesDone))
        m_content.Cancel();
    PumpOneMessage();
    if ((m_scope.project && m_scope.project->document.closing) || platform::IsStopRequested())
        m_content.Cancel();
    return !m_content.IsCancelled();
}
