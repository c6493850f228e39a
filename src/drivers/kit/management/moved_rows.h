#pragma once

// Projects know some inputs and outputs by their numbers in a device's lists. When such a list is edited, the channels
// and outputs of projects keep their registers. GUI thread.

#include "engine/devices/table/device_id.h"

#include <QStringList>

#include <map>
#include <vector>

class CProject;

/// For each former row of a list its new place, or `RowGone`.
using RowPlaces = std::vector<int>;
inline constexpr int RowGone = -1;

struct MovedRows {
    RowPlaces inputs;
    RowPlaces outputs;
};

/// Follows rows by what they stand for. One that was changed where it stands is still the same row.
RowPlaces FollowRows(const QStringList& before, const QStringList& after);

/// One edit of a device's lists. Make it, and ask, before the device gets the new ones.
class RowMove {
public:
    RowMove(int deviceIndex, const MovedRows& rows);

    /// When projects use rows that are gone, or are not open and cannot follow, says which and asks. False when the
    /// user would rather not.
    bool Confirm() const;
    /// Switches off the outputs that go or move, as nothing could do so later. False when the device does not answer
    /// and the user would rather keep the lists.
    bool SwitchOutputsOff() const;
    /// Once the device has its new lists: the open projects follow, and are saved.
    void Apply() const;

private:
    /// The new name for a former one; empty for none.
    using Names = std::map<QString, QString>;

    QStringList DescribeLosses(CProject& project, bool isOpen) const;
    QStringList ClosedProjects() const;
    bool Follow(CProject& project) const;

    const int m_device;
    const DeviceId m_id;
    Names m_inputs;
    Names m_outputs; ///< digital and analog
};
