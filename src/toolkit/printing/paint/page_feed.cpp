#include "toolkit/printing/paint/page_feed.h"

#include "common/connector.h"
#include "common/system/gui_call.h"
#include "common/time/clock.h"
#include "engine/project/model/project.h"
#include "platform/stop_signal.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QPagedPaintDevice>

namespace {

constexpr int FewPages = 10;
constexpr double LongPageSeconds = 0.05;
constexpr double SecondsWithoutWindow = 0.5;
constexpr double SecondsBetweenPauses = 0.02;

} // namespace

PageFeed::PageFeed(QPagedPaintDevice& device, PageContent& content, const PrintScope& scope)
    : m_device(device), m_content(content), m_scope(scope), m_start(GetPerformanceSeconds()), m_lastPause(m_start),
      m_pageStart(m_start)
{
    if (content.MayPause())
        content.SetPause([this] {
            return GetPerformanceSeconds() - m_lastPause < SecondsBetweenPauses ? !m_content.IsCancelled() : GoesOn();
        });
}

PageFeed::~PageFeed()
{
    m_content.SetPause({});
}

bool PageFeed::Begin(int page, int total)
{
    m_share = (page - 1.0) / total;
    m_manyPages = total > FewPages;
    if (page == 1)
        return !m_content.IsCancelled();
    const double now = GetPerformanceSeconds();
    const bool wasLong = now - std::exchange(m_pageStart, now) > LongPageSeconds;
    if (!m_content.MayPause() || !wasLong)
        return (!m_content.MayPause() || GoesOn()) && m_device.newPage();
    // The page before it is packed only now, which takes long for many curves.
    bool begun = false;
    if (GoesOn())
        DoLongWork("Printing...", BusyFlag::NoCancel, [&](const WorkReport&) { begun = m_device.newPage(); });
    return begun;
}

bool PageFeed::GoesOn()
{
    if (m_scope.showsProgress && !m_progress &&
        (m_manyPages || GetPerformanceSeconds() - m_start > SecondsWithoutWindow))
        m_progress.emplace("Printing...", 1, BusyFlag::Modal);
    if (m_progress && !m_progress->Update(m_share))
        m_content.Cancel();
    if (m_scope.showsProgress && !m_progress) {
        const OnlyPainting onlyPainting;
        Connected<Prompts>().PaintWindows(false);
    } else {
        PumpOneMessage();
    }
    if ((m_scope.project && m_scope.project->document.closing) || platform::IsStopRequested())
        m_content.Cancel();
    m_lastPause = GetPerformanceSeconds();
    return !m_content.IsCancelled();
}
