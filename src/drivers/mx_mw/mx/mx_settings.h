#pragma once

#include "drivers/mx_mw/setup/mx_equipment.h"
#include "engine/devices/table/device_interface_data.h"

/// The settings of an MX100, and how it is equipped.
struct MXDeviceConfig : DriverData, MXEquipment {
    /// The second rate can be no slower: 50 ms.
    static constexpr int LeastSecondRate = 10;
    static constexpr int LeastCardTimeout = 60;
    static constexpr int MostCardTimeout = 5800;

    MXDeviceConfig()
    {
        firstRate = 8; // 200 ms
        secondRate = LeastSecondRate;
    }

    /// What the unit writes on its memory card. It stays with its device when the other settings are copied.
    struct Card {
        bool backup = false;
        int writeMode = 1;              ///< 0: until it is full, 1: over the oldest data.
        int timeout = LeastCardTimeout; ///< Seconds.

        bool operator==(const Card&) const = default;
    };
    Card card;

    // Known from the unit only.
    bool hasDualSave = false;
    unsigned firmware = 0;
    QString serialNumber;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
