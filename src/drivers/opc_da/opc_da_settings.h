#pragma once

#include "common/flags.h"
#include "common/former_row.h"
#include "drivers/opc/invalid_data.h"
#include "drivers/opc/item_values.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/item_texts.h"

/// An item that is read with every scan, or one that an output writes to.
struct OPCChannelInfo {
    QString itemId = {};      ///< As the server names it.
    int dataType = 0;         ///< Of an output. 1: it carries a text.
    bool trigger = false;     ///< A change runs the device's script.
    FormerRow formerRow = {}; ///< While the lists are edited.

    bool TakesText() const { return dataType == 1; }

    bool operator==(const OPCChannelInfo&) const = default;
};

using OPCChannels = std::vector<OPCChannelInfo>;

QStringList ItemIdsOf(const OPCChannels& items);

enum class OPCServerFlag : std::uint32_t {
    Remote = 0x1, ///< It runs on `remoteComputer`.
};

/// How a server is reached.
struct OPCServerAccess {
    static constexpr double MaxRestartDelay = 999;

    QString serverName = {}; ///< For the user.
    QByteArray classId = QByteArray(16, '\0');
    Flags<OPCServerFlag> flags = {};
    QString remoteComputer = {};
    double restartDelay = 3; ///< Least seconds from leaving the server until it is created again.

    bool operator==(const OPCServerAccess&) const = default;
};

struct OPCDeviceSettings : DriverData, DeviceItemTexts {
    OPCServerAccess access;
    OPCChannels readItems; ///< In the order of the scan record.
    OPCChannels writeItems;
    OPCInvalidDataInfo invalidData;
    QString scriptFile;   ///< Runs when a trigger item has changed.
    OPCItemValues latest; ///< Of the read items.

    /// From the dialog, or from a file that another program has changed.
    void TakeWhileMeasured(const OPCDeviceSettings& other) { access.restartDelay = other.access.restartDelay; }

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    QString ItemText(int item) const override { return latest.TextOf(item); }
    QStringList ItemTags() const override { return ItemIdsOf(readItems); }
};

/// The line of an item in a file that users exchange, without its end: "item ID;type".
QByteArray FormatItemLine(const OPCChannelInfo& item);
OPCChannels ParseItemLines(QByteArrayView text);
