#pragma once

#include "toolkit/frames/view_settings.h"
#include "toolkit/frames/x_view.h"

#include <QTimer>

class QAbstractItemView;
class QListView;
class QStackedLayout;
class QStandardItemModel;
class QTreeView;

/// The device table as large icons or as a list, with a lamp for the state of each device. GUI thread.
class DMView : public XView {
public:
    DMView();

    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings(); }

    /// After any change of the table. The selection stays with its devices.
    void RefreshDeviceRows();
    void ShowDetails(bool details);
    bool ShowsDetails() const;

    QAbstractItemView& List() const;
    /// Indexes into the device table.
    std::vector<int> GetSelectedDevices() const;
    /// `NoDevice` unless exactly one row is selected.
    int GetSelectedDevice() const;

    /// Called for a double click on a device.
    std::function<void(int index)> onOpenDevice;

private:
    enum class Lamp {
        None,
        Measuring,
        Failing,
        SuspendedInUse,
        Suspended
    };

    struct Row {
        int device;
        QString name;
        Lamp lamp;
    };

    static Lamp GetDeviceStatusIcon(int index);
    QIcon MakeIcon(const Row& row) const;
    void AddLists();
    void ToggleSortOrder();
    void RefreshStatusIcons();

    QStandardItemModel* m_model;
    QStackedLayout* m_lists;
    QListView* m_icons;
    QTreeView* m_details;
    std::vector<Row> m_rows;
    QTimer m_lampTimer;
    QTimer m_serviceTimer;
};
