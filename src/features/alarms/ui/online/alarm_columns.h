#pragma once

#include <vector>

class XListCtrl;
struct OnlineAlarmWindowState;

/// In the order in which the last-settings file stores them.
enum class AlarmColumn {
    Status,
    Time,
    Server,
    Project,
    Channel,
    Tag,
    Comment,
    Type,
    Unit,
    Batch,
    Info,
    Message,
    Limit
};

/// The columns of the online alarm list, with the order and the widths that the user gave them. GUI thread only.
class AlarmColumns {
public:
    static constexpr int Absent = -1;

    explicit AlarmColumns(XListCtrl& list) : m_list(list) {}

    void AddFixed(const OnlineAlarmWindowState& saved);
    /// Server, Unit, Batch or Info, unless it is there. It stays.
    void AddOptional(AlarmColumn column, const OnlineAlarmWindowState& saved);
    void Store(OnlineAlarmWindowState& saved) const;

    /// The list's index of the column, or `Absent`.
    int IndexOf(AlarmColumn column) const;

private:
    void Insert(AlarmColumn column, int index, const OnlineAlarmWindowState& saved);
    void MoveTo(int index, int order);

    XListCtrl& m_list;
    std::vector<AlarmColumn> m_columns; ///< by the list's index
};
