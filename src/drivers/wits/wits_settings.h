#pragma once

#include "engine/devices/table/device_interface_data.h"

#include <QByteArrayView>
#include <QString>

#include <memory>
#include <vector>

class LocalLinesReader;
class LocalLinesWriter;
class WITSServer;

struct WITSItemInfo {
    static constexpr int ItemsPerRecord = 100;
    static constexpr int MaxCode = 9999;

    int code = 0; ///< The record's number times 100, plus the item's.
    QString description = {};
    QString tag = {};
    char type = 0; ///< 'A': text, 'F': fraction, 'L' and 'S': integers; 0 when it is not known.

    int Record() const { return code / ItemsPerRecord; }
    /// How projects know it: "01ROPA".
    QString ChannelName() const;
};

/// The items that a user can choose from: "WITS_ALL_ITEMS.csv" in the program folder or, without one, the program's
/// own.
std::vector<WITSItemInfo> WITSLoadItemCatalogue();
/// Lines of "code;description;short tag;tag;type;length". Others, such as a heading, are skipped.
std::vector<WITSItemInfo> WITSParseItemCatalogue(QByteArrayView text);
/// The last with that code; null when there is none.
const WITSItemInfo* WITSFindItem(const std::vector<WITSItemInfo>& catalogue, int code);

enum class WITSMode {
    Client = 0, ///< Through the device's own interface.
    Server = 1, ///< The well-site system connects to a port of this computer.
};

/// Stays with its device when the settings are copied.
struct WITSServerHold {
    WITSServerHold() = default;
    WITSServerHold(const WITSServerHold&) {}
    WITSServerHold& operator=(const WITSServerHold&) { return *this; }

    std::shared_ptr<WITSServer> server;
};

struct WITSDeviceInfo : DriverData {
    static constexpr int LastPort = 65535;

    int dataTimeout = 30; ///< Seconds after which the newest record is too old.
    WITSMode mode = WITSMode::Client;
    int port = 20000;
    std::vector<WITSItemInfo> readItems; ///< Item n is channel n of the device.
    std::vector<WITSItemInfo> writeItems;
    WITSServerHold running;

    /// Starts, moves or stops the server, as the settings say. Not while the device is in use.
    void UpdateServer();
    /// Gives the items their texts and types.
    void CompleteItems(const std::vector<WITSItemInfo>& catalogue);

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
