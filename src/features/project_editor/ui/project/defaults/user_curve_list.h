#pragma once

#include "engine/project/model/settings/user_curve.h"
#include "toolkit/lists/dialogs/dialog_list.h"

/// Shows and edits the points of one table of a user curve.
class UCListCtrl : public DialogListCtrl {
public:
    enum Column : int {
        Mark,
        Time,
        Value,
        Display
    };

    UCListCtrl();

    /// `points` is null for no curve, and must stay where it is until the next call.
    void ShowTable(std::vector<UserCurvePointInfo>* points, bool timesOfDay);
    void InsertPoint();
    void RemoveMarkedPoints();

    QSize sizeHint() const override;

protected:
    void OnCellCheckChanged(int row, int column, bool checked) override;
    bool OnCellEditEnd(int row, int column, QString& text) override;
    bool OnCellButton(int row, int column, QString& text) override;

private:
    void Rebuild();
    void ShowPoint(int row);
    void ChangeMarked(const std::function<void(UserCurvePointInfo&)>& change);
    std::optional<double> AskTime(double shown) const;
    void EditPointTime(int row);
    void InsertByTime(const UserCurvePointInfo& point);
    void OnColumnCommand(int column);
    void AskValueOfMarked();

    std::vector<UserCurvePointInfo>* m_points = nullptr;
    bool m_timesOfDay = false;
};
