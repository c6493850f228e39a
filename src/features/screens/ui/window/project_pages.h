#pragma once

#include "features/screens/ui/window/status_window_bar.h"

#include <map>

/// The projects' side of the status window: the list and the tab of each, and the commands that follow its channels.
/// GUI thread only.
class ProjectPages {
public:
    explicit ProjectPages(StatusWindowBar& bar) : m_bar(bar) {}

    /// Shows the project's screens, if it has any, and gives the sliders' targets their start values.
    void OpenStatusBarLinks(CProject& project);
    void RemoveStatusBarLinks(CProject& project);
    bool HasPage(const CProject& project) const;
    /// After the project's configuration has changed. The page and the sliders stay as the user has set them.
    void RefreshStatusBarItems(CProject& project);
    /// Unless forced, only while the project's own list is shown.
    void UpdateStatusWindowLinks(CProject& project, bool forced);

private:
    /// Null too when a script has emptied the bar.
    SWCmdArrayInfo* ListOf(const CProject& project);
    void Build(SWCmdArrayInfo& list, CProject& project);

    StatusWindowBar& m_bar;
    std::map<const CProject*, int> m_handles;
};
