#pragma once

#include <QStringList>

/// A second base of the settings object of a device whose channels are items with a text value (OPC, S7), through
/// which scripts read them. Called on the GUI thread while the device is polled.
class DeviceItemTexts {
public:
    virtual ~DeviceItemTexts() = default;

    /// Counts from 0; empty for an item that does not exist.
    virtual QString ItemText(int item) const = 0;
    /// In the order of the items; empty for a device whose items have no tags.
    virtual QStringList ItemTags() const = 0;
};
