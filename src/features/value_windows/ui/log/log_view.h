#pragma once

#include "engine/project/model/state/event_state.h"
#include "toolkit/frames/view_settings.h"
#include "workbench/windows/log_list_view.h"

/// Lists a project's event log, which the opener has read. GUI thread only.
class LogView : public LogListView {
public:
    explicit LogView(const std::shared_ptr<CProject>& project);

    void OnInitialUpdate() override;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings(); }

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;

    int EntryCount() const override { return static_cast<int>(m_events.size()); }
    TimeValue EntryTime(int entry) const override { return m_events[entry].time; }
    QStringList EntryCells(int entry) const override;

private:
    void ShowEvents();
    void OnRemoveFile();
    void OnPrint();

    std::vector<EventLogInfo> m_events; ///< a copy, since other threads add to the project's list
};

/// Enters `WindowKind::EventLog` into the registry.
void RegisterEventLogWindow();
