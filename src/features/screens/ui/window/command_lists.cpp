#include "features/screens/ui/window/status_window_bar.h"

#include "common/connector.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "features/screens/ui/window/status_view.h"

#include <algorithm>

namespace {

bool IsTabbed()
{
    return Settings()->processMonitor.tabbed;
}

} // namespace

SWCmdArrayInfo& StatusWindowBar::AddCommandList(SWListKind kind)
{
    SWCmdArrayInfo list{.kind = kind, .handle = m_nextHandle++};
    const auto firstOfScripts = std::ranges::find(m_lists, SWListKind::Script, &SWCmdArrayInfo::kind);
    const auto free = std::find_if(m_lists.rbegin(), m_lists.rend(), [kind](const SWCmdArrayInfo& slot) {
        return slot.handle == SWCmdArrayInfo::RemovedHandle && slot.kind == kind;
    });
    if (free != m_lists.rend())
        return *free = std::move(list);
    return *m_lists.insert(kind == SWListKind::Project ? firstOfScripts : m_lists.end(), std::move(list));
}

void StatusWindowBar::RemoveCommandList(int handle)
{
    if (SWCmdArrayInfo* list = FindCommandList(handle))
        *list = {.kind = list->kind, .shown = false};
}

void StatusWindowBar::Reset()
{
    m_lists.clear();
    RefreshTabs();
}

SWCmdArrayInfo* StatusWindowBar::FindCommandList(int handle)
{
    const auto found = std::ranges::find(m_lists, handle, &SWCmdArrayInfo::handle);
    return handle >= 0 && found != m_lists.end() ? &*found : nullptr;
}

SWCommandInfo* StatusWindowBar::FindCommand(int handle, int id)
{
    SWCmdArrayInfo* list = FindCommandList(handle);
    return list ? list->Find(id) : nullptr;
}

bool StatusWindowBar::IsShown(const SWCmdArrayInfo& list) const
{
    return m_edited ? &list == &m_edited->list : list.shown;
}

const SWCmdArrayInfo* StatusWindowBar::FirstShownProjectList() const
{
    const auto found = std::ranges::find_if(
        m_lists, [this](const SWCmdArrayInfo& list) { return list.kind == SWListKind::Project && IsShown(list); });
    return found != m_lists.end() ? &*found : nullptr;
}

void StatusWindowBar::SetListState(SWCmdArrayInfo& list, bool shown)
{
    list.shown = shown;
    for (const SWCommandInfo& command : list.commands)
        ShowWindow(list, command);
}

void StatusWindowBar::SetPages(SWCmdArrayInfo& list, std::vector<SWPageInfo> pages, bool includeHidden)
{
    int position = 0;
    for (SWPageInfo& page : pages)
        page.tabPosition = includeHidden || !page.hidden ? position++ : -1;
    list.pages = std::move(pages);
}

void StatusWindowBar::SelectPage(SWCmdArrayInfo& list, int page)
{
    list.currentPage = std::max(std::min(page, static_cast<int>(list.pages.size()) - 1), 0);
    RefreshTabs();
}

void StatusWindowBar::AddProjectTab(SWCmdArrayInfo& list, const QString& caption)
{
    if (list.tabId != SWCmdArrayInfo::NoTab)
        return;
    list.tabId = m_nextTabId++;
    XTabCtrl& strip = m_view.ProjectTabs();
    const QString text = QString(caption).replace(u'&', QStringLiteral("&&"));
    int position = 0;
    while (position < strip.count() && strip.tabText(position) <= text)
        ++position;
    m_tabs.insert(m_tabs.begin() + position, {list.handle, list.tabId, list.owner});
    {
        const QSignalBlocker quiet(strip);
        strip.insertTab(position, text);
    }
    SelectTab(position);
}

void StatusWindowBar::RemoveProjectTab(int handle)
{
    const auto tab = std::ranges::find(m_tabs, handle, &SWTabInfo::handle);
    if (tab == m_tabs.end())
        return;
    XTabCtrl& strip = m_view.ProjectTabs();
    const auto position = static_cast<int>(tab - m_tabs.begin());
    const bool wasSelected = position == strip.currentIndex();
    m_tabs.erase(tab);
    {
        const QSignalBlocker quiet(strip);
        strip.removeTab(position);
    }
    if (!wasSelected || m_tabs.empty())
        return RefreshTabs();
    SelectTab(0);
    RaiseEvent(StatusWindowEvents::ProjectTabs, 1);
}

void StatusWindowBar::SelectTab(int index)
{
    ShowTab(index);
    ActivateProjectOfTab(index);
}

void StatusWindowBar::ShowTab(int index)
{
    const QSignalBlocker quiet(m_view.ProjectTabs());
    m_view.ProjectTabs().setCurrentIndex(index);
    for (int position = 0; position < std::ssize(m_tabs); ++position) {
        if (SWCmdArrayInfo* list = FindCommandList(m_tabs[position].handle))
            list->shown = position == index || !IsTabbed();
    }
    RefreshTabs();
}

void StatusWindowBar::ActivateProjectOfTab(int index) const
{
    if (index < 0 || index >= std::ssize(m_tabs) || !IsTabbed() || IsEditing())
        return;
    if (const std::shared_ptr<CProject> project = m_tabs[index].project.lock(); project && !project->document.closing)
        Connected<ProjectViews>().ActivateBaseWindow(*project);
}

void StatusWindowBar::RefreshTabs()
{
    for (SWCmdArrayInfo& list : m_lists)
        SetListState(list, list.shown);
    RefreshPageTabs();
    Redraw();
}

SWCmdArrayInfo* StatusWindowBar::ListOfPageTabs()
{
    if (m_edited)
        return &m_edited->list;
    const int selected = m_view.ProjectTabs().currentIndex();
    return IsTabbed() && selected >= 0 ? FindCommandList(m_tabs[selected].handle) : nullptr;
}

void StatusWindowBar::RefreshPageTabs()
{
    const SWCmdArrayInfo* list = ListOfPageTabs();
    const int pageCount = list ? static_cast<int>(list->pages.size()) : 0;
    QStringList names;
    for (int page = 0; page < pageCount; ++page) {
        if (list->pages[page].tabPosition >= 0)
            names << list->pages[page].name;
    }
    m_view.PageTabs().SetTabs(names, pageCount > 0 ? list->pages[list->currentPage].tabPosition : 0);
    m_view.PageTabs().dragEnabled = IsEditing();
    m_view.LayoutTabStrips(IsTabbed() && !IsEditing() && !m_tabs.empty(), IsTabbed() && IsEditing(),
                           pageCount > 1 && !names.isEmpty());
}

void StatusWindowBar::SetEditedScreen(EditedScreen* screen)
{
    m_edited = screen;
    m_hiddenForView &= !screen;
    RefreshTabs();
    UpdateVisibility();
}
