#pragma once

#include "features/alarms/logs/admin_log_file.h"
#include "workbench/windows/log_list_view.h"

/// Lists the administrator log. GUI thread only.
class AdminLogView : public LogListView {
public:
    explicit AdminLogView(std::vector<AdminLogInfo> entries);

    void OnInitialUpdate() override;

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;

    int EntryCount() const override { return static_cast<int>(m_entries.size()); }
    TimeValue EntryTime(int entry) const override { return m_entries[entry].time; }
    QStringList EntryCells(int entry) const override;

private:
    void OnRemoveFile();

    std::vector<AdminLogInfo> m_entries;
};
