#pragma once

#include "features/alarms/ui/history/alarm_history_window.h"
#include "workbench/windows/log_list_view.h"

/// Lists the past alarms of a project or, without one, of a global alarm file. GUI thread only.
class AlarmHistoryView : public LogListView {
public:
    enum Command : CommandId {
        PrintList = 33217,
        Export = 33218,
        RemoveAlarmFile = 33234,
        MarkSpan = 33235,
        LoadGlobalFile = 33258,
        Filter = 33546,
        Acknowledge = 33582,
        ChangeComment = 33617,
    };

    AlarmHistoryView(const std::shared_ptr<CProject>& project, LoadedAlarms alarms);

    void OnInitialUpdate() override;
    std::optional<ViewSettings> LayoutSettings() const override;
    /// Selects the last alarm that came before that time, or else the first.
    void ScrollToTime(TimeValue time);

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;

    int EntryCount() const override { return static_cast<int>(m_entries.size()); }
    TimeValue EntryTime(int entry) const override { return m_entries[entry].startTime; }
    QStringList EntryCells(int entry) const override;
    QStringList FilterFields(int entry) const override;
    double SortKey(int entry) const override { return entry; }

private:
    void AddCommands();
    void ShowEntries();
    /// Of the first selected row; null without one.
    const AlarmHistoryListInfo* SelectedEntry() const;
    bool MayRemoveFile() const;

    void OnMark();
    void OnAcknowledge();
    void OnChangeComment();
    void OnPrint();
    void OnRemoveFile();
    void OnLoadGlobalFile();

    const bool m_global;
    AlarmHistory m_entries;
    QString m_file;
    bool m_showsProjects = false;
};
