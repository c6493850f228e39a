#pragma once

#include "engine/devices/table/device_types.h"

#include <QStringList>

#include <vector>

class CProject;

/// The process-screen items of a project: `Connected<ScreenItems>()`. Unconnected, they refer to nothing and stay as
/// they were read.
class ScreenItems {
public:
    virtual ~ScreenItems() = default;

    /// The devices whose outputs the items write.
    virtual std::vector<DeviceId> OutputDevices(const CProject&) { return {}; }
    /// The analog outputs that they write.
    virtual QStringList AnalogOutputNames(const CProject&) { return {}; }
    /// The 1-based numbers of the math registers that the items show or set.
    virtual std::vector<int> UsedRegisters(const CProject&) { return {}; }
    /// Channels were inserted at this number, or with a negative delta removed there. An item on a removed channel
    /// loses the channel or is deleted, by its kind.
    virtual void ShiftScreenItemChannels(CProject&, int /*number*/, int /*delta*/) {}
    /// Removes the items that show a channel which the project does not have, also from the status window.
    virtual void RemoveItemsWithoutChannel(CProject&) {}
    /// Copies the items. Without `wholeLists`, as many items as the source has stay and only take its channels.
    virtual void TakeOverScreenItems(CProject&, const CProject& /*source*/, bool /*wholeLists*/) {}
};
