#pragma once

#include "engine/settings/users/users.h"
#include "features/alarms/online/alarm_row_actions.h"
#include "features/alarms/ui/online/alarm_columns.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/lists/x_list_view.h"

#include <QTimer>

/// The list of the online alarm window: the current alarms of all running projects and connected servers. A click on
/// an alarm's status acknowledges it. GUI thread only.
class AlarmOnlineView : public XListView {
public:
    enum Command : CommandId {
        Export = 33260,
        PrintList = 33261,
        RemoveSettled = 33262,
        ShowActive = 33401,
        ShowChannels = 33402,
        AcknowledgeAll = 33428,
        ShowIndividual = 33467,
        SoundOff = 33504,
    };

    AlarmOnlineView();

    void OnInitialUpdate() override;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings(); }
    /// Brings the rows up to date now. The view does this itself, at most every two seconds.
    void UpdateItems();

protected:
    bool OnListColumnClick(int column) override;
    void OnListLButtonDown(const QMouseEvent& event) override;
    void OnListRButtonDown(const QMouseEvent& event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void HandleCommands();
    void OnTimer();
    void Refresh();
    void AddOptionalColumns(const std::vector<ServerAlarmList>& servers);
    void ReplaceRows(const std::vector<AlarmListInfo>& rows);
    void FillCells();
    void ShowSortIndicator();
    void SaveLayout();

    const AlarmListInfo& RowMeantAt(int index) const;
    void HandleMouseButton(const QMouseEvent& event);
    void Acknowledge(const AlarmListInfo& clicked);
    void AcknowledgeRows(const std::vector<AlarmListInfo>& rows, const QString& comment, const AlarmsSoFar& soFar = {});
    void OnAcknowledgeAll();
    void OnAlarmOnlineViewRemove();

    AlarmColumns m_columns{List()};
    std::vector<AlarmListInfo> m_rows;       ///< by the list's index
    std::vector<AlarmListInfo> m_formerRows; ///< as they were before the last move
    double m_lastMove = 0;
    AlarmDisplayMode m_display = ALARM_DISPLAY_ACTIVE;
    AlarmSortMode m_sort = AlarmSortMode::ProjectAscending;
    QTimer m_timer;
    AlarmListVersion m_version;
    LoginInfo m_user; ///< whose alarms are listed
    std::uint64_t m_serverVersion = 0;
    double m_lastRefreshStart = 0;
    double m_lastRefreshDuration = 0;
    bool m_refreshing = false;
};
