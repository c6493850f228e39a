#pragma once

#include "common/former_row.h"
#include "drivers/kit/channel_names.h"
#include "drivers/opc/invalid_data.h"
#include "drivers/opc/item_values.h"
#include "drivers/opc_ua/client/node_id.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/item_texts.h"

struct OPCUAInvalidDataInfo : OPCInvalidDataInfo {
    static constexpr float UnlikelyValue = 1.0e30f;

    OPCUAInvalidDataInfo() { overflowValue = underflowValue = errorValue = UnlikelyValue; }

    bool operator==(const OPCUAInvalidDataInfo&) const = default;
};

/// A node that is read with every scan, or one that an output writes to.
struct OPCUAChannelInfo {
    static constexpr int MaxDecimals = 6;

    int namespaceIndex = 0; ///< Of the names in `tag`.
    QString name = {};
    QString tag = {};          ///< The way to the node from the Objects folder: names separated by '\'.
    int outputKind = 0;        ///< 1: the output carries a text.
    bool trigger = false;      ///< A change runs the device's script.
    opcua::NodeId nodeId = {}; ///< Null until it is found by its tag.
    int arrayDimensions = 0;   ///< 0 for a single value.
    int arrayLength = 0;
    // The raw value `rawLow` becomes `scaledLow`, and `rawHigh` `scaledHigh`. No scaling while the raw ones are equal.
    double rawLow = 0;
    double rawHigh = 0;
    double scaledLow = 0;
    double scaledHigh = 0;
    int decimals = 2;
    QString unit = {};
    OPCUAInvalidDataInfo invalidData = {}; ///< Only stored; that of the device is used.
    FormerRow formerRow = {};              ///< While the lists are edited.

    bool TakesText() const { return outputKind == 1; }
    /// The places that it has in a scan record.
    int ValueCount() const;
    float Scale(float raw) const;
    /// The node has to be looked for again.
    void SetPath(const QString& newTag, int newNamespaceIndex);

    bool operator==(const OPCUAChannelInfo&) const = default;
};

using OPCUAChannels = std::vector<OPCUAChannelInfo>;

std::vector<ChannelName> NamesOf(const OPCUAChannels& channels);
QStringList TagsOf(const OPCUAChannels& channels);

enum class OPCUALoginMethod : int {
    Anonymous = 0,
    UserName = 1,
    Certificate = 2
};

/// How a server is reached.
struct OPCUAServerAccess {
    QString serverUrl = {}; ///< "opc.tcp://host:4840".
    OPCUALoginMethod loginMethod = OPCUALoginMethod::Anonymous;
    QString userName = {};
    QString password = {};
    int reconnectInterval = 30; ///< Seconds.

    bool operator==(const OPCUAServerAccess&) const = default;
};

struct OPCUADeviceInfo : DriverData, DeviceItemTexts {
    OPCUAServerAccess access;
    OPCUAChannels readChannels; ///< In the order of the scan record.
    OPCUAChannels writeChannels;
    OPCUAInvalidDataInfo invalidData;
    int reservedWord = 0;   ///< Only stored.
    QString scriptFile;     ///< Runs when a trigger channel has changed.
    QStringList namespaces; ///< Their URIs, by the index that the channels have for them. Empty: not known.
    OPCItemValues latest;   ///< Of the read channels.

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    QStringList ChannelNames() const { return ExpandChannelNames(NamesOf(readChannels)); }

    QString ItemText(int item) const override { return latest.TextOf(item); }
    QStringList ItemTags() const override { return TagsOf(readChannels); }
};
